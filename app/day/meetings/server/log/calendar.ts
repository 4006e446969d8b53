import { hash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { startingBetween } from '#day/calendar/server/door.ts';
import { placeOn } from '#day/calendar/shared/activity-routes.ts';
import { calendarUid, everyoneAt, type Meeting } from '#day/calendar/shared/meeting.ts';
import { _ownMailIdentity, isOfOwnFirm } from '#mail/mailbox/shared/own-mail.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { dayOfMeeting, isWithoutHour, windowOf } from '../../shared/log.ts';
import type { MeetingLog } from '../door.ts';
import type { AskedToMove } from './asked-to-move.ts';
import { meetingsBetween } from './meetings-between.ts';

const day = 86_400_000;
/** A meeting on the books that begins so close to one on the calendar is the same. */
const closeTo = 15 * 60_000;

/** The same each time, so that no meeting is logged twice. */
const shortId = (text: string): string => hash('sha1', text).slice(0, 10);

declare module '#day/calendar/shared/meeting.ts' {
  interface Meeting {
    /** The activity as which it was logged. */
    loggedAs?: string;
  }
}

async function ended({ store }: App, { from, to }: { from: number; to: number }): Promise<Meeting[]> {
  return (await startingBetween(store, 'meeting', from - day, to)).filter(({ startsAt = '', endsAt = '' }) => {
    const end = Date.parse(endsAt || startsAt);
    return end >= from && end <= to;
  });
}

/** A meeting that the user logged by hand for a day, without its hour. */
async function loggedByHand(app: App, { companyId, contactId }: Partial<Activity>, day: string): Promise<Activity | undefined> {
  const theirs = await app.store.find('activity', companyId ? { companyId } : { contactId: contactId ?? '' });
  return theirs.filter(ownOnes(app)).find((one) => isWithoutHour(one) && one.status === 'done' && dayOfMeeting(one) === day);
}

/** Logs the customer meetings that ended on the user's calendar and that nobody put on the books; gives their number. */
export async function sweepCalendar(
  app: App,
  span: { from: number; to: number },
  askedToMove: AskedToMove,
  markHeld: MeetingLog['markHeld'],
): Promise<number> {
  const { store } = app;
  const identity = _ownMailIdentity(app.loadConfig());
  const own = new Set(identity.emails);
  const hasDeclined = ({ attendees = [] }: Meeting): boolean =>
    attendees.some(({ email, response }) => response === 'declined' && own.has(email.toLowerCase()));
  let logged = 0;
  for (const meeting of await ended(app, span)) {
    const { rec, source, subject = 'Meeting', startsAt = '', endsAt = '', uid = '', gcalId = '', isPrivate } = meeting;
    const record = rec && (rec.type === 'company' || rec.type === 'partner' || rec.type === 'contact') ? store.get(rec.type, rec.id) : null;
    if (source !== 'outlook' || !rec || !record || meeting.loggedAs || isPrivate || hasDeclined(meeting)) continue;
    const place = placeOn(rec.type ?? '', { id: rec.id, companyId: Reflect.get(record, 'companyId') });
    const start = Date.parse(startsAt);
    const isSame = (one: Activity): boolean =>
      (gcalId !== '' && one.gcalEventId === gcalId) ||
      (uid !== '' && calendarUid(one) === uid) ||
      (place.companyId ? one.companyId === place.companyId || one.entityId === place.companyId : one.contactId === rec.id);
    const onBooks = (await meetingsBetween(store, start - closeTo, start + closeTo)).find(isSame);
    if (onBooks) {
      // It stays the same meeting when its row gets another day or account.
      await store.patch('meeting', meeting.id, { loggedAs: onBooks.id }, { actor: 'system' });
      continue;
    }
    const stamps = { actor: 'system', reason: 'from the calendar' };
    const times = { meetingStart: startsAt, ...(endsAt && { meetingEnd: endsAt }), ...(uid && { icsUid: uid }) };
    const byHand = await loggedByHand(app, place, localDay(new Date(start)));
    if (byHand) {
      await store.patch('activity', byHand.id, times, stamps);
      await store.patch('meeting', meeting.id, { loggedAs: byHand.id }, { actor: 'system' });
      continue;
    }
    const people = everyoneAt(meeting);
    // Colleagues who talk about a customer have not met them.
    const isAmongUs = people.length > 1 && people.every(({ email }) => isOfOwnFirm(identity, email));
    const id = `Act-${shortId(`${uid || gcalId || meeting.id} ${startsAt}`)}`;
    const activity: Activity = {
      id,
      cardId: `Card-${id}`,
      ...place,
      activityType: isAmongUs ? 'internal_meeting' : 'meeting',
      subject,
      status: 'open',
      source: 'calendar',
      date: startsAt,
      ...times,
      attendees: people.map(({ name, email, response }) => ({ name, email, ...(response && { response }) })),
    };
    // One that is moved on the calendar gets another row there.
    const mail = await askedToMove(place.companyId ?? '', activity, meeting.createdAt);
    if (store.get('activity', id) || !windowOf(activity)) continue;
    const stored = await store.put('activity', { ...activity, ...(mail && { rescheduleMail: mail }) }, stamps);
    await store.patch('meeting', meeting.id, { loggedAs: id }, { actor: 'system' });
    if (!mail) await markHeld(stored, { via: 'auto' });
    logged += 1;
  }
  return logged;
}
