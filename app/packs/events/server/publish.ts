/** An event's registration page: put up, taken down, deleted. What the service has not confirmed is asked for again until it has. */
import type { App } from '#core/server/app.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { counted } from '#core/shared/counted.ts';
import { notes } from '#book/notes/server/door.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { sendQueue } from '#outreach/sequences/server/door.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { teammates } from '#team/sync/server/door.ts';
import { eventPages } from '#zones/links/server/door.ts';
import { keep } from '#zones/links/shared/named.ts';
import { isKeyElsewhere, keptElsewhere } from '#zones/links/shared/page-links.ts';
import { _evWindowMs, wholeDaysOf } from '#day/calendar/shared/event-clock.ts';
import { type EventRecord, isCalledOff, seatsIn, sequencesOf, venueOf } from '../shared/event.ts';
import type { EventOperations, PublishedPage } from '../shared/function.ts';
import { defaultBlocks } from '../shared/page-design.ts';
import { carryRoomCounters, isPublishedElsewhere, pageTitle, roomOf, type EventRoom } from '../shared/room.ts';
import type { deleteEventPage, publishEvent, PublishEvent, resetViews, unpublishEvent } from '../shared/routes.ts';
import { usualDomain } from './calendar-files.ts';
import { eventRecords, eventSequences, registrations, type FoundEvent } from './door.ts';
import { keepLastNews } from './event-mail.ts';
import {
  _evBlocksClean,
  _evBrandFor,
  _evFormFieldsClean,
  _evFromNameFor,
  _evPartnersFor,
  _evReplyToFor,
  _evReplyToListFor,
  organizerOf,
  orgLogo,
  pageHostsOf,
} from './page-payload.ts';
import { _evVirtualOf, pageWhen } from '../shared/virtual.ts';
import { heldSeats } from './registration.ts';
import { _evHeal } from './records.ts';
import { askEvents, confirmed } from './service.ts';

type PageRef = { eventToken: string };
export const takingDown: Retried<PageRef> = { kind: 'event-page-down', attempt: (page, app) => confirmed(app, 'takeDown', page) };
export const callingOff: Retried<EventOperations['callOff'][0]> = {
  kind: 'event-page-off',
  attempt: (sent, app) => confirmed(app, 'callOff', sent),
};
export const deleting: Retried<PageRef> = { kind: 'event-page-delete', attempt: (page, app) => confirmed(app, 'delete', page) };

async function pageOf(app: App, event: EventRecord): Promise<PublishedPage> {
  const config = app.loadConfig();
  const { startsAt, endsAt, meetMins } = _evWindowMs(event);
  const days = wholeDaysOf(event);
  const [virtual, partners, brand, hosts] = [
    _evVirtualOf(event),
    await _evPartnersFor(app, event.id),
    await _evBrandFor(app, event),
    await pageHostsOf(app, event),
  ];
  const { online, ...shown } = virtual;
  const { location, address: street } = venueOf(event);
  return {
    eventId: event.id,
    title: pageTitle(event),
    when: pageWhen(event),
    location,
    locationUrl: wholeAddress(text(event.locationUrl)),
    // An event at a bare address has it as its place too.
    address: street === location ? '' : street,
    description: text(event.description),
    hosts: hosts.hosts,
    contactEmail: _evReplyToFor(event, config),
    startsAt,
    ...(event.walkIn && { walkIn: true }),
    ...(isCalledOff(event) && { calledOff: true }),
    endsAt,
    meetMins,
    ...(days && { days }),
    capacity: seatsIn(event.capacity),
    blocks: _evBlocksClean(event.pageBlocks?.length ? event.pageBlocks : defaultBlocks()),
    form: _evFormFieldsClean(event.pageForm?.fields),
    fromName: _evFromNameFor(event, config),
    replyTo: _evReplyToListFor(event, config),
    organizer: organizerOf(app, config),
    calendarDomain: config.eventCalendarDomain || usualDomain,
    brand: {
      ...brand,
      page: {
        virtual: online ? shown : null,
        orgLogo: orgLogo(config),
        orgName: firstText(config, 'orgName', 'companyName', 'company', 'userCompany'),
        partners: partners.map(({ name, logo, url }) => ({ name, logo, url })),
        hostLogos: hosts.hostLogos,
        hostGroups: hosts.hostGroups,
      },
    },
  };
}

