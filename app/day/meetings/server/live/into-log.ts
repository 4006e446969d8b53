// Puts a meeting that was seen onto the timeline: who came, and when it really was.
import type { App } from '#core/server/app.ts';
import { newId } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { placeOn } from '#day/calendar/shared/activity-routes.ts';
import { everyoneAt } from '#day/calendar/shared/meeting.ts';
import type { DetectedMeeting } from '../../shared/detected.ts';
import { meetingLog } from '../door.ts';
import { accountOf, invitedOnFile } from '../log/log.ts';
import { partnersFor } from '../prep/candidates.ts';
import { late, recordOfMeeting } from './which-meeting.ts';
import { type Attendance, _meetAttendance, _meetMergeAttendees } from './attendance.ts';

export const system = { actor: 'system', reason: 'a live meeting' };
const iso = (app: App): string => new Date(app.now()).toISOString();

/** How it came to be logged. */
type HeldBy = 'auto' | 'user' | 'recording';

/**
 * Who came, as the activity's guests. A name in a window may be a namesake's: whoever was not invited and works
 * elsewhere is put down by name alone, and neither gets the thank-you nor has the meeting on their own account.
 */
async function withThoseWhoCame(app: App, attendance: Attendance, activity: Activity): Promise<unknown[]> {
  const account = accountOf(activity);
  const places = [account, ...(await partnersFor(app, account)).map(({ id }) => id)];
  // They stand there already, by their address alone.
  const invited = new Set(invitedOnFile(app, activity));
  const attended = attendance.attended
    .filter(({ contactId }) => !contactId || !invited.has(contactId))
    .map((one) => {
      const isSure = !account || one.invited || places.includes(one.companyId ?? '');
      return isSure ? one : { ...one, contactId: '' };
    });
  return _meetMergeAttendees(activity.attendees, { attended });
}

/** Writes who came and when it really was onto the activity, and logs that as held. */
export async function logHeld(app: App, meeting: DetectedMeeting, activity: Activity, via: HeldBy): Promise<void> {
  const attendance = _meetAttendance(meeting, activity);
  const seen = attendance?.attended.length ? { attendees: await withThoseWhoCame(app, attendance, activity) } : {};
  // Whoever lost the line and came back began when they first came.
  const { startedAt: first = '' } = activity;
  const isBack = Date.parse(first) > app.now() - late && first < meeting.startedAt;
  const startedAt = isBack ? first : meeting.startedAt;
  const known = (await app.store.patch('activity', activity.id, { startedAt, ...seen }, system)) ?? activity;
  await app.use(meetingLog).markHeld(known, { via, at: meeting.endedAt ?? iso(app) });
}

/** A meeting that was not on the books gets its place on the timeline. */
export async function logNew(app: App, meeting: DetectedMeeting, via: HeldBy): Promise<void> {
  const { store } = app;
  const { id, app: program, title, startedAt, endedAt = iso(app), calendarId = '' } = meeting;
  const row = calendarId ? store.get('meeting', calendarId) : null;
  const attendance = _meetAttendance(meeting, null);
  const accounts = new Set(attendance?.attended.flatMap((one) => (one.colleague || !one.companyId ? [] : [one.companyId])));
  // The people who came tell whose meeting it was, when all are of one account.
  const companyId = meeting.companyId || (accounts.size === 1 ? [...accounts][0] : '') || '';
  const known = recordOfMeeting(app, calendarId);
  const account = accountWith(store, companyId);
  const start = new Date(startedAt);
  const activity = store.put(
    'activity',
    {
      id: newId('Act-'),
      activityType: 'online_meeting',
      subject: title || `${program} call`,
      date: startedAt,
      dueDate: localDay(start),
      meetingStart: startedAt,
      meetingEnd: endedAt,
      meetingTime: [start.getHours(), start.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':'),
      source: 'meeting-watch',
      ...(row && { attendees: everyoneAt(row), ...(row.uid && { icsUid: row.uid }) }),
      // Somebody who works nowhere has the meeting on their own page.
      ...(known && !known.companyId ? placeOn(known.type, known) : account && placeOn(account.type, account)),
    },
    system,
  );
  // Claimed in the same turn, so that two windows log it once.
  void store.patch('detected_meeting', id, { state: 'logged', companyId, companyName: account?.name ?? '' }, system);
  const made = await activity.catch(async (error: unknown) => {
    await store.patch('detected_meeting', id, { state: 'pending' }, system);
    throw error;
  });
  await store.patch('detected_meeting', id, { activityId: made.id }, system);
  // The meeting log would put it there again.
  if (row) await store.patch('meeting', row.id, { loggedAs: made.id }, system);
  await logHeld(app, meeting, made, via);
}
