/** Settles for each meeting on the books whether it happened, and how that is known. */
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { everyAddress } from '#core/shared/header-addresses.ts';
import { notes } from '#book/notes/server/door.ts';
import { type Activity, isOver } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import type { Transcript } from '#book/memory/shared/transcript.ts';
import { daysOf } from '#day/calendar/shared/activity-days.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { isMeeting, outcomes, windowOf, type Outcome, type Span, type Swept } from '../../shared/log.ts';
import type { MeetingLog } from '../door.ts';
import { makeAskedToMove } from './asked-to-move.ts';
import { sweepCalendar } from './calendar.ts';
import type { LateMatch } from './late-match.ts';
import { meetingsBetween, ownMeetingsBetween } from './meetings-between.ts';

const minute = 60_000;
const day = 24 * 60 * minute;
/** A recording may begin before its meeting, or end after it. */
const SLACK = 15 * minute;
/** A meeting that ended is left alone for a while: its recording or the user may tell more. */
const GRACE = 30 * minute;
/** The app may have been off for weeks. */
const LOOKBACK = 60 * day;

export const gone = 'That meeting is not on the books any more.';
const stamps = { actor: 'system', reason: 'the meeting log' };

export const accountOf = ({ companyId, entityType, entityId }: Activity): string =>
  companyId || (isAccount(entityType ?? '') ? (entityId ?? '') : '');
/** The people on file whom a meeting's invitation names by their addresses. */
export function invitedOnFile({ use }: App, { attendees = [] }: Activity): string[] {
  const addresses = JSON.stringify(attendees).match(everyAddress) ?? [];
  return addresses.flatMap((address) => use(notes).getContactIdByEmail(address.toLowerCase()) ?? []);
}

/** When nothing more of a meeting is to come: one that runs over several days ends with the last. */
function overAt(meeting: Activity): number {
  const { endKey } = daysOf(meeting);
  return Math.max(windowOf(meeting)?.end ?? NaN, endKey ? Date.parse(`${endKey}T24:00`) : 0);
}
const overlap = (one: Span, other: Span): number => Math.max(0, Math.min(one.end, other.end) - Math.max(one.start, other.start));

/** When a call was spoken; nothing when its end doesn't read. */
function spanOf({ endedAt, createdAt, durationMs = 0 }: Partial<Transcript>): Span | null {
  const end = Date.parse(endedAt || createdAt || '');
  return Number.isNaN(end) ? null : { start: end - Math.max(0, durationMs), end };
}

/** The meeting that a recording was of: the one that shares the most time with it. */
export function matchRecording(transcript: Partial<Transcript>, activities: readonly Activity[]): Activity | null {
  const spoken = spanOf(transcript);
  if (!spoken) return null;
  const widened = { start: spoken.start - SLACK, end: spoken.end + SLACK };
  let [best, most]: [Activity | null, number] = [null, 0];
  for (const meeting of activities) {
    const window = isMeeting(meeting) && meeting.status?.toLowerCase() !== 'cancelled' && windowOf(meeting);
    if (!window || (transcript.companyId && accountOf(meeting) !== transcript.companyId)) continue;
    // One that was on while it was spoken comes before one that was only near.
    const spokenIn = overlap(window, spoken);
    const shared = spokenIn ? day + spokenIn : overlap(window, widened);
    if (shared > most) [best, most] = [meeting, shared];
  }
  return best;
}

export interface Log extends MeetingLog {
  sweep(): Promise<Swept | { ok: false; busy: true }>;
  /** The user's word; fails with a sentence. */
  decide(id: string, outcome: string): Promise<Activity>;
}

