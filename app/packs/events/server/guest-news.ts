/** Tells the guests that their event moved or was called off. The mails wait in the queue like all others. */
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { sendQueue } from '#outreach/sequences/server/door.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { _evWindowMs } from '#day/calendar/shared/event-clock.ts';
import { type EventRecord, isCalledOff } from '../shared/event.ts';
import type { Expected, LinkSent, Told } from '../shared/routes.ts';
import { noticeBody, type NoticeParts } from '../shared/notice-mail.ts';
import { roomOf } from '../shared/room.ts';
import { whereOf } from '../shared/virtual.ts';
import { invitedTo, registrantsOf } from './guests.ts';
import { eventRecords, registrations } from './door.ts';
import { cancelText } from './event-mail.ts';
import { _evWhenWords } from './mail-body.ts';
import { _evBrandFor } from './page-payload.ts';
import { saveRoom } from './publish.ts';
import { isOwnEvent } from './records.ts';
import { _evNotifyLinked } from './queued-mails.ts';
import { listWith, writeToPeople } from './write-to-people.ts';

/** The subject, and what stands in the mail under the event's name. */
function wordsOf(event: EventRecord, hasEntry: boolean): { subject: string; eyebrow: string; lines: NoticeParts['lines'] } {
  const title = firstText(event, 'name', 'title');
  const facts = [_evWhenWords(event), whereOf(event)].flatMap((text) => (text ? [{ text, muted: true }] : []));
  if (isCalledOff(event))
    return {
      subject: `Called off: ${title}`,
      eyebrow: 'Called off',
      lines: [
        { text: `${title} will not take place as planned.` },
        ...facts,
        ...(hasEntry ? [{ text: 'The attached update takes it off your calendar.', muted: true }] : []),
      ],
    };
  const page = event['unpublishedAt'] ? '' : firstText(event, 'eventUrl', 'registrationUrl');
  return {
    subject: `New day, time or place: ${title}`,
    eyebrow: 'This has changed',
    lines: [
      { text: 'This is when and where it takes place now:' },
      ...facts,
      ...(page ? [{ text: 'See the event page', link: page }] : []),
      ...(hasEntry ? [{ text: 'The attached invitation changes the entry on your calendar.', muted: true }] : []),
    ],
  };
}

/** Whoever hosts or helps plans by the same day and place. */
async function tellTeam(app: App, event: EventRecord): Promise<void> {
  const { subject, lines } = wordsOf(event, false);
  await _evNotifyLinked(app, event, subject, lines.map(({ text, link }) => (link ? `${text}: ${link}` : text)).join('\n'));
}

/** Queues the news for those who registered or wait, up to the time of the change. Without one the event is about to be deleted. */
async function write(app: App, event: EventRecord, until?: string): Promise<Told> {
  const guests = await registrantsOf(app, event.id);
  const [{ accent }, { startsAt }] = [await _evBrandFor(app, event), _evWindowMs(event)];
  let told = 0;
  let isNews = false;
  const untold: string[] = [];
  const toTell = { registered: guests.get('registered'), waitlist: guests.get('waitlist'), invited: invitedTo(app, event, guests) };
  for (const [state, people = []] of Object.entries(toTell))
    for (const lead of people) {
      // Calendars take a change from nobody but who sent the invitation.
      const changesCalendar = state === 'registered' && startsAt > 0 && isOwnEvent(app, event);
      if (until && (lead.registeredAt ?? '') > until) continue;
      if (!lead.email || _doNotContact(app.store.get('contact', lead.contactId ?? '') ?? lead)) {
        untold.push(displayName('lead', lead));
        continue;
      }
      const { subject, eyebrow, lines } = wordsOf(event, changesCalendar);
      const { html } = noticeBody({ accent, eyebrow, title: firstText(event, 'name', 'title'), name: displayName('lead', lead), lines });
      told += 1;
      // That an event is called off is told once, from however many windows.
      const id = until ? undefined : `Sch-${createHash('sha256').update(`${event.id} ${lead.id}`).digest('hex').slice(0, 16)}`;
      if (id && app.store.get('scheduled_email', id)) continue;
      isNews = true;
      await app.use(sendQueue).add({
        ...(id && { id }),
        contactId: lead.contactId || lead.id,
        kind: 'event_notice',
        eventId: event.id,
        changesCalendar,
        ...(!until && changesCalendar && { calendarText: cancelText(app, event, lead.id, lead.email) }),
        sequenceName: 'Event notice',
        followupName: 'Event notice',
        stepNum: 1,
        totalSteps: 1,
        inlineSubject: subject,
        inlineBody: html,
        dueAt: new Date(app.now()).toISOString(),
      });
    }
  if (isNews) await tellTeam(app, event);
  return { told, ...(untold.length > 0 && { untold }) };
}

