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

/** The meetings of the calendars that ended in a span of time. */
export async function ended({ store }: App, { from, to }: { from: number; to: number }): Promise<Meeting[]> {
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

const stamps = { actor: 'system', reason: 'from the calendar' };

type Place = ReturnType<typeof placeOn>;

/** The activity as which a meeting on the calendar stands on the books already. */
async function onBooks(
  { store }: App,
  { rec, startsAt = '', uid = '', gcalId = '' }: Meeting,
  place: Place,
): Promise<Activity | undefined> {
  const start = Date.parse(startsAt);
  const isSame = (one: Activity): boolean =>
    (gcalId !== '' && one.gcalEventId === gcalId) ||
    (uid !== '' && calendarUid(one) === uid) ||
    (place.companyId ? one.companyId === place.companyId || one.entityId === place.companyId : one.contactId === rec?.id);
  return (await meetingsBetween(store, start - closeTo, start + closeTo)).find(isSame);
}

/** Where on the calendar a meeting stands, as its activity says it. */
const timesOf = ({ startsAt = '', endsAt = '', uid = '' }: Meeting): Partial<Activity> => ({
  meetingStart: startsAt,
  ...(endsAt && { meetingEnd: endsAt }),
  ...(uid && { icsUid: uid }),
});

function activityOf(app: App, meeting: Meeting, place: Place): Activity {
  const { subject = 'Meeting', startsAt = '', uid = '', gcalId = '' } = meeting;
  const identity = _ownMailIdentity(app.loadConfig());
  const people = everyoneAt(meeting);
  // Colleagues who talk about a customer have not met them.
  const isAmongUs = people.length > 1 && people.every(({ email }) => isOfOwnFirm(identity, email));
  const id = `Act-${shortId(`${uid || gcalId || meeting.id} ${startsAt}`)}`;
  return {
    id,
    cardId: `Card-${id}`,
    ...place,
    activityType: isAmongUs ? 'internal_meeting' : 'meeting',
    subject,
    status: 'open',
    source: 'calendar',
    date: startsAt,
    ...timesOf(meeting),
    attendees: people.map(({ name, email, response }) => ({ name, email, ...(response && { response }) })),
  };
}

/** Where a meeting on the user's own calendar belongs on the books; nowhere for one that is no customer's, or that they declined. */
function placeOf(app: App, { rec, source, isPrivate, loggedAs, attendees = [] }: Meeting): Place | undefined {
  const record =
    rec && (rec.type === 'company' || rec.type === 'partner' || rec.type === 'contact') ? app.store.get(rec.type, rec.id) : null;
  const own = new Set(_ownMailIdentity(app.loadConfig()).emails);
  const hasDeclined = attendees.some(({ email, response }) => response === 'declined' && own.has(email.toLowerCase()));
  if (source !== 'outlook' || !rec || !record || loggedAs || isPrivate || hasDeclined) return undefined;
  return placeOn(rec.type ?? '', { id: rec.id, companyId: Reflect.get(record, 'companyId') });
}

/** Logs the customer meetings that ended on the user's calendar and that nobody put on the books; gives their number. */
export async function sweepCalendar(
  app: App,
  span: { from: number; to: number },
  askedToMove: AskedToMove,
  markHeld: MeetingLog['markHeld'],
): Promise<number> {
  const { store } = app;
  /** It stays the same meeting when its row gets another day or account. */
  const noteLogged = ({ id }: Meeting, loggedAs: string): Promise<unknown> => store.patch('meeting', id, { loggedAs }, { actor: 'system' });
  let logged = 0;
  for (const meeting of await ended(app, span)) {
    const place = placeOf(app, meeting);
    if (!place) continue;
    const there = await onBooks(app, meeting, place);
    const byHand = there ? undefined : await loggedByHand(app, place, localDay(new Date(Date.parse(meeting.startsAt ?? ''))));
    if (byHand) await store.patch('activity', byHand.id, timesOf(meeting), stamps);
    const known = there ?? byHand;
    if (known) {
      await noteLogged(meeting, known.id);
      continue;
    }
    const activity = activityOf(app, meeting, place);
    // One that is moved on the calendar gets another row there.
    const mail = await askedToMove(place.companyId ?? '', activity, meeting.createdAt);
    if (store.get('activity', activity.id) || !windowOf(activity)) continue;
    const stored = await store.put('activity', { ...activity, ...(mail && { rescheduleMail: mail }) }, stamps);
    await noteLogged(meeting, activity.id);
    if (!mail) await markHeld(stored, { via: 'auto' });
    logged += 1;
  }
  return logged;
}
