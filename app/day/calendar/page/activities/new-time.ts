/** A meeting that was moved: those who were mailed its invitation have the old time until they are sent the new one. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import type { ToastOptions } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { mailedGuests } from '../../shared/invites.ts';

const toastId = (id: string): string => `new-time-${id}`;

/** Says that an activity was saved, and offers to tell its guests where `startBefore` has changed. */
export function savedToast(title: string, activity: Activity, startBefore = ''): ToastOptions {
  const { id, meetingStart = '' } = activity;
  const guests = mailedGuests(activity).length;
  const isAhead = Date.parse(meetingStart) > Date.now();
  if (!guests || !isAhead || Date.parse(meetingStart) === Date.parse(startBefore)) return { kind: 'success', title };
  return {
    id: toastId(id),
    kind: 'success',
    title,
    // Nobody tells them otherwise.
    persistent: true,
    msg: `${counted(guests, 'guest')} still ${guests === 1 ? 'has' : 'have'} the old time.`,
    actionLabel: 'Send the new time',
    onclickJs: call('_activityInviteAgain', id),
  };
}

/** Sends the guests the time at which the meeting stands now; it replaces the old one on their calendars. */
export async function _activityInviteAgain(id: string): Promise<void> {
  on.dismissToast(toastId(id));
  const answer = await ask(oneRecord, { type: 'activity', id });
  if (!('record' in answer))
    return void on.showToast({ kind: 'error', title: 'The new time was not sent', msg: 'That meeting is not there any more.' });
  const meeting = answer.record as Activity;
  await on._zvInviteFor(meeting, mailedGuests(meeting));
}
