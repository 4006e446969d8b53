import type { Store } from '#core/server/store.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { CardContract } from '#ai/models/server/door.ts';
import { activitiesWith } from '#book/notes/server/door.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { isInternalMeeting } from '#book/notes/shared/scope.ts';
import { instantOf, localDay, localDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';

const most = { open: 20, done: 6 };

async function activitiesOf(store: Store, type: string, id: string): Promise<Activity[]> {
  if (type === 'contact') return activitiesWith(store, [id]);
  if (type !== 'company') return store.findAny('activity', { companyId: [id], entityId: [id], opportunityId: [id], oppId: [id] });
  const people = await store.find('contact', { companyId: id });
  return activitiesWith(store, [...people.map((person) => person.id), ...store.getLinked(id)], { companyId: [id] });
}

const endOf = (activity: Activity): string => firstText(activity, 'completedAt', 'meetingStart', 'dueDate', 'date', 'createdAt');
const isDone = ({ status = '' }: Activity): boolean => /^(done|completed|closed)$/i.test(status);

/** Of all that nobody ever ticked off, what is due about now is asked about. */
function farFrom(now: number, activity: Activity): number {
  return activity.status === 'cancelled' ? Number.MAX_VALUE : Math.abs((instantOf(endOf(activity)) || 0) - now);
}

function lineOf(activity: Activity, today: string, ownDomains: readonly string[]): string {
  const { activityType, subject, status, dueDate = '', meetingStart = '' } = activity;
  const due = localDayOf(dueDate);
  // A call that was logged, and a meeting from a calendar, have their day elsewhere; without it nobody could say when that was.
  const day = due ? '' : localDayOf(isDone(activity) ? endOf(activity) : meetingStart);
  const isOverdue = due && due < today && !isDone(activity) && status !== 'cancelled';
  return `- ${activityType || 'task'}${phrase(': ', subject)}${phrase(' (due ', due, ')')}${phrase(' (', day, ')')} [${status || 'open'}]${isOverdue ? ' [OVERDUE]' : ''}${isInternalMeeting(activity, ownDomains) ? ' (internal)' : ''}`;
}

export const activitiesCard: CardContract = {
  async aiContext(type, id, { store, now, loadConfig }) {
    const { domains } = _ownMailIdentity(loadConfig());
    const today = localDay(new Date(now()));
    const groups = Object.groupBy(await activitiesOf(store, type, id), (activity) => (isDone(activity) ? 'done' : 'open'));
    groups.done?.sort((a, b) => endOf(b).localeCompare(endOf(a)));
    groups.open?.sort((a, b) => farFrom(now(), a) - farFrom(now(), b));
    const lines = (group: 'open' | 'done'): string =>
      (groups[group] ?? [])
        .slice(0, most[group])
        .map((one) => lineOf(one, today, domains))
        .join('\n');
    return phrase('=== ACTIVITIES / TASKS ===', phrase('\nOpen:\n', lines('open')) + phrase('\nRecently completed:\n', lines('done')));
  },
};
