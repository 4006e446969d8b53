/** Brings the guests of the user's event pages into the book. */
import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import type { PageStats, PulledPage, Registration } from '../shared/function.ts';
import type { EventRoom } from '../shared/room.ts';
import { pullRegistrations, type PulledRegistrations } from '../shared/routes.ts';
import { eventRecords, type FoundEvent, type Registrations } from './door.ts';
import { pullEvening } from './evening/pull.ts';
import { heldSeats, takeRegistration } from './registration.ts';
import { askEvents } from './service.ts';

/** The views of each day on this computer's calendar. */
function viewsByDay({ viewsByHour = {}, viewsByDay: byDay }: PageStats): Record<string, number> {
  const days: Record<string, number> = {};
  for (const [hour, count] of Object.entries(viewsByHour)) {
    const day = hour.length > 10 ? localDay(new Date(`${hour}:00Z`)) : hour;
    days[day] = (days[day] ?? 0) + count;
  }
  return Object.keys(days).length ? days : byDay;
}

/** A page's entry with what the service counted, measured against the last reset. */
function withStats(room: EventRoom, stats: PageStats, now: number): EventRoom {
  const byDay = viewsByDay(stats);
  const dayBefore = (days: number): string => localDay(new Date(inDays(-days, now)));
  const day = (days: number): number => byDay[dayBefore(days)] ?? 0;
  const { raw = 0, byRef = {}, at = '' } = room.viewsReset ?? {};
  const views = Math.max(0, stats.views - raw);
  const since = (count: number): number => (at ? Math.min(count, views) : count);
  const counts = {
    views,
    views7: since([0, 1, 2, 3, 4, 5, 6].reduce((sum, days) => sum + day(days), 0)),
    viewsToday: since(day(0)),
    viewsYday: at && localDay(new Date(at)) >= dayBefore(0) ? 0 : since(day(1)),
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
  const known = app.store.findLeanIds('lead_tombstone', ids);
  const deletedAt = Object.fromEntries(known.flatMap((tombstone) => (tombstone.deletedAt ? [[tombstone.id, tombstone.deletedAt]] : [])));
  const answer = await askEvents(app, 'regsAck', { ids, deletedAt });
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

async function takeAll(
  app: App,
  registrations: readonly Registration[],
  rooms: readonly EventRoom[],
): Promise<{ came: number; left: number }> {
  const records = app.use(eventRecords);
  const events = new Map<string, FoundEvent | null>();
  const counts = { came: 0, left: 0 };
  for (const registration of registrations) {
    const { eventToken } = registration;
    const eventId = rooms.find(({ token }) => token === eventToken)?.eventId ?? '';
    if (!events.has(eventToken)) events.set(eventToken, (await records.byToken(eventToken)) ?? records.byId(eventId));
    const event = events.get(eventToken);
    const came = event ? await takeRegistration(app, registration, event) : '';
    if (came === 'new') counts.came += 1;
    if (came === 'left') counts.left += 1;
  }
  return counts;
}

async function keepStats(app: App, pages: readonly PageStats[], rooms: readonly EventRoom[]): Promise<void> {
  const stats = new Map(pages.map((page) => [page.eventToken, page]));
  const updated = (room: EventRoom): EventRoom => {
    const found = stats.get(room.token ?? '');
    return found ? withStats(room, found, app.now()) : room;
  };
  if (rooms.some((room) => updated(room) !== room))
    await app.saveConfig(({ eventRooms = [] }) => ({ eventRooms: eventRooms.map(updated) }));
}

async function pullAll(app: App): Promise<PulledRegistrations | Refused> {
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
    const { came, left } = await takeAll(app, answer.registrations, rooms);
    // The cursors move on only once what came with them is on file.
    await keepStats(app, answer.pages, rooms);
    all.imported += came;
    all.unregistered += left;
    all.total = answer.total;
    more = answer.pages.some((page) => page.more);
  }
  await pullEvening(app);
  return all;
}

/** Guests who registered, and whoever wrote by a web form, since the backup that was put back: the services still have them. */
export function forgetCursors(app: App): Promise<unknown> {
  const anew = ({ regsCursor: _guests, eveningCursor: _evening, ...room }: EventRoom): EventRoom => room;
  return app.saveConfig(({ eventRooms }) => ({ webLeadsCursor: undefined, ...(eventRooms && { eventRooms: eventRooms.map(anew) }) }));
}

export function makeRegistrations(app: App): Registrations {
  let running: Promise<PulledRegistrations | Refused> | undefined;
  return {
    // Whoever asks while one runs is answered by it.
    pull: () => (running ??= pullAll(app).finally(() => (running = undefined))),
  };
}

/** The timed pull, by the same route as the button's. */
export async function _eventRegsSweep(app: App): Promise<void> {
  const { installId, appToken, eventRooms = [] } = app.loadConfig();
  if (!installId || !appToken || !eventRooms.length) return;
  const pulled = await app.api(pullRegistrations, {});
  if (pulled.ok && pulled.imported) app.log(`[events] auto-pull imported ${counted(pulled.imported, 'registration')}`);
}
