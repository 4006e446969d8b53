import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { CalendarRead } from '../../shared/meeting.ts';
import type { GoogleCal, GoogleRead, Window } from '../door.ts';
import { googleAccount, readingToken } from './api.ts';
import { inOrder, listDetailed, rowsFromEvents, sameMeeting } from './events.ts';
import { makeFold } from './fold-back.ts';
import { followAnswers } from './own-answers.ts';
import { makeEvents } from './write-events.ts';

const hour = 3_600_000;

/** Reads the user's Google calendar and keeps the meetings that were sent through it in step. */
export function makeGoogleCal(app: App): GoogleCal {
  const { store, now, log } = app;
  const account = (): ReturnType<GoogleCal['account']> => googleAccount(app.loadConfig());
  const fold = makeFold(app);

  async function readRows({ now: at = now(), days = 14 }: Window = {}): Promise<GoogleRead> {
    const { reads, email } = account();
    if (!reads) return { ok: false, off: true, error: 'Google Calendar is not connected' };
    const token = await readingToken(app).catch(() => '');
    if (!token) return { ok: false, error: 'Google is not connected' };
    const [from, to, askedAt] = [at - 3 * hour, at + days * 24 * hour, now()];
    const listed = await listDetailed(app, token, new Date(from).toISOString(), new Date(to).toISOString());
    if (!listed.ok) return { ok: false, error: listed.error };
    const folded = await fold.foldBack(listed.items, askedAt).catch(() => 0);
    await followAnswers(app, listed.items, askedAt).catch((error: unknown) => log(`[gcal] ${reasonOf(error)}`));
    const { rows, left } = rowsFromEvents(listed.items, from, to, `Google${email && ` (${email})`}`);
    return { ok: true, rows, left, folded };
  }

  async function merge(base: CalendarRead | null, window?: Window): Promise<CalendarRead> {
    const given = base ?? { ok: false, rows: [], errors: [], others: 0 };
    if (!account().reads) return given;
    const google = await readRows(window);
    const errors = [...given.errors];
    if (!google.ok) {
      errors.push(`Google: ${google.error || 'not read'}`);
      log(`[meetings] Google calendar not read: ${google.error}`);
    }
    if (!given.ok && !google.ok) return { ...given, errors };
    // A read that fails takes no meeting off the list: those kept from earlier reads stand in.
    const taken = google.ok ? google.rows : await store.find('meeting', { via: 'google' });
    const rows = new Map((given.ok ? given.rows : []).map((row) => [sameMeeting(row), row]));
    for (const row of taken) if (!rows.has(sameMeeting(row))) rows.set(sameMeeting(row), row);
    return { ...given, ok: true, rows: inOrder(rows.values()), errors, others: given.others, google: google.ok ? google.rows.length : -1 };
  }

  return { account, readRows, merge, ...makeEvents(app, account, fold) };
}
