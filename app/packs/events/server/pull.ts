/** Brings the guests of the user's event pages into the book. */
import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { counted } from '#core/shared/counted.ts';
import { newId, type BaseRecord } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { heirs } from '#book/records/server/door.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { dayMs } from '#outreach/sequences/shared/schedule.ts';
import { type EventRecord, registrationState } from '../shared/event.ts';
import type { PageStats, PulledPage, Registration } from '../shared/function.ts';
import type { EventRoom } from '../shared/room.ts';
import { pullRegistrations, type PulledRegistrations } from '../shared/routes.ts';
import { eventRecords, type FoundEvent, type Registrations } from './door.ts';
import { pullEvening } from './evening/pull.ts';
import { dropStep1, guestChanged, personOnFile } from './guests.ts';
import { markOne } from './marking.ts';
import { askEvents } from './service.ts';

/** A lead that came from outside and was deleted here: it never comes back. */
export interface LeadTombstone extends BaseRecord {
  /** The service has let go of it too. */
  acked?: boolean;
  email?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    lead_tombstone: LeadTombstone;
  }
}

export const regIdOf = ({ eventToken, id }: Pick<Registration, 'eventToken' | 'id'>): string => `${eventToken}:${id}`;

/** Whether one of the user's pages knows the guest. With a deleted page the registration went, and the guest stayed. */
export function isOnPage({ loadConfig }: App, { eventRegId = '' }: Lead): boolean {
  return (loadConfig().eventRooms ?? []).some(({ token }) => token && eventRegId.startsWith(`${token}:`));
}

/** The guest's lead: the one that was pulled before, or one that the user entered for this event by hand. */
async function leadOf(app: App, regId: string, eventId: string, email: string): Promise<Lead | undefined> {
  const { store } = app;
  const [known] = await store.find('lead', { eventRegId: regId });
  if (known) return known;
  const guests = await store.find('lead', { eventId });
  return guests.find((lead) => comparable(lead.email) === comparable(email) && !isOnPage(app, lead));
}

/** The guests who have a seat without having registered on the page; whoever walked in is one of them. */
export async function heldSeats(app: App, eventId: string): Promise<number> {
  const guests = eventId ? await app.store.find('lead', { eventId }) : [];
  // Who had cancelled there, or waited, and came all the same holds a seat that the page doesn't know of.
  const isAtDoor = app.use(eventRecords).byId(eventId)?.rec.walkIn === true;
  const isOwn = (lead: Lead): boolean =>
    !isOnPage(app, lead) || /:walk-/.test(lead.eventRegId ?? '') || (lead.walkIn === true && !isAtDoor);
  return guests.filter((lead) => isOwn(lead) && registrationState(lead.status) === 'registered').length;
}

/** What a guest answered that the book has a field for. */
function ownFields({ pageForm }: EventRecord, answers: Registration['answers']): Partial<Pick<Lead, 'phone' | 'jobTitle'>> {
  const tels = (pageForm?.fields ?? []).flatMap(({ key, type }) => (type === 'tel' ? key : []));
  const said = (form: RegExp): string => Object.entries(answers).find(([key, value]) => value && form.test(key))?.[1] ?? '';
  const [phone, jobTitle] = [
    tels.map((key) => answers[key]).find(Boolean) || said(/^(?:phone|telephone|mobile|cell)/),
    said(/^(?:job_)?title$/),
  ];
  return { ...(phone && { phone }), ...(jobTitle && { jobTitle }) };
}

type Came = 'new' | 'left' | '';

export async function takeRegistration(app: App, registration: Registration, event: FoundEvent): Promise<Came> {
  const { store } = app;
  const { status, name, email, company, answers, ref, at } = registration;
  const regId = regIdOf(registration);
  const known = await leadOf(app, regId, event.rec.id, email);
  if (!known && store.get('lead_tombstone', regId)) return '';
  const before = known && registrationState(known.status);
  const isNewThere = !known || !isOnPage(app, known);
  if (isNewThere && before === 'registered' && status === 'waitlist') {
    // Their seat is one that the host gave them: it stays theirs, though the page had none left.
    const moved = await askEvents(app, 'promote', { eventToken: registration.eventToken, id: registration.id, over: true });
    return moved.ok ? takeRegistration(app, moved.registration, event) : '';
  }
  const { contactId, companyId } = personOnFile(app, email, known?.contactId);
  // Where nobody registers ahead, the form is the list at the door.
  const isAtDoor = event.rec.walkIn === true && status === 'registered' && before !== status;
  const { phone, jobTitle } = ownFields(event.rec, answers);
  const fields: Partial<Lead> = {
    eventRegId: regId,
    answers,
    registered: status === 'registered',
    ...(isAtDoor && { walkIn: true }),
    // A status that says more, such as a qualified lead's, stays while the seat does.
    ...(before !== status && { status }),
    // Whose link brought them may have been merged since it went out.
    ...(ref && { ref: app.use(heirs)(ref) }),
    ...(!known?.name && { name }),
    ...(!known?.company && { company }),
    ...(phone && !known?.phone && { phone }),
    ...(jobTitle && !known?.jobTitle && { jobTitle }),
    ...(contactId && !known?.contactId && { contactId }),
    ...(companyId && !known?.companyId && { companyId }),
  };
  const lead = known
    ? await store.patch('lead', known.id, fields, { onlyChanges: true })
    : await store.put(
        'lead',
        {
          id: newId('Lead-'),
          email,
          source: 'event',
          eventId: event.rec.id,
          registeredAt: new Date(at).toISOString(),
          ...fields,
        },
        { actor: 'system' },
      );
  if (lead && (before !== status || (isNewThere && status === 'registered'))) await guestChanged(app, event, lead, registration.confirmed);
  // The page's own confirmation may leave just after the registration was brought.
  else if (lead && registration.confirmed) await dropStep1(app, lead, event.rec);
  if (lead && isAtDoor) await markOne(app, event.rec, lead, 'attended');
  if (status === 'unregistered') return before === status ? '' : 'left';
  return known ? '' : 'new';
}