/** `fileNote` puts a call among the notes of its meeting's record. */
export function makeLog(app: App, fileNote: (call: Transcript) => Promise<unknown>, matchLate: LateMatch): Log {
  const { store, log } = app;
  const iso = (at: number = app.now()): string => new Date(at).toISOString();
  const quoted = ({ subject = '' }: Activity, most = 70): string => `"${subject.slice(0, most)}"`;
  let isSweeping = false;

  const markHeld: MeetingLog['markHeld'] = async (meeting, { via, at, transcriptId }) => {
    const before = store.get('activity', meeting.id);
    if (!before) throw new Error(gone);
    const end = windowOf(before)?.end;
    const changes: Partial<Activity> = {
      status: 'done',
      outcome: 'held',
      heldVia: before.heldVia && via === 'auto' ? before.heldVia : via,
      completedAt: before.completedAt || at || iso(Math.min(end ?? Infinity, app.now())),
      heldAt: before.heldAt || iso(),
      // A recording takes the place of a note that was tied to the meeting.
      ...(transcriptId && { transcriptId, transcriptLinkedAt: undefined as never }),
      rescheduleMail: undefined as never,
    };
    const written = await store.patch('activity', meeting.id, changes, via === 'user' ? {} : stamps);
    if (!written) throw new Error(gone);
    const isNews = (['status', 'outcome', 'transcriptId'] as const).some((field) => written[field] !== before[field]);
    if (isNews) log(`[meetings] logged ${quoted(written)} as held (${via})`);
    return written;
  };

  /** Whether a call was with nobody on file, and its meeting has an account since. */
  function lacksAccount({ companyId, activityId = '' }: Transcript): boolean {
    return !companyId && accountOf(store.get('activity', activityId) ?? { id: '' }) !== '';
  }

  const linkRecording: MeetingLog['linkRecording'] = async (transcriptId) => {
    const transcript = store.get('transcript', transcriptId);
    if (!transcript || transcript.status === 'failed') return null;
    const spoken = spanOf(transcript);
    const watched = store.get('detected_meeting', transcript.meetingSessionId ?? '');
    const named = store.get('activity', transcript.activityId || watched?.activityId || '');
    // It is put on the timeline when its window closes.
    if (!named && watched?.state === 'live') return null;
    // A colleague's meeting is the one that was recorded only where the account says so too.
    const between = (from: number, to: number): Promise<Activity[]> =>
      transcript.companyId ? meetingsBetween(store, from, to) : ownMeetingsBetween(app, from, to);
    const near = !named && spoken ? await between(spoken.start - day, spoken.end + SLACK) : [];
    const meeting = named ?? matchRecording(transcript, near);
    if (!meeting) return null;
    if (transcript.activityId !== meeting.id || lacksAccount(transcript)) {
      const companyId = transcript.companyId || accountOf(meeting);
      await store.patch('transcript', transcriptId, { activityId: meeting.id, ...(companyId && { companyId }) }, stamps);
    }
    const at = transcript.endedAt || transcript.createdAt || iso();
    const held = await markHeld(meeting, { via: 'recording', at, transcriptId });
    for (const note of await store.find('note', { transcriptId }))
      if (note.activityId !== held.id) await store.patch('note', note.id, { activityId: held.id }, stamps);
    return held;
  };

  /** Whether a meeting has this recording, or a later one of its own. */
  function isLinked({ id, createdAt = '', activityId }: Transcript): boolean {
    const meeting = activityId ? store.get('activity', activityId) : null;
    if (meeting?.status !== 'done' || !meeting.transcriptId) return false;
    const other = meeting.transcriptId === id ? null : store.get('transcript', meeting.transcriptId);
    return meeting.transcriptId === id || (other?.activityId === meeting.id && (other.createdAt ?? '') > createdAt);
  }

  async function linkRecordings(): Promise<number> {
    const since = app.now() - 14 * day;
    let linked = 0;
    for (const { id, status, createdAt } of await store.findLiteSoon('transcript', ['status', 'createdAt'])) {
      if (status !== 'done' || !(Date.parse(String(createdAt)) >= since)) continue;
      try {
        const transcript = store.get('transcript', id);
        const isFiled = transcript && isLinked(transcript) && !lacksAccount(transcript);
        if (!transcript || isFiled || !(await linkRecording(id))) continue;
        linked += 1;
        // Before its meeting was known it stood on no record.
        await fileNote(transcript);
      } catch (error) {
        log(`[meetings] linking recording ${id}: ${reasonOf(error)}`);
      }
    }
    return linked;
  }

  const userDecided = ({ heldDecision, meetingStart }: Activity): boolean => Boolean(heldDecision) && heldDecision?.start === meetingStart;

  async function sweepAll(): Promise<Swept> {
    const now = app.now();
    const counts = { linked: await linkRecordings(), held: 0, waiting: 0, fromCalendar: 0 };
    const askedToMove = makeAskedToMove(app, LOOKBACK);
    // Who wrote to move a colleague's meeting is in their mail alone: their own app settles it.
    const isOwn = ownOnes(app);
    for (const { id } of await meetingsBetween(store, now - LOOKBACK - day, now)) {
      const read = (): Activity | null => {
        // Read anew: the user may have had a word meanwhile.
        const meeting = store.get('activity', id);
        const end = meeting ? overAt(meeting) : NaN;
        const isDue = meeting && isOwn(meeting) && !isOver(meeting) && !userDecided(meeting) && end <= now - GRACE && end >= now - LOOKBACK;
        return isDue && (accountOf(meeting) || meeting.contactId || /^(contact|lead)$/.test(meeting.entityType ?? '')) ? meeting : null;
      };
      await pause();
      const due = read();
      if (!due) continue;
      const mail = await askedToMove(accountOf(due), due);
      const meeting = read();
      if (!meeting) continue;
      if (!mail) {
        await markHeld(meeting, { via: 'auto' });
        counts.held += 1;
        continue;
      }
      counts.waiting += 1;
      if (meeting.rescheduleMail?.emailId === mail.emailId) continue;
      await store.patch('activity', id, { rescheduleMail: mail }, stamps);
      log(`[meetings] ${quoted(meeting, 60)}: ${mail.from} wrote "${mail.said}", waiting for you`);
    }
    try {
      const span = { from: now - LOOKBACK, to: now - GRACE };
      await matchLate(span);
      counts.fromCalendar = await sweepCalendar(app, span, askedToMove, markHeld);
    } catch (error) {
      log(`[meetings] calendar meetings: ${reasonOf(error)}`);
    }
    return { ok: true, ...counts };
  }

  return {
    markHeld,
    linkRecording,
    async sweep() {
      if (isSweeping) return { ok: false, busy: true };
      isSweeping = true;
      return sweepAll().finally(() => (isSweeping = false));
    },
    async decide(id, outcome) {
      const meeting = store.get('activity', id);
      if (!meeting) throw new Error(gone);
      if (!outcomes.includes(outcome as Outcome)) throw new Error('Say held, not held or rescheduled.');
      const heldDecision: Activity['heldDecision'] = { outcome, start: meeting.meetingStart ?? '', at: iso(), by: 'user' };
      if (outcome === 'held') {
        // Of several with one name, the next would leave the calendar in place of the last.
        const start = windowOf(meeting)?.start ?? 0;
        if (localDay(new Date(start)) > localDay(new Date(app.now())))
          throw new Error('That meeting is still to come: its day is not there yet.');
        await store.patch('activity', id, { heldDecision });
        return markHeld(meeting, { via: 'user' });
      }
      const cleared = { completedAt: undefined, heldVia: undefined, heldAt: undefined, rescheduleMail: undefined } as object;
      const status = outcome === 'not_held' ? 'cancelled' : 'open';
      const written = await store.patch('activity', id, { ...cleared, heldDecision, status, outcome });
      if (!written) throw new Error(gone);
      log(`[meetings] ${quoted(written)} was ${outcome.replace('_', ' ')}: the user said so`);
      return written;
    },
  };
}
