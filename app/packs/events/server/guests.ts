/** What follows for a guest's mail when they register, wait or leave. */
import type { App } from '#core/server/app.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { counted } from '#core/shared/counted.ts';
import { contactAt } from '#book/contacts/server/door.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { enrolment, sendQueue } from '#outreach/sequences/server/door.ts';
import { activeStatuses, hasStatus, type ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import { registrationState, type EventRecord, isCalledOff, sequencesOf } from '../shared/event.ts';
import type { EventOperations } from '../shared/function.ts';
import { eventRecords, type FoundEvent } from './door.ts';
import { _evNotifyLinked, followState, queueAgain } from './queued-mails.ts';
import { isHostedElsewhere, isOwnEvent } from './records.ts';
import { askEvents } from './service.ts';

/** The guests of an event, the longest registered first. */
export async function registrantsOf({ store }: App, eventId: string): Promise<Map<string, Lead[]>> {
  const leads = eventId ? await store.find('lead', { eventId }) : [];
  const since = ({ registeredAt, createdAt = '' }: Lead): string => registeredAt || createdAt;
  return Map.groupBy(
    leads.toSorted((a, b) => since(a).localeCompare(since(b))),
    ({ status }) => registrationState(status),
  );
}

/** Who was asked to come by where nobody registers, and has not signed in. */
export function invitedTo({ store }: App, { walkIn, _invited = [] }: EventRecord, guests: ReadonlyMap<string, readonly Lead[]>): Lead[] {
  const known = new Set([...guests.values()].flat().flatMap(({ contactId, email = '' }) => [contactId, email.toLowerCase()]));
  return (walkIn ? _invited : []).flatMap((id) => {
    const contact = store.get('contact', id);
    const email = firstText(contact ?? {}, 'email');
    const isKnown = known.has(id) || known.has(email.toLowerCase());
    return contact && email && !isKnown ? [{ id, contactId: id, name: displayName('contact', contact), email }] : [];
  });
}

/** The contact with this address, unless one is known, and their company: a guest's lead leads there. */
export async function personOnFile(
  app: App,
  person: { name?: string; email?: string },
  known = '',
): Promise<Pick<Lead, 'contactId' | 'companyId'>> {
  const contactId = known || (await contactAt(app, person))?.id || '';
  const { companyId } = app.store.get('contact', contactId) ?? {};
  return { ...(contactId && { contactId }), ...(companyId && { companyId }) };
}

/** The company of somebody on file, for the lists at the door also where they left it out. */
export function companyOnFile({ store }: App, companyId = ''): string {
  return firstText(store.get('company', companyId) ?? {}, 'companyName');
}

/** All under whom a guest may be queued: the contacts with their address, and their own lead. */
async function idsOf({ use }: App, email: string, lead?: Lead): Promise<string[]> {
  const known = email.trim() ? (await use(addressIndex)()).withAddress(email) : [];
  const contacts = known.filter(({ type }) => type === 'contact');
  return [...new Set([...contacts.map(({ id }) => id), ...(lead ? [lead.id, lead.contactId ?? ''] : [])])].filter(Boolean);
}

/** What has yet to go to these people in these sequences. */
async function goingTo({ store }: App, ids: readonly string[], sequenceIds: readonly string[], step?: number): Promise<ScheduledEmail[]> {
  const rows: ScheduledEmail[] = [];
  for (const contactId of ids) rows.push(...(await store.find('scheduled_email', { contactId })));
  return rows.filter(
    (row) =>
      hasStatus(row, [...activeStatuses, 'handed']) &&
      sequenceIds.includes(row.sequenceId || '-') &&
      (step === undefined || row.stepNum === step),
  );
}

/** Cancels it, and counts it. */
export async function cutSends(
  app: App,
  ids: readonly string[],
  sequenceIds: readonly string[],
  reason: string,
  step?: number,
): Promise<number> {
  return app.use(sendQueue).endSteps(await goingTo(app, ids, sequenceIds, step), reason);
}

export function guestIds(app: App, lead: Lead): Promise<string[]> {
  return idsOf(app, lead.email ?? '', lead);
}

/** As whom a guest is written to. */
export async function mailedAs(app: App, lead: Lead): Promise<string> {
  return lead.contactId || (await contactAt(app, lead))?.id || lead.id;
}

/** Takes a guest out of the event's sequences, and counts the sends that were cancelled. Whoever comes by another registration stays. */
export async function leaveSequences(app: App, lead: Lead, event: EventRecord): Promise<number> {
  const guests = (await registrantsOf(app, event.id)).get('registered') ?? [];
  const others = new Set(guests.flatMap(({ id, contactId = '' }) => (id === lead.id ? [] : [id, contactId])));
  const [ids, own] = [(await guestIds(app, lead)).filter((id) => !others.has(id)), sequencesOf(event)];
  const cut = await cutSends(app, ids, own, 'unregistered');
  for (const id of ids) {
    const { currentSequence = '' } = app.store.get('contact', id) ?? {};
    if (own.includes(currentSequence)) await app.store.patch('contact', id, { currentSequence: '' });
  }
  return cut;
}

/** Whoever joins the waiting list gets no more invites. */
export async function onWaitlisted(app: App, email: string, event: EventRecord): Promise<number> {
  if (!email.trim() || !event.inviteSeqId) return 0;
  const stopped = await cutSends(app, await idsOf(app, email), [event.inviteSeqId], 'joined the waiting list');
  if (stopped) app.log(`[waitlist] ${email} is on the waiting list for "${event.name || event.id}": ${counted(stopped, 'invite')} stopped`);
  return stopped;
}

const settledMs = 3000;

/** The page of a registration and its id there; nothing for one that was entered here. */
export function onPage({ eventRegId = '' }: Lead): { eventToken: string; id: string } | undefined {
  const [eventToken = '', id = ''] = eventRegId.split(':');
  return id ? { eventToken, id } : undefined;
}

/** Whether one of the user's pages knows the guest. With a deleted page the registration went, and the guest stayed. */
export function isOnPage({ loadConfig }: App, { eventRegId = '' }: Lead): boolean {
  return (loadConfig().eventRooms ?? []).some(({ token }) => token && eventRegId.startsWith(`${token}:`));
}

/** The time by the clock of a registration's page, as far as that is known. */
export function pageTime({ loadConfig, now }: App, regId: string): number {
  const { regsCursor = 0 } = (loadConfig().eventRooms ?? []).find(({ token }) => token && regId.startsWith(`${token}:`)) ?? {};
  return Math.max(now(), regsCursor);
}

/** Tells the page whether a guest has a seat, as their lead says by now: one that is given back lets the next guest in. */
export const seating: Retried<EventOperations['unregister'][0]> = {
  kind: 'event-seat-free',
  async attempt(seat, app) {
    const [lead] = await app.store.find('lead', { eventRegId: `${seat.eventToken}:${seat.id}` });
    const state = registrationState(lead?.status);
    // Of a deleted lead the page hears by its tombstone.
    if (!lead || state === 'waitlist') return;
    const answer = await (state === 'registered' ? askEvents(app, 'promote', { ...seat, over: true }) : askEvents(app, 'unregister', seat));
    // A page that is gone holds none.
    if (!answer.ok && answer.status !== 404) throw new Error(answer.error);
  },
};

/**
 * A seat that was given up in a list or by the chat ends the guest's mails too, and is free on the page; one that was given there is
 * taken. A guest who was entered by hand is not invited any more. What does this properly has done so by then. Whoever of the colleagues
 * did it or keeps the lead, each install sees to its own mails and pages.
 */
export function followSeat(app: App, lead: Lead, previous: Partial<Lead> = {}): void {
  const [state, isNew] = [registrationState(lead.status), previous.eventId !== lead.eventId];
  if (!lead.eventId) return;
  if (!isNew && state === registrationState(previous.status)) return;
  // Who is not coming may be a qualified lead all the same.
  if (!isNew && state === 'registered' && !/^\s*registered\s*$/i.test(lead.status ?? '')) return;
  if (lead.syncedFromInstall && !hasMails(app, lead.eventId)) return;
  const changedAt = pageTime(app, lead.eventRegId ?? '');
  app.after('the mails of a guest who changed', settledMs, async () => {
    const [now, found] = [app.store.get('lead', lead.id), app.use(eventRecords).byId(lead.eventId ?? '')];
    if (!found || !now || registrationState(now.status) !== state) return;
    const [event, seat] = [found.rec, !isNew && isOwnEvent(app, found.rec) ? onPage(now) : undefined];
    const { inviteSeqId = '', registeredSeqId = '' } = event;
    if (state === 'waitlist') await onWaitlisted(app, now.email ?? '', event);
    if (state !== 'registered') await leaveSequences(app, now, event);
    // Who has a seat on the page again is reminded of the event like all others; a list confirms nothing.
    else if (seat && !(await goingTo(app, await guestIds(app, now), [registeredSeqId])).length) await guestChanged(app, found, now, true);
    else await cutSends(app, await guestIds(app, now), [inviteSeqId], 'registered');
    if (seat) await app.use(retries).ensure(seating, now.eventRegId ?? '', { ...seat, quiet: true, changedAt });
  });
}

/** A guest whose contact is deleted, such as one who was on file twice, still comes: what waited for the contact goes to them. */
export function followAlone(app: App, { id, eventId = '' }: Lead, { contactId = '' }: Partial<Lead>): void {
  if (!eventId) return;
  app.after('the mails of a guest whose contact was deleted', settledMs, async () => {
    const [lead, event] = [app.store.get('lead', id), app.use(eventRecords).byId(eventId)?.rec];
    if (!lead || !event || registrationState(lead.status) !== 'registered') return;
    const [ids, { registeredSeqId, followupSeqId, noShowSeqId }] = [await guestIds(app, lead), event];
    const own = [registeredSeqId, followupSeqId, noShowSeqId].flatMap((sequenceId) => sequenceId || []);
    const going = new Set((await goingTo(app, ids, own)).map(({ sequenceId }) => sequenceId));
    for (const row of await app.store.find('scheduled_email', { contactId })) {
      const { sequenceId = '', dueAt = '', cancelReason } = row;
      const isLeft = cancelReason === 'contact deleted' && own.includes(sequenceId) && !going.has(sequenceId);
      if (isLeft && Date.parse(dueAt) > app.now()) await queueAgain(app, row, { contactId: await mailedAs(app, lead), dueAt });
    }
  });
}

/** Whether this install writes to the guests of an event, or invites to it. */
function hasMails({ store, use }: App, eventId: string): boolean {
  const event = use(eventRecords).byId(eventId)?.rec;
  return event !== undefined && sequencesOf(event).some((id) => store.get('sequence', id));
}

/** The events service has confirmed the seat itself, so this app doesn't do it again. */
export async function dropStep1(app: App, lead: Lead, { registeredSeqId = '' }: EventRecord): Promise<number> {
  return cutSends(app, await guestIds(app, lead), [registeredSeqId], 'confirmation-sent-by-cloud-function', 1);
}

/** The hosts hear of who isn't coming. */
export async function tellHosts(app: App, lead: Lead, event: EventRecord): Promise<void> {
  const [name, title] = [displayName('lead', lead), firstText(event, 'name', 'title') || 'the event'];
  const waiting = (await registrantsOf(app, event.id)).get('waitlist')?.length ?? 0;
  const next = waiting
    ? `\n\n${counted(waiting, 'guest waits', 'guests wait')} for a seat. Who gets a free one is chosen on the event’s record.`
    : '';
  await _evNotifyLinked(
    app,
    event,
    `${name} is not coming to ${title}`,
    `The registration of ${name} for ${title} was cancelled.${next}`,
    lead.email,
  );
}

/** A guest's seat came or went. Their registration stands, whatever fails here. */
export async function guestChanged(app: App, { rec }: FoundEvent, lead: Lead, confirmed: boolean): Promise<void> {
  const { email = '' } = lead;
  const [state, ids, { inviteSeqId = '', registeredSeqId = '' }] = [registrationState(lead.status), await idsOf(app, email, lead), rec];
  try {
    if (state === 'waitlist') return void (await onWaitlisted(app, email, rec));
    if (state === 'unregistered') {
      await leaveSequences(app, lead, rec);
      return void (await tellHosts(app, lead, rec));
    }
    await cutSends(app, ids, [inviteSeqId], 'registered');
    if (!app.store.get('sequence', registeredSeqId) || isHostedElsewhere(app, rec)) return;
    await app.use(enrolment).enroll([await mailedAs(app, lead)], registeredSeqId, { force: true });
    if (confirmed) await dropStep1(app, lead, rec);
    if (isCalledOff(rec)) await followState(app, rec);
  } catch (error) {
    app.log(`[events] the mail of ${lead.id} was not changed: ${reasonOf(error)}`);
  }
}
