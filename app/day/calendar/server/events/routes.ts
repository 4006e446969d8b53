import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { type AnyRecord, newId, type Table, tableName } from '#core/shared/records.ts';
import type { Route } from '#core/shared/route.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { directionOf, type Email } from '#mail/mailbox/shared/message.ts';
import { _evStartHM } from '#outreach/sequences/shared/event-times.ts';
import { _evDateOf } from '../../shared/event-clock.ts';
import { calledOffSubject } from '../../shared/called-off.ts';
import { cleanName } from '../../shared/meeting-name.ts';
import { startFields } from '../../shared/event-time.ts';
import {
  foundInMail,
  importCalendar,
  type KeptEvent,
  listEvents,
  type MailMeeting,
  markInserted,
  parseEvents,
  saveEvent,
  takeChange,
} from '../../shared/events.ts';
import { asKept, make } from './event-meeting.ts';
import {
  _eventFromIcsAttachments,
  _icsLogMeeting,
  calendarText,
  type InvitedMeeting,
  invitedMeetings,
  inviteKey,
  isAnswer,
  laterDates,
} from './from-ics.ts';
import { calendarOf, changeAsked, followInvitation, followMail, heedCalendar, proposedTime } from './invitations.ts';
import { _meetingFromMail, meetingInPerson, type MeetingFound, saidIn, wordsOf } from './meeting-in-mail.ts';
import { _eventDetect } from './detect.ts';
import { _eventParse, _eventParseAll } from './parse.ts';
import { withNearDays } from './time-in-mail.ts';

/** A whole calendar is subscribed to, and not dropped. */
const mostImported = 50;
/** The saved events are rows of the user's own events. */
const table: Table = tableName('marketing_event');

/** Of an event on file, only what was changed is given. */
async function save(app: App, given: Partial<KeptEvent>, known: AnyRecord | null): Promise<KeptEvent> {
  const kept = known && asKept(known);
  const { id = '', name = kept?.name ?? '', startsAt = kept?.startsAt ?? '', venue = kept?.venue ?? '', ...facts } = given;
  const fields = {
    ...facts,
    name: name.trim(),
    venue,
    location: venue,
    ...startFields(known, startsAt),
    startsAt: undefined,
    ...(!known && { event_type: 'announcement' }),
  };
  const stored = known
    ? await app.store.patch(table, known.id, fields)
    : await app.store.put(table, { id: id || newId('Evt-'), ...fields });
  return asKept({ ...(stored as AnyRecord | null), ...fields, id: stored?.id ?? id });
}

interface Change {
  action: 'save' | 'delete';
  event?: Partial<KeptEvent> | undefined;
  id?: string | undefined;
}
const change: Route<Change, NonNullable<typeof saveEvent.answer> | { ok: true }> = { method: saveEvent.method, path: saveEvent.path };
const text = z.string().max(20_000).optional();
const fields = {
  id: text,
  name: text,
  description: text,
  venue: text,
  url: text,
  notes: text,
  sourceEmailId: text,
  startsAt: text,
  endsAt: text,
};

const dateOf = (invited: InvitedMeeting) => ({
  icsUid: inviteKey(invited),
  icsSequence: invited.sequence,
  ...(invited.seriesDate && { seriesDate: invited.seriesDate }),
});

function shownMeeting(found: MeetingFound, { subject = '', attachments = [] }: Email, now: number): MailMeeting {
  const { kind, url, when, startsAt, endsAt, written, invited } = found;
  const times = written ?? { startsAt, endsAt, timezone: '' };
  const shown = { subject: invited?.subject || cleanName(subject), kind, url, when, ...times };
  if (!invited?.uid) return shown;
  const calendar = attachments.map(calendarText).find(Boolean) ?? '';
  const later = laterDates(calendar, invited, now).map((date) => ({ ...dateOf(date), startsAt: date.start, endsAt: date.end }));
  const invite = { ...dateOf(invited), icsOrganizer: invited.organizer, attendees: invited.attendees };
  return { ...shown, invite, ...(later.length > 0 && { later }) };
}

/** Neither a meeting that was called off, nor a time that is only proposed, nor the answer to an invitation of the user's own. */
function isNothingToKeep({ store }: App, calendar: string): boolean {
  if (/^METHOD:(?:CANCEL|(?:DECLINE)?COUNTER)/im.test(calendar)) return true;
  const [, own = ''] = /^UID:(.+)@zovira\s*$/im.exec(calendar) ?? [];
  return isAnswer(calendar) && store.get('activity', own) !== null;
}

/** The beginning of a question or a greeting names no event: its whole line says more. */
const asks = new RegExp(
  rawLines`
    ^(?:
      (?:can|could|would|shall|does) (?:we|you|i|it)|let['’]?s|(?:how|what) about|see you|(?:i|we) (?:can|could)|
      (?:können|könnten|wollen|sollen|treffen|sehen) (?:wir|sie)|(?:kannst|könntest) du|wir sehen uns|passt|pouvons-nous|pouvez-vous|on se voit
    )(?: \S+){0,2}$
  `,
  'i',
);

