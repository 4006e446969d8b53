// The event pages of a lost computer go on at the one that replaces it: their guests arrive there, and it can change them.
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { HandOver, Taken } from '#team/policy/server/door.ts';
import { ROOM_COUNTER_KEYS, type EventRoom } from '../shared/room.ts';
import { eventRecords, eventSequences, registrations, type FoundEvent } from './door.ts';
import { confirmed } from './service.ts';

/** What its service counts changes all the time, and is pulled anew. */
const counted: ReadonlySet<string> = new Set([...ROOM_COUNTER_KEYS.filter((key) => key !== 'viewsReset'), 'regsCursor']);
const kept = (room: EventRoom): string => JSON.stringify(Object.fromEntries(Object.entries(room).filter(([key]) => !counted.has(key))));

/** Whoever registers from now on gets the event's mails. The others are filed before there are any: the lost computer wrote to them. */
async function makeMails(app: App, event: FoundEvent): Promise<void> {
  const pulled = await app.use(registrations).pull();
  const made = pulled.ok ? app.use(eventSequences).ensure(event) : Promise.reject(new Error(pulled.error));
  await made.catch((error: unknown) => app.log(`[events] an event that was taken over has no mails yet: ${reasonOf(error)}`));
}

async function take(app: App, given: string): Promise<Taken> {
  const room = JSON.parse(given) as EventRoom;
  const { token: eventToken = '', eventId = '' } = room;
  const isHere = ({ eventRooms = [] }: { eventRooms?: EventRoom[] }): boolean => eventRooms.some(({ token }) => token === eventToken);
  if (isHere(app.loadConfig())) return 'have';
  const event = app.use(eventRecords).byId(eventId);
  if (!event) return 'wait';
  await confirmed(app, 'takeOver', { eventToken });
  await app.saveConfig((now) => (isHere(now) ? {} : { eventRooms: [...(now.eventRooms ?? []), room] }));
  await app.store.patch(event.type, eventId, { eventToken, pageInstallId: app.loadConfig().installId } as object);
  await makeMails(app, event);
  return 'took';
}

export const handOver: HandOver = {
  kind: 'event page',
  keep: ({ loadConfig }) => (loadConfig().eventRooms ?? []).filter(({ token }) => token).map(kept),
  take,
};
