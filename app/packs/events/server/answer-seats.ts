import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import { registrationState } from '../shared/event.ts';
import { noticeBody, waitingWords } from '../shared/notice-mail.ts';
import { isLive, roomOf } from '../shared/room.ts';
import {
  type CancelledHere,
  cancelRegistration,
  eventOfPerson,
  eventSeats,
  promoteGuest,
  type Promoted,
  waitlistAdd,
} from '../shared/routes.ts';
import { eventRecords, type FoundEvent, registrations, waitingList } from './door.ts';
import { companyOnFile, guestChanged, onPage, onWaitlisted, personOnFile, registrantsOf, tellHosts } from './guests.ts';
import { _hostCancel } from './host-cancel.ts';
import { _evWhenWords } from './mail-body.ts';
import { eventSender } from './page-payload.ts';
import { isHostedElsewhere } from './records.ts';
import { takeRegistration } from './registration.ts';
import { queuedInvites } from './seats.ts';
import { askEvents } from './service.ts';

const gone = (): Reply => refuse(404, 'That registration is not on file any more.');

/** By its page's token; the id that it bears is a pointer only. */
async function eventOf({ use }: App, lead: Lead): Promise<FoundEvent | null> {
  return (await use(eventRecords).byToken(onPage(lead)?.eventToken ?? '')) ?? use(eventRecords).byId(lead.eventId ?? '');
}

/** A lead may be a registration itself; who was on file before has theirs beside them. */
async function registrationOf({ store, use }: App, id: string): Promise<Lead | undefined> {
  const lead = store.get('lead', id);
  if (lead?.eventId) return lead;
  const people = await use(addressIndex)();
  const known = addressesHeld(lead ?? store.get('contact', id) ?? {}).flatMap((address) => people.withAddress(address));
  const leads = known.flatMap((one) => (one.type === 'lead' ? (store.get('lead', one.id) ?? []) : []));
  const own = [...leads, ...(await store.find('lead', { contactId: id }))].filter(({ eventId }) => eventId);
  return own.toSorted((a, b) => (b.registeredAt ?? '').localeCompare(a.registeredAt ?? ''))[0];
}

interface Person {
  name: string;
  email: string;
  company: string;
  notify: boolean;
}

/** Whoever is on file needs no more than their address. */
async function withFile(app: App, person: Person): Promise<Person> {
  const { contactId = '', companyId } = await personOnFile(app, person);
  const contact = app.store.get('contact', contactId);
  const name = person.name || (contact ? displayName('contact', contact) : '');
  return { ...person, name, company: person.company || companyOnFile(app, companyId) };
}

async function addHere(app: App, { rec }: FoundEvent, guests: Map<string, Lead[]>, { name, email, company, notify }: Person) {
  const isThem = (lead: Lead): boolean => comparable(lead.email) === comparable(email);
  const waiting = guests.get('waitlist') ?? [];
  const known = waiting.findIndex(isThem);
  const position = known < 0 ? waiting.length + 1 : known + 1;
  if (known < 0) {
    const left = guests.get('unregistered')?.find(isThem);
    const fields = { status: 'waitlist', registered: false, registeredAt: new Date(app.now()).toISOString() };
    if (left) await app.store.patch('lead', left.id, fields);
    else {
      const known = { ...(await personOnFile(app, { name, email })), source: 'event', eventId: rec.id };
      await app.store.put('lead', { id: newId('Lead-'), name, email, company, ...known, ...fields });
    }
  }
  const { full } = await app.use(waitingList).seatsOf(rec);
  const lines = [{ text: waitingWords(position, full) }];
  const when = _evWhenWords(rec);
  const title = displayName('event', rec);
  const body = noticeBody({
    eyebrow: 'On the waiting list',
    title,
    name,
    lines: [...lines, ...(when ? [{ text: when, muted: true }] : [])],
  });
  const config = app.loadConfig();
  const mail = { purpose: 'service' as const, to: [email], subject: `You’re on the waiting list — ${title}`, ...body, track: false };
  const mailed = notify && known < 0 && (await app.use(sending)._sendEmailDirect(config, { ...mail, ...eventSender(rec, config) })).ok;
  return { ok: true as const, already: known >= 0, position, mailed };
}

async function cancel(app: App, lead: Lead, quiet: boolean | undefined): Promise<Reply | ({ ok: true } & CancelledHere)> {
  const [event, page] = [await eventOf(app, lead), onPage(lead)];
  const answer = page && (await askEvents(app, 'unregister', page));
  // A page that gave no answer may still hold the seat.
  if (answer && !answer.ok && answer.status !== 404) return refuse(502, `The registration was not cancelled: ${answer.error}`);
  if (answer?.ok && event) await takeRegistration(app, answer.registration, event);
  const done = answer?.ok ? undefined : await _hostCancel(app, lead, event, { quiet });
  if (!done) return { ok: true };
  if (event) await tellHosts(app, lead, event.rec);
  const why = page ? 'The event page does not know this registration.' : 'It was not made on the event page.';
  return { ok: true, local: true, email: lead.email ?? '', why, mailed: done.mailed, mailError: done.mailError, cancelledSends: done.cut };
}

