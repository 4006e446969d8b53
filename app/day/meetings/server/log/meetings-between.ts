import type { App } from '#core/server/app.ts';
import type { Store } from '#core/server/store.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { teammates } from '#team/sync/server/door.ts';
import { isMeeting } from '../../shared/log.ts';

const day = 86_400_000;

/** The ids of the meetings that begin between two moments, whoever's they are; found by index. */
export function meetingIdsBetween(store: Store, from: number, to: number): string[] {
  store.ensureTable('activity');
  // A start written with a zone of its own stands up to a day away from its place.
  const [first, last] = [from - day, to + day].map((at) => new Date(at).toISOString());
  const found = store.rawAll<{ id: string }>(
    `SELECT id FROM activity WHERE ${indexedValue('meetingStart')} BETWEEN ? AND ? ORDER BY rowid`,
    [first, last],
  );
  const ids = found.map(({ id }) => id);
  return store.findLiteIds('activity', ['meetingStart', 'activityType', 'type'], ids).flatMap((row) => {
    const start = Date.parse(String(row.meetingStart));
    return isMeeting(row as Activity) && start >= from && start <= to ? row.id : [];
  });
}

export function meetingsBetween(store: Store, from: number, to: number): Activity[] {
  return store.findLeanIds('activity', meetingIdsBetween(store, from, to));
}

/** Tells the user's own meetings from those that only a colleague was or is at, as far as that is known. */
export function ownOnes({ use }: Pick<App, 'use'>): (activity: Activity) => boolean {
  const own = use(teammates).ownInstalls();
  return ({ syncedFromInstall }) => !syncedFromInstall || own.has(syncedFromInstall);
}
export function ownMeetingsBetween(app: Pick<App, 'store' | 'use'>, from: number, to: number): Activity[] {
  return meetingsBetween(app.store, from, to).filter(ownOnes(app));
}

/** The meeting with an account that began on a day; none where nobody can tell which of several is meant. */
export function meetingOf(app: Pick<App, 'store' | 'use' | 'now'>, companyId: string, onDay: string): Activity | undefined {
  const noon = Date.parse(`${onDay}T12:00`);
  const found = ownMeetingsBetween(app, noon - day, Math.min(noon + day, app.now())).filter(
    ({ companyId: of, status, outcome, meetingStart = '' }) =>
      of === companyId && status !== 'cancelled' && (outcome ?? 'held') === 'held' && localDay(new Date(meetingStart)) === onDay,
  );
  return found.length === 1 ? found[0] : undefined;
}