/** A page's entry with what the service counted, measured against the last reset. */
function withStats(room: EventRoom, stats: PageStats, now: number): EventRoom {
  const day = (days: number): number => stats.viewsByDay[new Date(now - days * dayMs).toISOString().slice(0, 10)] ?? 0;
  const { raw = 0, byRef = {}, at = '' } = room.viewsReset ?? {};
  const views = Math.max(0, stats.views - raw);
  const since = (count: number): number => (at ? Math.min(count, views) : count);
  const counts = {
    views,
    views7: since(Object.values(stats.viewsByDay).reduce((sum, count) => sum + count, 0) - day(7)),
    viewsToday: since(day(0)),
    viewsYday: at && at.slice(0, 10) >= new Date(now).toISOString().slice(0, 10) ? 0 : since(day(1)),
    viewsRaw: stats.views,
    viewsTodayRaw: day(0),
    viewsByRef: Object.fromEntries(
      Object.entries(stats.viewsByRef).flatMap(([person, count]) =>
        count > (byRef[person] ?? 0) ? [[person, count - (byRef[person] ?? 0)]] : [],
      ),
    ),
    viewsByRefRaw: stats.viewsByRef,
    regCount: stats.regCount,
    regsCursor: stats.cursor,
  };
  const isNews = Object.entries(counts).some(([key, value]) => !isDeepStrictEqual(room[key as keyof EventRoom], value));
  return isNews ? { ...room, ...counts, statsAt: new Date(now).toISOString() } : room;
}

/** Tells the service of registrations that were deleted here; it never throws, and the tombstones hold without it. */
export async function _evRegsAck(app: App, given: readonly unknown[]): Promise<void> {
  const ids = given.map((id) => String(id ?? '')).filter(Boolean);
  const { installId, appToken } = app.loadConfig();
  if (!ids.length || !installId || !appToken) return;
  const answer = await askEvents(app, 'regsAck', { ids });
  if (!answer.ok) return app.log(`[event-regs] not acknowledged upstream: ${answer.error} — local tombstones still block re-import`);
  for (const id of ids) await app.store.patch('lead_tombstone', id, { acked: true });
  if (answer.removed) app.log(`[event-regs] acked ${answer.removed} deleted registration(s) upstream`);
}

async function ackDeleted(app: App, tokens: readonly string[]): Promise<void> {
  const { store } = app;
  const waiting = (await store.find('lead_tombstone')).filter(({ id, acked }) => !acked && tokens.includes(id.split(':')[0] ?? ''));
  const ids: string[] = [];
  for (const { id, email } of waiting) {
    // Where a merge took the lead away, the guest is still on file, and keeps the seat.
    const isOnFile = (await store.find('lead', { eventRegId: id })).length || (email && (await store.find('lead', { email })).length);
    if (!isOnFile) ids.push(id);
  }
  await _evRegsAck(app, ids);
}

export function makeRegistrations(app: App): Registrations {
  let running: Promise<PulledRegistrations | Refused> | undefined;

  async function pullAll(): Promise<PulledRegistrations | Refused> {
    const all = { ok: true as const, imported: 0, unregistered: 0, total: 0 };
    const tokens = (app.loadConfig().eventRooms ?? []).flatMap(({ token }) => token ?? []);
    if (!tokens.length) return all;
    await ackDeleted(app, tokens);
    for (let more = true; more;) {
      const rooms = app.loadConfig().eventRooms ?? [];
      const pages: { [eventToken: string]: PulledPage } = {};
      for (const { token, eventId = '', regsCursor = 0 } of rooms)
        if (token) pages[token] = { since: regsCursor, held: await heldSeats(app, eventId) };
      const answer = await askEvents(app, 'regsPull', { pages });
      if (!answer.ok) return answer;
      const events = new Map<string, FoundEvent | null>();
      for (const registration of answer.registrations) {
        const { eventToken } = registration;
        const eventId = rooms.find(({ token }) => token === eventToken)?.eventId ?? '';
        if (!events.has(eventToken))
          events.set(eventToken, (await app.use(eventRecords).byToken(eventToken)) ?? app.use(eventRecords).byId(eventId));
        const event = events.get(eventToken);
        const came = event ? await takeRegistration(app, registration, event) : '';
        if (came === 'new') all.imported += 1;
        if (came === 'left') all.unregistered += 1;
      }
      const stats = new Map(answer.pages.map((page) => [page.eventToken, page]));
      const updated = (room: EventRoom): EventRoom => {
        const found = stats.get(room.token ?? '');
        return found ? withStats(room, found, app.now()) : room;
      };
      if (rooms.some((room) => updated(room) !== room))
        await app.saveConfig(({ eventRooms = [] }) => ({ eventRooms: eventRooms.map(updated) }));
      all.total = answer.total;
      more = answer.pages.some((page) => page.more);
    }
    await pullEvening(app);
    return all;
  }

  return {
    // Whoever asks while one runs is answered by it.
    pull: () => (running ??= pullAll().finally(() => (running = undefined))),
  };
}

/** The timed pull, by the same route as the button's. */
export async function _eventRegsSweep(app: App): Promise<void> {
  const { installId, appToken, eventRooms = [] } = app.loadConfig();
  if (!installId || !appToken || !eventRooms.length) return;
  const pulled = await app.api(pullRegistrations, {});
  if (pulled.ok && pulled.imported) app.log(`[events] auto-pull imported ${counted(pulled.imported, 'registration')}`);
}
