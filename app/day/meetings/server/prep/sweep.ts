/** Prepares the next customer meetings by itself, as many at once and in a day as the settings allow. */
import { ai } from '#ai/models/server/door.ts';
import type { App } from '#core/server/app.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { CalendarStatus, MeetingCandidate } from '../../shared/prep.ts';
import { aheadOf, ofActivity } from './candidates.ts';
import { refile } from './doc/build.ts';
import { whenWords } from './matching.ts';
import { bySystem, prepare } from './prepare.ts';
import { isOfProvider, prepSettings } from './prompts.ts';
import { calendarSync } from './sync.ts';

export type Sweep = { ok: false; busy: true } | { ok: true; calendar: CalendarStatus; prepped: number; waiting?: number; auto?: false };

const hour = 3_600_000;
const mostTries = 4;

/** Waits longer after each failure, and gives up after the last. */
function retryable({ at, tries = 1 }: NonNullable<MeetingCandidate['prep']>, now: number): boolean {
  return tries < mostTries && now - Date.parse(at) >= 2 ** tries * 15 * 60_000;
}

/** The meetings of the week. To tell whom they are with, the whole book is read: not each quarter of an hour in which nothing was written. */
function makeComing(app: App): () => Promise<MeetingCandidate[]> {
  const { store, config, now } = app;
  const tables = ['meeting', 'meeting_prep', 'activity', 'contact', 'company', 'partner'] as const;
  const version = (): string =>
    [...tables.map((table) => store.tableVersion(table)), config.changes(), Math.floor(now() / (4 * hour))].join(' ');
  // A record's page tells of its meetings a week ahead.
  return keptBy(app, 'the meetings of the week', version, () => app.use(aheadOf).candidates(7), hour);
}

/** Has the filed page of each meeting and the record that it is with follow what the calendar says now. */
async function follow(app: App, meetings: readonly MeetingCandidate[]): Promise<void> {
  for (const { id, rec } of meetings) {
    await refile(app, id).catch((error: unknown) => app.log(`[meetings] the filed page of a moved meeting: ${reasonOf(error)}`));
    if (id.startsWith(ofActivity) || !rec || app.store.get('meeting', id)?.rec?.id === rec.id) continue;
    await app.store.patch('meeting', id, { rec }, bySystem);
  }
}

/** How many more may be prepared now. */
async function roomFor({ store, use, now }: App, perSweep: number, perDay: number): Promise<number> {
  if (!use(ai)._aiReady()) return 0;
  const today = localDay(new Date(now()));
  const done = (await store.find('meeting_prep', { auto: true })).filter(({ at }) => localDay(new Date(at)) === today);
  return Math.min(perSweep, perDay - done.length);
}

/** Gives how many were prepared. */
async function prepareSome(app: App, due: readonly MeetingCandidate[], room: number): Promise<number> {
  let prepped = 0;
  for (const meeting of due) {
    if (prepped >= room) break;
    const { subject = '', startsAt = '', rec } = meeting;
    const prep = await prepare(app, meeting, { auto: true });
    if (prep.error) {
      app.log(`[meetings] auto-prep "${subject}": ${prep.error}`);
      if (isOfProvider(prep.error)) break;
      continue;
    }
    prepped += 1;
    app.log(`[meetings] prepped "${subject}" (${whenWords(startsAt, app.now())}) on ${rec?.name} with ${prep.prompts.join(', ')}`);
  }
  return prepped;
}

export function makeSweep(app: App): () => Promise<Sweep> {
  const coming = makeComing(app);
  let isBusy = false;

  async function sweep(): Promise<Sweep> {
    const calendar = await app.use(calendarSync).run();
    const meetings = await coming();
    await follow(app, meetings);
    const { auto, hours, perSweep, perDay } = prepSettings(app);
    if (!auto) return { ok: true, calendar, prepped: 0, auto: false };
    const now = app.now();
    const isDue = ({ worth, prep, startsAt = '' }: MeetingCandidate): boolean => {
      const start = Date.parse(startsAt);
      return worth && (!prep || (!prep.ok && retryable(prep, now))) && start > now && start <= now + hours * hour;
    };
    const due = (await app.use(aheadOf).ofWork(meetings)).filter(isDue);
    const prepped = await prepareSome(app, due, await roomFor(app, perSweep, perDay));
    return { ok: true, calendar, prepped, waiting: due.length - prepped };
  }

  return async () => {
    if (isBusy) return { ok: false, busy: true };
    isBusy = true;
    try {
      return await sweep();
    } finally {
      isBusy = false;
    }
  };
}