export function saveRoom(app: App, id: string, change: (room: EventRoom | undefined) => EventRoom): Promise<unknown> {
  return app.saveConfig(({ eventRooms = [] }) => {
    const before = eventRooms.find((room) => room.id === id);
    const room = change(before);
    return { eventRooms: before ? eventRooms.map((one) => (one === before ? room : one)) : [...eventRooms, room] };
  });
}

type Answer<Of> = Of extends { answer?: infer Told } ? Promise<NonNullable<Told> | Refused | Reply> : never;

/** Where the page is kept, if not here: its key stays with whoever published it, and a second page would take guests from the first. */
export function pageKept(app: App, event: EventRecord): string {
  const { knownMembers, ownInstalls } = app.use(teammates);
  const isTheirs = isPublishedElsewhere(event) && isKeyElsewhere(event, app.loadConfig(), knownMembers());
  return isTheirs ? keptElsewhere(event, 'this event’s page', ownInstalls()) : '';
}

/** The event as it is published; or why it can't be. */
async function publishable(app: App, recordId: string): Promise<FoundEvent | Refused | Reply> {
  const found = app.use(eventRecords).byId(recordId);
  if (!found) return refuse(404, 'This event is not on file any more.');
  const { type, rec } = found;
  if (!firstText(rec, 'name', 'title')) return refuse(400, 'Give the event a name first.');
  await _evHeal(app, rec, type);
  const event = (app.store.get(type, recordId) ?? rec) as EventRecord;
  const kept = pageKept(app, event);
  return kept ? refuse(409, kept) : { type, rec: event };
}

/** What the service took. */
interface Sent extends FoundEvent {
  page: PublishedPage;
  calendarSequence: number;
  /** Guests who registered before hold another day or place. */
  hasMoved: boolean;
  answer: EventOperations['publish'][1];
  mailImage: EventRoom['mailImage'];
}

/** The page as it now stands, with what stays true of the one before. */
function roomAfter(app: App, id: string, before: EventRoom | undefined, sent: Sent): EventRoom {
  const { rec, type, page, calendarSequence, hasMoved, answer, mailImage } = sent;
  const at = new Date(app.now()).toISOString();
  const samePage = before?.token === answer.eventToken ? before : undefined;
  // Who was told that it is off has nothing to hear of its new day until it is on again.
  const isNews = hasMoved && !(before?.guestsToldOff && isCalledOff(rec));
  const fresh: EventRoom = {
    id,
    eventId: rec.id,
    eventType: type,
    token: answer.eventToken,
    url: answer.url,
    title: page.title,
    when: page.when,
    location: page.location,
    headerImage: answer.headerImage,
    background: answer.background,
    ...(mailImage && { mailImage }),
    capacity: page.capacity,
    formFields: page.form,
    calendarSequence,
    ...(isNews && { guestsBehindAt: at, guestsKnow: before?.guestsKnow ?? before?.when }),
    ...(samePage?.regsCursor && { regsCursor: samePage.regsCursor }),
  };
  // A name leads to the page that it was claimed for.
  return keep(app.loadConfig(), carryRoomCounters(fresh, before, at), samePage);
}

/** What keeps a published page from doing its work; empty for nothing. */
async function troubleWith(app: App, event: FoundEvent, { endsAt }: PublishedPage): Promise<string> {
  try {
    await app.use(eventSequences).ensure(event);
  } catch (error) {
    return `The page is live, but its emails could not be made: ${reasonOf(error)}`;
  }
  return endsAt > 0 && endsAt < app.now() ? 'The event’s day has passed, so its page takes no registrations.' : '';
}

/** How many were invited before there was a link. Who can't be written to would be asked about at every change of the page. */
function lackingLink({ store }: App, { _withoutLink = [] }: EventRecord): number {
  return _withoutLink.filter((invited) => {
    const person = store.get('contact', invited);
    return person?.email && !_doNotContact(person);
  }).length;
}

type Pictures = Pick<EventOperations['publish'][0], 'headerImage' | 'background' | 'mailImage'>;

