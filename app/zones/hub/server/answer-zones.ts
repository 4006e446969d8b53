import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import type { Store } from '#core/server/store.ts';
import { _roomEngagement, isAnswered, isNew } from '../shared/engagement.ts';
import { roomInbox, type ZoneEvent } from '../shared/room-inbox.ts';
import { zoneList, type Zone, type ZoneRow } from '../shared/zone.ts';

/** The booking page is stored among them and is none. */
function zonesOf(store: Store): Zone[] {
  return store.getAll('prospect_room').filter(({ entityType }) => entityType !== 'booking');
}

function rowOf(zone: Zone): ZoneRow {
  const { id, title, entityName, entityType, entityId, contactIds, variant, url, roomToken, unpublishedAt } = zone;
  const told = Object.entries({ title, entityName, entityType, entityId, contactIds, variant, url }).filter(
    ([, value]) => value !== undefined,
  );
  return { ...Object.fromEntries(told), id, published: Boolean(roomToken) && !unpublishedAt, ..._roomEngagement(zone) };
}

function eventsOf(zone: Zone): ZoneEvent[] {
  const { id: roomId, entityType = 'company', entityId = '' } = zone;
  const own = { roomId, roomName: zone.title || zone.entityName || '', entityType, entityId };
  return (zone.activity ?? []).map((event) => ({ ...event, ...own, isNew: isNew(event, zone), answered: isAnswered(event, zone) }));
}

export const answerZones: Answered[] = [
  answer(zoneList, { sync: z.string().optional() }, (_, { store }) => ({ ok: true, rooms: zonesOf(store).map(rowOf) })),
  answer(roomInbox, { roomId: z.string().optional(), only: z.literal('new').optional() }, (_, { store }) => {
    const zones = zonesOf(store);
    const counts = zones.map((zone) => _roomEngagement(zone));
    const sum = (key: 'unanswered' | 'newCount'): number => counts.reduce((total, one) => total + one[key], 0);
    const items = zones.flatMap(eventsOf).toSorted((a, b) => b.at.localeCompare(a.at));
    return { ok: true, unanswered: sum('unanswered'), newCount: sum('newCount'), items };
  }),
];
