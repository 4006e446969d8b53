// How a room and its changes reach the other participants.
import { readFile } from 'node:fs/promises';
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { _SHARE_DOC_BYTES_MAX } from '#book/documents/shared/document.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import {
  _roomChatParticipants,
  _roomOwnedByMe,
  authorityOf,
  isConversation,
  isStopped,
  removedChat,
  takesPart,
} from '../../shared/room-rules.ts';
import type { SharedNode } from '../../shared/room-view.ts';
import type { Delivery, SharedRoom } from '../../shared/share-routes.ts';
import { teammates } from '#team/sync/server/door.ts';
import { _transportActive } from '../../shared/transport-settings.ts';
import { plainAddress, type TransportRecord } from '../../shared/transport.ts';
import { transport } from '../door.ts';

/** A transport record before it is addressed. */
export interface Change {
  kind: string;
  id?: string;
  [field: string]: unknown;
}

export const myAddress = (app: App): string => plainAddress(app.loadConfig().userEmail);
export const nowText = (app: App): string => new Date(app.now()).toISOString();

export function needTransport(app: App): void {
  if (!_transportActive(app.loadConfig()) || !myAddress(app))
    throw new Refusal('Sharing is not set up yet: verify your address under Settings → Integrations → Cross-instance Sync.');
}

export function liveRoom({ store }: App, roomId: string): SharedRoom {
  const room = store.get('shared_room', roomId);
  if (room && isStopped(room) && isConversation(room)) throw new Refusal(removedChat);
  if (!room || isStopped(room)) throw new Refusal('That shared account is not here any more.', { gone: true });
  return room;
}

/** The room, for something that only its owner may do. */
export function ownRoom(app: App, roomId: string, deed: string): SharedRoom {
  const room = liveRoom(app, roomId);
  if (!_roomOwnedByMe(room, app.loadConfig())) throw new Refusal(`Only the owner of this shared account can ${deed}.`);
  return room;
}

export function othersIn(app: App, room: SharedRoom): string[] {
  return room.draft ? [] : _roomChatParticipants(room).flatMap(({ email }) => (email === myAddress(app) ? [] : [email]));
}

/** The room without what is this install's own business. */
export function travelling<Room extends SharedRoom>(room: Room): Room {
  const { accepted: _1, shareSettings: _2, copies: _3, deleted: _4, deletedAt: _5, mine: _6, copyId: _7, messages: _8, ...shared } = room;
  return shared as Room;
}

/** A photo that is too large to be taken in there goes smaller. */
async function bytesOf(path: string, mimeType: string): Promise<Buffer> {
  const bytes = await readFile(path);
  if (bytes.length <= _SHARE_DOC_BYTES_MAX || !mimeType.startsWith('image/')) return bytes;
  const { default: sharp } = await import('sharp');
  const smaller = sharp(bytes).rotate().resize(2400, 2400, { fit: 'inside' }).jpeg({ quality: 80 });
  // One that can't be read, such as a damaged one, must not hold back the others.
  return smaller.toBuffer().catch(() => bytes);
}

async function withBytes(app: App, node: SharedNode): Promise<SharedNode | undefined> {
  const path = await app.use(documentFiling).pathOf(firstText(node.payload ?? {}, 'id'));
  if (!path) return undefined;
  const bytes = await bytesOf(path, firstText(node.payload ?? {}, 'mimeType'));
  return { ...node, payload: { ...node.payload, data: bytes.toString('base64') } };
}

/** A portal's file stands in the item itself. Several in one room are more than the hub takes, so each follows on its own. */
function withoutFile(node: SharedNode): SharedNode {
  const { b64, ...payload } = node.payload ?? {};
  return b64 ? { ...node, payload } : node;
}

interface Whole {
  roomId: string;
  toEmail: string;
  /** For somebody new: each file follows with its bytes. */
  withFiles: boolean;
}

/** Sends the room as it is now, so that a late try also brings what changed meanwhile. */
async function pushWhole({ roomId, toEmail, withFiles }: Whole, app: App): Promise<{ waiting: boolean }> {
  const room = app.store.get('shared_room', roomId);
  if (!room || isStopped(room) || !takesPart(room, toEmail)) return { waiting: false };
  const push = (change: Change): Promise<{ waiting: boolean }> =>
    app.use(transport).shareHubPush({ ...change, id: newId('rc_', 12), roomId, toEmail });
  const message = room.messages ? room.messages[toEmail] : room.message;
  const nodes = room.nodes ?? [];
  const sent = await push({ kind: 'room_sync', room: { ...travelling(room), nodes: nodes.map(withoutFile), message } });
  for (const stored of withFiles ? nodes : []) {
    const node = stored.payload?.['b64'] ? stored : stored.hasFile && (await withBytes(app, stored));
    if (node) await push({ kind: 'room_item', node });
  }
  return sent;
}