/** The pictures that the service is sent; it keeps those that are left out. A new page takes those of the event before. */
function picturesToSend({ headerImage, background, mailImage }: PublishEvent, before: EventRoom | undefined, event: EventRecord): Pictures {
  const earlier = before ? undefined : event._pictures;
  return {
    headerImage: headerImage === '' ? null : (headerImage ?? earlier?.headerImage),
    background: background === '' ? null : (background ?? earlier?.background),
    // Without a header picture the mails have none either.
    mailImage: headerImage === undefined ? (before ?? event._pictures)?.mailImage?.url : mailImage?.d,
  };
}

export async function publish(app: App, asked: PublishEvent): Answer<typeof publishEvent> {
  const { recordId } = asked;
  const found = await publishable(app, recordId);
  if (!('rec' in found)) return found;
  const { rec: event, type } = found;
  const page = await pageOf(app, event);
  const before = roomOf(app.loadConfig().eventRooms ?? [], event);
  const hasMoved = before?.when !== undefined && (before.when !== page.when || before.location !== page.location);
  const calendarSequence = (before?.calendarSequence ?? 0) + (hasMoved ? 2 : 0);
  const answer = await askEvents(app, 'publish', {
    eventToken: text(event.eventToken),
    page: { ...page, calendarSequence },
    held: await heldSeats(app, recordId),
    ...picturesToSend(asked, before, event),
  });
  if (!answer.ok) return refuse(502, `The page was not published: ${answer.error}`);
  const { eventToken, mailImage: mailUrl } = answer;
  for (const work of [takingDown, deleting, callingOff]) await app.use(retries).cancel(work, eventToken);

  const mailSize = asked.headerImage === undefined ? (before ?? event._pictures)?.mailImage : asked.mailImage;
  const sent: Sent = {
    ...found,
    page,
    calendarSequence,
    hasMoved,
    answer,
    mailImage: mailUrl && mailSize ? { url: mailUrl, w: mailSize.w, h: mailSize.h } : undefined,
  };
  const id = roomOf(app.loadConfig().eventRooms ?? [], event)?.id ?? newId('Evr-');
  await saveRoom(app, id, (now) => roomAfter(app, id, now, sent));
  const room = app.loadConfig().eventRooms?.find((one) => one.id === id) ?? { id };
  const url = room.url ?? answer.url;
  // A page that was deleted came back under another address.
  const old = text(event.eventToken);
  if (old && old !== eventToken) await app.use(eventPages).rebuildSequences(event, type, url, { id, token: old }, app);
  const fields = {
    eventToken,
    eventUrl: url,
    registrationUrl: url,
    pageInstallId: app.loadConfig().installId,
    unpublishedAt: undefined,
  };
  const rec = (await app.store.patch(type, recordId, fields as object)) as EventRecord | undefined;
  const warning = await troubleWith(app, { type, rec: rec ?? event }, page);
  const withoutLink = lackingLink(app, event);
  return { ok: true, room, url, ...(warning && { warning }), ...(withoutLink > 0 && { withoutLink }) };
}

/** The page of an event that is called off says so and takes no more guests, until it is on again. */
export async function followOnPage(app: App, event: EventRecord): Promise<void> {
  const room = roomOf(app.loadConfig().eventRooms ?? [], event);
  if (!room?.token) return;
  const calendarSequence = (room.calendarSequence ?? 0) + 2;
  const calledOff = isCalledOff(event);
  await saveRoom(app, room.id, (now = room) => {
    // Guests who never heard that it was off have nothing to hear once it is on again.
    const isBehind = calledOff !== Boolean(now.guestsToldOff) || now.guestsKnow !== undefined;
    return { ...now, calendarSequence, guestsBehindAt: isBehind ? new Date(app.now()).toISOString() : undefined };
  });
  await app.use(retries).ensure(callingOff, room.token, { eventToken: room.token, calledOff, calendarSequence });
}

const notConfirmed = (error: string): string =>
  `The event page service has not confirmed it yet (${error}). zovira asks again until it does.`;

async function markDown(app: App, { eventId = '', token = '' }: EventRoom, fields: object): Promise<void> {
  const found = (await app.use(eventRecords).byToken(token)) ?? app.use(eventRecords).byId(eventId);
  if (found) await app.store.patch(found.type, found.rec.id, { unpublishedAt: new Date(app.now()).toISOString(), ...fields } as object);
}

