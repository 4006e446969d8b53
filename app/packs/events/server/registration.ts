/** A registration on one of the user's event pages becomes the guest's lead, or changes the one on file. */
import type { App } from '#core/server/app.ts';
import { newId, type BaseRecord } from '#core/shared/records.ts';
import { firmNamed } from '#book/companies/shared/company-name.ts';
import { areOthers } from '#book/contacts/shared/same-person.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { heirs } from '#book/records/server/door.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { phoneGiven } from '#book/records/shared/phone-number.ts';
import { type EventRecord, registrationState } from '../shared/event.ts';
import type { Registration } from '../shared/function.ts';
import { sentKey } from '../shared/page-design.ts';
import { eventRecords, type FoundEvent } from './door.ts';
import { companyOnFile, dropStep1, guestChanged, isOnPage, pageTime, personOnFile } from './guests.ts';
import { markOne } from './marking.ts';
import { askEvents } from './service.ts';

/** A lead that came from outside and was deleted here: it never comes back, unless the guest registers again. */
export interface LeadTombstone extends BaseRecord {
  /** In milliseconds, by the service's clock where that is ahead. */
  deletedAt?: number;
  /** The service has let go of it too. */
  acked?: boolean;
  email?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    lead_tombstone: LeadTombstone;
  }
}

/** A guest whose lead was deleted, as the service and the next pulls must know it. */
export function tombstoneOf(app: App, id: string, email: string): LeadTombstone {
  return { id, email, deletedAt: pageTime(app, id) };
}

export const regIdOf = ({ eventToken, id }: Pick<Registration, 'eventToken' | 'id'>): string => `${eventToken}:${id}`;

/** The guest's lead: the one that was pulled before, or one that the user entered for this event by hand. */
async function leadOf(app: App, registration: Registration, eventId: string): Promise<Lead | undefined> {
  const { store } = app;
  const [known] = await store.find('lead', { eventRegId: regIdOf(registration) });
  if (known) return known;
  const addressed = (await app.use(addressIndex)()).withAddress(registration.email);
  const leads = addressed.flatMap(({ type, id }) => (type === 'lead' && store.get('lead', id)) || []);
  const isGuests = (lead: Lead): boolean => lead.eventId === eventId && comparable(lead.email) === comparable(registration.email);
  return leads.find((lead) => isGuests(lead) && !isOnPage(app, lead) && !areOthers(lead, registration));
}

/** The guests who have a seat without having registered on the page; whoever walked in is one of them. */
export async function heldSeats(app: App, eventId: string): Promise<number> {
  const guests = eventId ? await app.store.find('lead', { eventId }) : [];
  // Who had cancelled there, or waited, and came all the same holds a seat that the page doesn't know of.
  const isDoorList = app.use(eventRecords).byId(eventId)?.rec.walkIn === true;
  const isOwn = (lead: Lead): boolean =>
    !isOnPage(app, lead) || /:walk-/.test(lead.eventRegId ?? '') || (lead.walkIn === true && !isDoorList);
  return guests.filter((lead) => isOwn(lead) && registrationState(lead.status) === 'registered').length;
}

/** What a guest answered that the book has a field for. */
function ownFields({ pageForm }: EventRecord, answers: Registration['answers']): Partial<Pick<Lead, 'phone' | 'jobTitle'>> {
  const tels = (pageForm?.fields ?? []).flatMap(({ key, type }) => (type === 'tel' ? sentKey(key) : []));
  const said = (form: RegExp): string => Object.entries(answers).find(([key, value]) => value && form.test(key))?.[1] ?? '';
  const [phone, jobTitle] = [
    phoneGiven(tels.map((key) => answers[key]).find(Boolean) || said(/^(?:phone|telephone|mobile|cell)/)),
    said(/^(?:job_)?title$/),
  ];
  return { ...(phone && { phone }), ...(jobTitle && { jobTitle }) };
}

const seatOf = (lead: Lead | undefined) => lead && registrationState(lead.status);

/** What a registration changes of a guest's lead. What the user filled in stays. */
async function leadFields(app: App, registration: Registration, event: FoundEvent, known: Lead | undefined): Promise<Partial<Lead>> {
  const { status, name, company, answers, ref } = registration;
  const { contactId, companyId } = await personOnFile(app, registration, known?.contactId);
  const { phone, jobTitle } = ownFields(event.rec, answers);
  const isNewStatus = seatOf(known) !== status;
  return {
    eventRegId: regIdOf(registration),
    answers,
    registered: status === 'registered',
    // Where nobody registers ahead, the form is the list at the door.
    ...(event.rec.walkIn === true && status === 'registered' && isNewStatus && { walkIn: true }),
    // A status that says more, such as a qualified lead's, stays while the seat does.
    ...(isNewStatus && { status }),
    // Whose link brought them may have been merged since it went out.
    ...(ref && { ref: app.use(heirs)(ref) }),
    ...(!known?.name && { name }),
    ...(!known?.company && { company: firmNamed(company) || companyOnFile(app, companyId) }),
    ...(phone && !known?.phone && { phone }),
    ...(jobTitle && !known?.jobTitle && { jobTitle }),
    ...(contactId && !known?.contactId && { contactId }),
    ...(companyId && !known?.companyId && { companyId }),
  };
}

type Came = 'new' | 'left' | '';

export async function takeRegistration(app: App, registration: Registration, event: FoundEvent): Promise<Came> {
  const { store } = app;
  const { status, email, at } = registration;
  const regId = regIdOf(registration);
  const known = await leadOf(app, registration, event.rec.id);
  const { deletedAt = Infinity } = (!known && store.get('lead_tombstone', regId)) || { deletedAt: 0 };
  if (at <= deletedAt) return '';
  const before = seatOf(known);
  const isNewThere = !known || !isOnPage(app, known);
  if (isNewThere && before === 'registered' && status === 'waitlist') {
    // Their seat is one that the host gave them: it stays theirs, though the page had none left.
    const moved = await askEvents(app, 'promote', { eventToken: registration.eventToken, id: registration.id, over: true });
    return moved.ok ? takeRegistration(app, moved.registration, event) : '';
  }
  const registeredAt = new Date(at).toISOString();
  // Who had cancelled and comes back is the last in the waiting list again.
  const isBack = before === 'unregistered' && status !== 'unregistered';
  const fields = { ...(await leadFields(app, registration, event, known)), ...(isBack && { registeredAt }) };
  const first = { id: newId('Lead-'), email, source: 'event', eventId: event.rec.id, registeredAt };
  const lead = known
    ? await store.patch('lead', known.id, fields, { onlyChanges: true, actor: 'zone' })
    : await store.put('lead', { ...first, ...fields }, { actor: 'zone' });
  if (lead && (before !== status || (isNewThere && status === 'registered'))) await guestChanged(app, event, lead, registration.confirmed);
  // The page's own confirmation may leave just after the registration was brought.
  else if (lead && registration.confirmed) await dropStep1(app, lead, event.rec);
  if (lead && fields.walkIn) await markOne(app, event.rec, lead, 'attended');
  if (status === 'unregistered') return before === status ? '' : 'left';
  return known ? '' : 'new';
}