export const roomDelivery: Retried<Whole> = { kind: 'shared room', attempt: pushWhole };
export const recordDelivery: Retried<TransportRecord> = {
  kind: 'transport record',
  attempt: (record, app) => app.use(transport).shareHubPush(record),
};

async function deliver<Details extends { toEmail: string }>(
  app: App,
  work: Retried<Details>,
  parcels: [key: string, Details][],
): Promise<Delivery> {
  const delivery: Delivery = { sentTo: 0, waiting: [], failed: [] };
  if (!_transportActive(app.loadConfig())) return delivery;
  for (const [key, details] of parcels) {
    try {
      const { waiting } = (await work.attempt(details, app)) as { waiting: boolean };
      if (waiting) delivery.waiting.push(details.toEmail);
      else delivery.sentTo++;
    } catch (error) {
      app.log(`[share-sync] fanout to ${details.toEmail} failed: ${reasonOf(error)}`);
      if ((await app.use(retries).ensure(work, `${key}|${details.toEmail}`, details)).ok) delivery.sentTo++;
      else delivery.failed.push(details.toEmail);
    }
  }
  return delivery;
}

/** What the hub doesn't take now is kept, and tried until it does. */
export function sendTo(app: App, addresses: readonly string[], change: Change): Promise<Delivery> {
  const id = change.id ?? newId('rc_', 12);
  return deliver(
    app,
    recordDelivery,
    addresses.map((toEmail) => [id, { ...change, id, toEmail }]),
  );
}

/** Colleagues whose seat is deactivated stay on the room, and get nothing more of it until they are back. */
async function readersOf(app: App, room: SharedRoom): Promise<string[]> {
  if (isConversation(room)) return othersIn(app, room);
  const { members, hasLeft } = app.use(teammates);
  await members();
  return othersIn(app, room).filter((address) => !hasLeft(address));
}

/** Who works at several computers has all of it at each. */
export async function _fanoutRoomChange(app: App, room: SharedRoom, given: Change): Promise<Delivery> {
  const change = { id: newId('rc_', 12), roomId: room.id, ...given };
  const delivery = await sendTo(app, await readersOf(app, room), change);
  if (app.use(teammates).ownInstalls().size > 1) await sendTo(app, [myAddress(app)], change);
  return delivery;
}

/** Sends the files of items that the others have by name alone. */
export async function sendFiles(app: App, room: SharedRoom, nodes: readonly SharedNode[]): Promise<void> {
  for (const stored of nodes) {
    const node = stored.hasFile && (await withBytes(app, stored));
    if (node) await _fanoutRoomChange(app, room, { kind: 'room_item', node });
  }
}

/** Newcomers get it first: once the others know of them, their items must find the room there. */
export async function sendWhole(app: App, roomId: string, newcomers: readonly string[] = []): Promise<Delivery> {
  const others = (await readersOf(app, liveRoom(app, roomId))).map((toEmail) => ({
    roomId,
    toEmail,
    withFiles: newcomers.includes(toEmail),
  }));
  const ordered = others.toSorted((a, b) => Number(b.withFiles) - Number(a.withFiles));
  return deliver(
    app,
    roomDelivery,
    ordered.map((whole) => [`${roomId}|${whole.withFiles}`, whole]),
  );
}

/** Tells the owner of a room something of this install. */
export function tellOwner(app: App, room: SharedRoom, told: object): Promise<Delivery> {
  return sendTo(app, [authorityOf(room)].filter(Boolean), { kind: 'room_sync', roomId: room.id, ...told });
}

/** Takes back what of a room has not left yet: it waits for somebody's key, or for the hub. */
async function withdraw(app: App, roomId: string, isMeant: (sent: { toEmail?: string; node?: unknown }) => boolean): Promise<void> {
  const isIn = (sent: { roomId?: unknown; toEmail?: string; node?: unknown }): boolean => sent.roomId === roomId && isMeant(sent);
  for (const { id, record } of await app.store.find('e2e_outbox')) if (isIn(record)) await app.store.remove('e2e_outbox', id);
  for (const { key, details } of await app.use(retries).waiting(recordDelivery))
    if (isIn(details)) await app.use(retries).cancel(recordDelivery, key);
}

/** An item that was taken out goes to nobody any more: whoever never had it would not let it be removed again. */
export function withdrawItem(app: App, roomId: string, nodeId: string): Promise<void> {
  return withdraw(app, roomId, ({ node }) => (node as SharedNode | undefined)?.id === nodeId);
}

/** Tells people that the room is no longer theirs to see. */
export async function tellEnded(app: App, roomId: string, addresses: readonly string[]): Promise<Delivery> {
  if (addresses.length) await withdraw(app, roomId, ({ toEmail }) => addresses.includes(plainAddress(toEmail)));
  return sendTo(app, addresses, { kind: 'room_sync', roomId, news: 'ended' });
}