export const eventRoutes: Answered[] = [
  answer(listEvents, {}, async (_, { store }) => {
    const events = (await store.find(table)).filter((event) => !firstText(event, 'archivedAt', 'deletedAt')).map(asKept);
    return { ok: true, events: events.toSorted((a, b) => (a.startsAt || '9').localeCompare(b.startsAt || '9')) };
  }),
  answer(
    change,
    { action: z.enum(['save', 'delete']), event: z.object(fields).partial().optional() as z.ZodType<Change['event']>, id: text },
    async ({ action, event, id = '' }, app) => {
      if (action === 'delete') {
        if (!app.store.get(table, id)) return refuse(404, 'This event is not there any more.');
        await app.store.remove(table, id);
        return { ok: true };
      }
      const known = event?.id ? app.store.get(table, event.id) : null;
      if (!event || (event.name === undefined ? !known : !event.name.trim())) return refuse(400, 'Name required');
      const kept = await save(app, event, known);
      return { ok: true, id: kept.id, meeting: await make(app).fromEvent(app.store.get(table, kept.id) as AnyRecord) };
    },
  ),
  answer(markInserted, { id: z.string() }, async ({ id }, { store }) => {
    const event = store.get(table, id);
    if (event) await store.patch(table, id, { insertCount: (Number(event['insertCount']) || 0) + 1 } as object);
    return { ok: true };
  }),
  answer(parseEvents, { text: z.string(), sourceEmailId: text }, ({ text: given, sourceEmailId = '' }, { now, store }) => {
    // What a mail calls tomorrow is the day after it was written.
    const at = new Date(Date.parse(store.get('email', sourceEmailId)?.date ?? '') || now());
    const written = saidIn({}, given.slice(0, 16_000));
    const near = _eventParse(written, at).date ? '' : withNearDays(written, at);
    const whole = near && _eventParse(near, at).timeStart ? near : written;
    const candidates = _eventParseAll(whole, at).filter(({ name }) => !asks.test(name));
    const candidate = _eventParse(whole, at);
    return { ok: true, candidate: asks.test(candidate.name) ? { ...candidate, name: '' } : candidate, candidates };
  }),
  answer(importCalendar, { name: z.string(), text: z.string() }, async ({ name, text: calendar }, app) => {
    const given = calendarText({ name: 'file.ics', text: calendar });
    const changed = given ? await followInvitation(app, given, name) : 0;
    const meetings = invitedMeetings(given, app.now()).slice(0, mostImported);
    if (!meetings.length) return changed ? { ok: true, logged: 0, updated: changed } : refuse(400, `“${name}” holds no meeting.`);
    const logged = [];
    for (const meeting of meetings) logged.push(await _icsLogMeeting(app, meeting, '', name));
    const updated = logged.filter((one) => one.updated).length;
    return { ok: true, logged: logged.length - updated, updated };
  }),
  answer(takeChange, { id: z.string() }, async ({ id }, app) => {
    const mail = app.store.get('email', id);
    const changed = mail ? await followMail(app, mail, calendarOf(mail)) : 0;
    return { ok: true, changed };
  }),
  answer(foundInMail, { id: z.string() }, async ({ id }, app) => {
    const mail = app.store.get('email', id);
    if (!mail || directionOf(mail, 'email') === 'out') return { ok: true, meeting: null, events: [] };
    const { subject = '', html = '', body = '' } = mail;
    // What it offers to put on the calendar may be a meeting that stands there at its old time.
    const { calendar, isDoubtful } = await heedCalendar(app, mail);
    const asked = isDoubtful ? await changeAsked(app, calendar) : undefined;
    if (asked) return { ok: true, meeting: null, events: [], asked };
    const proposed = proposedTime(app, calendar);
    if (proposed) return { ok: true, meeting: null, events: [], proposed };
    const words = wordsOf(app, { body, html });
    const meeting = _meetingFromMail(mail, words, app.now()) ?? meetingInPerson(mail, app.now());
    if (meeting) return { ok: true, meeting: shownMeeting(meeting, mail, app.now()), events: [] };
    if (mail.attachments?.some((file) => isNothingToKeep(app, calendarText(file)))) return { ok: true, meeting: null, events: [] };
    const fromFiles = _eventFromIcsAttachments(mail, app.now());
    const isOff = calledOffSubject.test(subject) || mail.attachments?.some((file) => /^STATUS:CANCELLED/im.test(calendarText(file)));
    const isTold = !fromFiles.length && !isOff;
    const told = isTold ? _eventDetect(saidIn(mail, body || words), subject, new Date(Date.parse(mail.date ?? '') || app.now())) : null;
    const events = [...fromFiles, ...(told ? [told] : [])].map((event) => ({ ...event, sourceEmailId: id }));
    return { ok: true, meeting: null, events };
  }),
];
