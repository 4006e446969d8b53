/** Keeps the calendars' meetings as rows, which prep, reminders and the meeting log share. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { googleCal, startingBetween } from '#day/calendar/server/door.ts';
import type { Meeting } from '#day/calendar/shared/meeting.ts';
import type { CalendarStatus } from '../../shared/prep.ts';
import { isSame, ofActivity } from './candidates.ts';
import { readCalendar, type AllRead } from './read-calendars.ts';

const hour = 3_600_000;
const days = 14;
const system = { actor: 'system', reason: 'the calendar', onlyChanges: true };

/** Whether the user has a calendar's source no more. While the app is locked nobody can tell: their addresses read as empty. */
function isRemoved(app: App, { feeds = 0 }: AllRead, { via }: Meeting): boolean {
  if (app.config.isLocked()) return false;
  return via === 'google' ? !app.use(googleCal).account().reads : via === 'feed' && !feeds;
}

/** Whether the calendar that a meeting came from was read whole, so that what it doesn't have any more is gone. */
function wasRead(read: AllRead, { via, calendar }: Meeting): boolean {
  const { ok, unread = [], feeds = 0, google = -1, newOutlook, notRunning, unsupported } = read;
  if (!ok || unread.some((one) => one.via === via && one.calendar === calendar)) return false;
  if (via === 'google') return google >= 0;
  return via === 'feed' ? feeds > 0 : !(newOutlook || notRunning || unsupported);
}

/** A meeting that was moved has another row: what was prepared and decided goes along. */
async function carryOver({ store }: App, gone: Meeting, moved: Meeting): Promise<void> {
  const { rec, prepAt } = gone;
  if (rec || prepAt) await store.patch('meeting', moved.id, { ...(rec && { rec }), ...(prepAt && { prepAt }) }, system);
  const prep = store.get('meeting_prep', gone.id);
  if (!prep || store.get('meeting_prep', moved.id)) return;
  await store.put('meeting_prep', { ...prep, id: moved.id, meetingId: moved.id, startsAt: moved.startsAt ?? '' }, system);
  await store.remove('meeting_prep', gone.id, system);
}

/** One that was put on the books, and prepared, before the calendar told of it. */
async function takeFromBooks(app: App, row: Meeting): Promise<void> {
  const start = Date.parse(row.startsAt ?? '');
  const own = (await startingBetween(app.store, 'activity', start, start)).find((one) => one.prepAt && isSame(one, row));
  if (own) await carryOver(app, { id: ofActivity + own.id, prepAt: own.prepAt ?? '' }, row);
}

/** Takes the calendars' answer into the rows: each gets only what a calendar knows of it. */
export async function keepRows(app: App, read: AllRead): Promise<void> {
  const { store, now } = app;
  const before = await startingBetween(store, 'meeting', now(), now() + days * 24 * hour);
  const isNew = new Set(read.rows.flatMap(({ id }) => (store.get('meeting', id) ? [] : [id])));
  for (const row of read.rows) {
    if (isNew.has(row.id)) {
      await store.put('meeting', row, system);
      await takeFromBooks(app, row);
    } else await store.patch('meeting', row.id, row, system);
  }
  const seen = new Set(read.rows.map(({ id }) => id));
  for (const gone of before) {
    // What was also found in a mail is not the calendar's alone.
    if (seen.has(gone.id) || gone.source !== 'outlook' || gone.emailId || !(wasRead(read, gone) || isRemoved(app, read, gone))) continue;
    const moved = read.rows.filter(({ id, uid, recurring }) => isNew.has(id) && uid && uid === gone.uid && !recurring);
    if (moved[0] && moved.length === 1) await carryOver(app, gone, moved[0]);
    await store.remove('meeting', gone.id, system);
  }
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    /** When the calendars were last read. It is no setting: a save of those has every window and much that is kept read anew. */
    calendar_mark: BaseRecord & { at: string };
  }
}
const markId = 'last read';

export interface CalendarSync {
  run(): Promise<CalendarStatus>;
  /** ISO; empty until the calendars were read. */
  at(): string;
}

export const calendarSync: Service<CalendarSync> = service('the calendars’ meetings');

export function makeCalendarSync(app: App): CalendarSync {
  let running: Promise<CalendarStatus> | undefined;
  let next: Promise<CalendarStatus> | undefined;
  async function sync(): Promise<CalendarStatus> {
    const read = await readCalendar(app, { days });
    await keepRows(app, read);
    if (read.ok) await app.store.put('calendar_mark', { id: markId, at: new Date(app.now()).toISOString() }, system);
    const { ok, errors, newOutlook = false, noFeed = false, notRunning = false, unsupported = false } = read;
    return { ok, errors, newOutlook, noFeed, notRunning, unsupported };
  }
  const start = (): Promise<CalendarStatus> => (running = sync().finally(() => (running = undefined)));
  /** One that is under way may have read a calendar before it was changed. */
  const again = (): Promise<CalendarStatus> => {
    next = undefined;
    return running ?? start();
  };
  return {
    at: () => app.store.get('calendar_mark', markId)?.at ?? '',
    run: () => (running ? (next ??= running.then(again, again)) : start()),
  };
}

/** Calendars that the user connects or removes are read at once, also by those who ask for the day. */
export function followCalendars(app: App): void {
  const chosen = (): string => {
    const { calIcsGoogle, calIcsOutlook, calendarFeeds } = app.loadConfig();
    return JSON.stringify([calIcsGoogle, calIcsOutlook, calendarFeeds, app.use(googleCal).account()]);
  };
  let known = chosen();
  app.config.onSave(() => {
    const now = chosen();
    if (now === known || app.config.isLocked()) return;
    known = now;
    app.after('calendars that were connected or removed', 1000, () => app.use(calendarSync).run());
  });
}