export async function tellOfChange(app: App, recordId: string): Promise<({ ok: true } & Told) | Reply> {
  const event = app.use(eventRecords).byId(recordId)?.rec;
  if (!event) return refuse(404, 'This event is not on file any more.');
  await app.use(registrations).pull();
  const room = roomOf(app.loadConfig().eventRooms ?? [], event);
  const { guestsBehindAt: since } = room ?? {};
  if (!room || !since) return refuse(409, 'Your guests have been told already.');
  const known = { guestsBehindAt: undefined, guestsKnow: undefined, guestsToldOff: isCalledOff(event) || undefined };
  await saveRoom(app, room.id, (now = room) => ({ ...now, ...known }));
  return { ok: true, ...(await write(app, event, since)) };
}

/** The events to which people would come in vain if they were deleted: not those that are over, or were called off in all ears. */
export async function expected(app: App, ids: readonly string[]): Promise<Expected[]> {
  const found: Expected[] = [];
  for (const recordId of ids) {
    const event = app.use(eventRecords).byId(recordId)?.rec;
    if (!event || _evWindowMs(event).startsAt <= app.now()) continue;
    if (isCalledOff(event) && !roomOf(app.loadConfig().eventRooms ?? [], event)?.guestsBehindAt) continue;
    const guests = await registrantsOf(app, recordId);
    const registered = ['registered', 'waitlist'].flatMap((state) => guests.get(state) ?? []);
    const { length } = [...registered, ...invitedTo(app, event, guests)].filter(({ email }) => email);
    if (length) found.push({ recordId, name: firstText(event, 'name', 'title'), guests: length });
  }
  return found;
}

/** Tells them all that an event is called off which is about to be deleted. */
export async function tellOfEnd(app: App, recordId: string): Promise<({ ok: true } & Told) | Reply> {
  await app.use(registrations).pull();
  const event = app.use(eventRecords).byId(recordId)?.rec;
  if (!event) return refuse(404, 'This event is not on file any more.');
  return { ok: true, ...(await write(app, { ...event, status: 'Cancelled' } as EventRecord)) };
}

/** The page's link for those who were asked to come before it was up. */
export async function sendMissingLink(app: App, recordId: string): Promise<LinkSent | Reply> {
  const event = app.use(eventRecords).byId(recordId);
  const url = text(event?.rec.eventUrl);
  if (!event || !url) return refuse(404, 'Publish the event first.');
  const { type, rec } = event;
  const lacking = (): readonly string[] => app.use(eventRecords).byId(recordId)?.rec._withoutLink ?? [];
  const title = firstText(rec, 'name', 'title');
  const { sent, missed } = await writeToPeople(app, lacking(), {
    purpose: 'outreach',
    source: 'event-link',
    eventId: recordId,
    subject: [title, _evWhenWords(rec)].filter(Boolean).join(', '),
    lines: () => [`“${title}”, which I wrote to you about, has its page now: ${url}`],
    note: (id, isTold) => app.store.patch(type, recordId, { _withoutLink: listWith(lacking(), id, !isTold) } as Partial<AnyRecord>),
  });
  return { ok: true, sent, missed };
}
