import { z } from 'zod';
import { people } from '#book/contacts/server/door.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Config } from '#core/shared/config.ts';
import { isTableName } from '#core/shared/records.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { plainName } from '../shared/plain-name.ts';
import { _roomOwnedByMe, isConversation, isStopped } from '../shared/room-rules.ts';
import type { SharedNode } from '../shared/room-view.ts';
import { ownedRecord, readRoom, type SharedRoom, sharedRooms, stoppedRooms, zoneShares } from '../shared/share-routes.ts';
import { liveRoom } from './rooms/delivery.ts';
import { copyOf } from './rooms/room-notes.ts';
import { taggedHere } from './rooms/tagged.ts';

const nameFields = ['companyName', 'name', 'title', 'firstName', 'lastName'] as const;

/** The addresses of the people of a record. */
async function addressesOf({ store, use }: App, id: string): Promise<ReadonlySet<string>> {
  const members = await use(people).of({ companyId: id });
  const linked = store.findLeanIds('contact', [id, ...store.getLinked(id)]);
  return new Set([...members.map(({ record }) => record), ...linked].flatMap(({ email }) => email?.trim().toLowerCase() || []));
}

/** How the page sees it: a view from before owners were noted is the user's own, though it decides nothing. */
function isMine(room: SharedRoom, config: Config): boolean {
  return !room.guestRoom && (_roomOwnedByMe(room, config) || (!room.ownerInstallId && !room.ownerEmail));
}

/** The record itself where it was shared from, else the copy made of the view, else a record of the same name. */
async function ownRecordOf(app: App, room: SharedRoom): Promise<{ id: string; name: string; type: string } | null> {
  const { store } = app;
  const type = room.rootType || 'company';
  if (!isTableName(type)) return null;
  const names = new Set([room.title, room.rootLabel].map((name) => plainName(name ?? '')).filter(Boolean));
  let own: { id: string } | null = store.get(type, room.rootOriginId ?? '') ?? (await copyOf(app, { ...room, rootType: type }));
  await eachInSteps(own ? [] : await store.findLiteSoon(type, nameFields), (row) => {
    if (names.has(plainName(displayName(type, row)))) own = row;
    return !own;
  });
  return own && { id: own.id, name: displayName(type, own), type };
}

/** Without their items, which stay on disk. */
function listed({ store, loadConfig }: App): SharedRoom[] {
  const config = loadConfig();
  const ids = store.findLite('shared_room', []).map(({ id }) => id);
  return store.findLeanIds('shared_room', ids).map((room) => {
    const fields = Object.keys(room).flatMap((key) => (key === 'nodes' ? [] : [[key, room[key as keyof SharedRoom]]]));
    return { ...Object.fromEntries(fields), mine: isMine(room, config) };
  });
}

export const answerShares: Answered[] = [
  answer(sharedRooms, {}, (_, app) => ({ ok: true, rooms: listed(app).filter((room) => !isStopped(room)) })),
  answer(stoppedRooms, {}, (_, app) => ({ ok: true, rooms: listed(app).filter((room) => isStopped(room) && !isConversation(room)) })),
  answer(readRoom, { roomId: z.string() }, ({ roomId }, app) => {
    const whole = liveRoom(app, roomId);
    const { nodes = [], ...room } = whole;
    const withOwnTags = (node: SharedNode): SharedNode =>
      node.payload?.['mentions']
        ? { ...node, payload: { ...node.payload, mentions: taggedHere(app, whole, node.payload['mentions']) } }
        : node;
    return { ok: true, room: { ...room, mine: isMine(room, app.loadConfig()) }, nodes: nodes.map(withOwnTags) };
  }),
  answer(ownedRecord, { roomId: z.string() }, async ({ roomId }, app) => {
    const room = app.store.get('shared_room', roomId);
    return { ok: true, owned: room && (await ownRecordOf(app, room)) };
  }),
  answer(zoneShares, { forEntity: z.string().optional() }, async ({ forEntity }, app) => {
    const all = app.store.getAll('zone_share');
    if (!forEntity || !all.length) return { ok: true, shares: all };
    const addresses = await addressesOf(app, forEntity);
    return { ok: true, shares: all.filter(({ toEmail }) => addresses.has(toEmail.toLowerCase())) };
  }),
];