async function promote(app: App, lead: Lead, over: boolean): Promise<Reply | ({ ok: true } & Promoted)> {
  const [event, page] = [await eventOf(app, lead), onPage(lead)];
  if (!event) return refuse(404, 'Their event is not on file any more.');
  const told = (confirmed: boolean): Pick<Promoted, 'confirmed' | 'untold'> => ({
    confirmed,
    ...(!confirmed &&
      (isHostedElsewhere(app, event.rec) || !app.store.get('sequence', event.rec.registeredSeqId ?? '')) && { untold: true }),
  });
  if (page) {
    const answer = await askEvents(app, 'promote', { ...page, over });
    if (answer.ok) {
      await takeRegistration(app, answer.registration, event);
      return { ok: true, ...told(answer.confirmed), over: answer.over };
    }
    if (answer.status !== 404) return refuse(answer.status === 409 ? 409 : 502, answer.error, { full: answer.status === 409 });
  }
  const { cap, taken, full } = await app.use(waitingList).seatsOf(event.rec);
  if (full && !over) return refuse(409, 'The event is full.', { full: true });
  const moved = await app.store.patch('lead', lead.id, { status: 'registered', registered: true });
  if (moved) await guestChanged(app, event, moved, false);
  return { ok: true, ...told(false), over: cap > 0 && taken >= cap };
}

/** The card shows the page's own count next, so that is read anew. */
async function seatsCounted<Done>(app: App, doing: Promise<Done>): Promise<Done> {
  const done = await doing;
  if (!(done instanceof Reply)) await app.use(registrations).pull();
  return done;
}

export const answerSeats: Answered[] = [
  answer(eventSeats, { recordId: z.string() }, async ({ recordId }, app) => {
    const found = app.use(eventRecords).byId(recordId);
    if (!found) return refuse(404, 'This event is not on file any more.');
    return { ok: true, ...(await app.use(waitingList).seatsOf(found.rec)), invitesQueued: await queuedInvites(app, found.rec) };
  }),
  answer(eventOfPerson, { id: z.string() }, async ({ id }, app) => {
    const lead = await registrationOf(app, id);
    const event = lead && (await eventOf(app, lead));
    if (!event) return { ok: true };
    const { type, rec } = event;
    return { ok: true, event: { type, id: rec.id, name: displayName(type, rec), state: registrationState(lead.status) } };
  }),
  answer(
    waitlistAdd,
    { recordId: z.string(), name: z.string().trim(), email: z.email(), company: z.string().trim(), notify: z.boolean() },
    async ({ recordId, ...typed }, app) => {
      const event = app.use(eventRecords).byId(recordId);
      if (!event) return refuse(404, 'This event is not on file any more.');
      const person = await withFile(app, typed);
      const guests = await registrantsOf(app, event.rec.id);
      const isSeated = guests.get('registered')?.some(({ email }) => comparable(email) === comparable(person.email));
      if (isSeated) return refuse(409, `${person.name || person.email} has a seat already.`, { registered: true });
      const room = roomOf(app.loadConfig().eventRooms ?? [], event.rec);
      const invitesStopped = async (): Promise<boolean> => (await onWaitlisted(app, person.email, event.rec)) > 0;
      if (!room?.token || !isLive(room)) return { ...(await addHere(app, event, guests, person)), invitesStopped: await invitesStopped() };
      const { notify, ...guest } = person;
      const answered = await askEvents(app, 'waitlistAdd', { eventToken: room.token, guest, notify });
      if (!answered.ok) return refuse(answered.status === 409 ? 409 : 502, answered.error, { registered: answered.status === 409 });
      const stopped = await invitesStopped();
      await takeRegistration(app, answered.registration, event);
      const { already, position, mailed } = answered;
      return { ok: true, already, position, mailed, invitesStopped: stopped };
    },
  ),
  answer(promoteGuest, { leadId: z.string(), over: z.boolean().default(false) }, ({ leadId, over }, app) => {
    const lead = app.store.get('lead', leadId);
    return lead ? seatsCounted(app, promote(app, lead, over)) : gone();
  }),
  answer(cancelRegistration, { leadId: z.string(), quiet: z.boolean().optional() }, ({ leadId, quiet }, app) => {
    const lead = app.store.get('lead', leadId);
    if (!lead) return gone();
    return registrationState(lead.status) === 'unregistered' ? { ok: true } : seatsCounted(app, cancel(app, lead, quiet));
  }),
];