export async function unpublish(app: App, id: string): Answer<typeof unpublishEvent> {
  const room = app.loadConfig().eventRooms?.find((one) => one.id === id);
  if (!room) return refuse(404, 'That event page is not on your list any more.');
  const pulled = await app.use(registrations).pull();
  const unpublishedAt = new Date(app.now()).toISOString();
  await saveRoom(app, id, (now) => ({ ...(now ?? room), unpublishedAt }));
  await markDown(app, room, {});
  const eventToken = room.token ?? '';
  const done = eventToken ? await app.use(retries).ensure(takingDown, eventToken, { eventToken }) : { ok: true as const };
  return { ok: true, pulled: pulled.ok ? pulled.imported : 0, ...(!done.ok && { warning: notConfirmed(done.error) }) };
}

async function forget(app: App, rooms: readonly EventRoom[]): Promise<string> {
  const ids = new Set(rooms.map(({ id }) => id));
  await app.saveConfig(({ eventRooms = [] }) => ({ eventRooms: eventRooms.filter((room) => !ids.has(room.id)) }));
  let warning = '';
  for (const { token: eventToken } of rooms) {
    if (!eventToken) continue;
    for (const work of [takingDown, callingOff]) await app.use(retries).cancel(work, eventToken);
    const done = await app.use(retries).ensure(deleting, eventToken, { eventToken });
    if (!done.ok) warning = notConfirmed(done.error);
  }
  return warning;
}

/** The record keeps the token, by which the guests' calendars know the event. */
export async function deletePage(app: App, id: string): Answer<typeof deleteEventPage> {
  const room = app.loadConfig().eventRooms?.find((one) => one.id === id);
  if (!room) return refuse(404, 'That event page is not on your list any more.');
  await app.use(registrations).pull();
  await markDown(app, room, { eventUrl: undefined, registrationUrl: undefined, linkName: undefined });
  const warning = await forget(app, [room]);
  return { ok: true, ...(warning && { warning }) };
}

/** Nothing more goes out for a deleted event, and its sequences and mails go with it. */
async function _evEmailsCleanup(app: App, event: EventRecord): Promise<void> {
  const { store, use } = app;
  for (const id of sequencesOf(event)) {
    await use(sendQueue).endSteps(await store.find('scheduled_email', { sequenceId: id }), 'event deleted');
    if (store.get('sequence', id)?.eventId === event.id) await store.remove('sequence', id, { actor: 'system' });
  }
  await keepLastNews(app, event);
  for (const { id } of await store.find('followup', { eventId: event.id })) await store.remove('followup', id, { actor: 'system' });
}

/** Takes the pages and the mail of a deleted event away. */
export async function _evRecordDeleted(app: App, event: EventRecord): Promise<void> {
  const { id, eventToken } = event;
  await _evEmailsCleanup(app, event).catch((error: unknown) => app.log(`[events] email cleanup for ${id}: ${reasonOf(error)}`));
  const own = (app.loadConfig().eventRooms ?? []).filter((room) => room.eventId === id || (eventToken && room.token === eventToken));
  if (!own.length) return;
  await forget(app, own);
  app.log(`[events] record ${id} deleted → unpublished ${counted(own.length, 'page')}`);
}

export async function restartViews(app: App, recordId: string): Answer<typeof resetViews> {
  const found = app.use(eventRecords).byId(recordId);
  // What came since the last pull belongs to the time before.
  const pulled = found && (await app.use(registrations).pull());
  const room = found && roomOf(app.loadConfig().eventRooms ?? [], found.rec);
  if (!found || !room) return refuse(404, 'This event has no page.');
  if (!pulled?.ok) return refuse(502, `The views could not be read: ${pulled?.error}`);
  const [was, at] = [room.views ?? 0, new Date(app.now()).toISOString()];
  await saveRoom(app, room.id, (now = room) => ({
    ...now,
    views: 0,
    views7: 0,
    viewsToday: 0,
    viewsYday: 0,
    viewsByRef: {},
    viewsReset: { at, raw: now.viewsRaw ?? 0, byRef: now.viewsByRefRaw ?? {} },
  }));
  const words = `Page views were reset at ${was}. They count from zero again.`;
  await app.use(notes).addNoteToEntity(found.type, recordId, { text: words, kind: 'event_views', system: true });
  return { ok: true, was };
}
