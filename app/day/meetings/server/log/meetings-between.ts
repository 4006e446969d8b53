import type { App } from '#core/server/app.ts';
import type { Store } from '#core/server/store.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { startingBetween } from '#day/calendar/server/door.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { isMeeting } from '../../shared/log.ts';

const day = 86_400_000;

/** The meetings on the books that begin between two moments, whoever's they are. */
export async function meetingsBetween(store: Store, from: number, to: number): Promise<Activity[]> {
  return (await startingBetween(store, 'activity', from, to)).filter(isMeeting);
}
export async function ownMeetingsBetween(app: Pick<App, 'store' | 'use'>, from: number, to: number): Promise<Activity[]> {
  return (await meetingsBetween(app.store, from, to)).filter(ownOnes(app));
}

/** The meeting with an account that began on a day; none where nobody can tell which of several is meant. */
export async function meetingOf(app: Pick<App, 'store' | 'use' | 'now'>, companyId: string, onDay: string): Promise<Activity | undefined> {
  const noon = Date.parse(`${onDay}T12:00`);
  const found = (await ownMeetingsBetween(app, noon - day, Math.min(noon + day, app.now()))).filter(
    ({ companyId: of, status, outcome, meetingStart = '' }) =>
      of === companyId && status !== 'cancelled' && (outcome ?? 'held') === 'held' && localDay(new Date(meetingStart)) === onDay,
  );
  return found.length === 1 ? found[0] : undefined;
}
