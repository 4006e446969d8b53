// Which logged activities count as work done, and when that was.
import { isAmongUs, type Activity } from '#book/notes/shared/activity.ts';
import { _isMeetingType } from '#day/calendar/shared/activity-types.ts';

/** The fields of an activity that tell whether and when it was done, and by whom. */
export const whenDone = [
  'status',
  'completedAt',
  'meetingStart',
  'date',
  'dueDate',
  'createdAt',
  'syncedFromInstall',
  'readerName',
] as const;

/** What the reader of a page logged there is no work of the user's. */
export const isDone = ({ status = '', completedAt, readerName }: Partial<Activity>): boolean =>
  !readerName && (Boolean(completedAt) || /^(?:done|completed?|closed|held)$/i.test(status));

/** Whether a logged activity counts as a call made. */
export function _tsIsCallActivity(activity: Partial<Activity> | null | undefined): boolean {
  return Boolean(activity && !isAmongUs(activity) && isDone(activity)) && /call/i.test(activity!.activityType || activity!.type || '');
}
export const isMeetingActivity = (activity: Partial<Activity>): boolean =>
  isDone(activity) && !isAmongUs(activity) && _isMeetingType(activity.activityType || activity.type || '');
