// The event pages of a lost computer go on at the one that replaces it: their guests arrive there, and it can change them.
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { HandOver, Taken } from '#team/policy/server/door.ts';
import { ROOM_COUNTER_KEYS, type EventRoom } from '../shared/room.ts';
import { eventRecords, eventSequences } from './door.ts';
import { confirmed } from './service.ts';

/** What its service counts changes all the time, and is pulled anew. */
const counted: ReadonlySet<string> = new Set([...ROOM_COUNTER_KEYS.filter((key) => key !== 'viewsReset'), 'regsCursor']);
const kept = (room: EventRoom): string => JSON.stringify(Object.fromEntries(Object.entries(room).filter(([key]) => !counted.has(key))));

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
  // Whoever registers from now on gets its mails; the lost computer may have written to the others already.
  await app
    .use(eventSequences)
    .ensure(event)
    .catch((error: unknown) => app.log(`[events] the mails of an event that was taken over could not be made: ${reasonOf(error)}`));
  return 'took';
}

export const handOver: HandOver = {
  kind: 'event page',
  keep: ({ loadConfig }) => (loadConfig().eventRooms ?? []).filter(({ token }) => token).map(kept),
  take,
};
