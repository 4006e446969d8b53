// Two people connect by address, and then share a direct room.
import { createHash } from 'node:crypto';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { newId } from '#core/shared/records.ts';
import type { ChatConnections } from '#ai/chat/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { teammates } from '#team/sync/server/door.ts';
import {
  acceptConnection,
  declineConnection,
  requestConnection,
  syncConnections,
  type Connection,
  type Requested,
} from '../shared/connections.ts';
import { _roomOwnedByMe, isAccountShare, isStopped, takesPart } from '../shared/room-rules.ts';
import type { SharedRoom } from '../shared/share-routes.ts';
import { _transportActive } from '../shared/transport-settings.ts';
import { plainAddress, typedAddress, type TransportRecord } from '../shared/transport.ts';
import { transport, type TransportKind } from './door.ts';
import { _clearShareAlert, createSharedUpdate } from './received/feed.ts';
import { myAddress, needTransport, sendTo } from './rooms/delivery.ts';

export function _connClean(given: Partial<Connection>): Connection {
  const { id = newId('conn_', 6), withName = '', roomId = '', direction, status } = given;
  return {
    ...given,
    id,
    withEmail: plainAddress(given.withEmail),
    withName,
    roomId,
    direction: direction === 'in' ? 'in' : 'out',
    status: status === 'accepted' || status === 'declined' ? status : 'pending',
  };
}

function _connFindByEmail({ store }: App, address: string): Connection | undefined {
  return store.getAll('connection').find(({ withEmail }) => withEmail === plainAddress(address));
}

export function _connUpsert(app: App, given: Partial<Connection>): Promise<Connection> {
  const row = _connClean(given);
  const known = _connFindByEmail(app, row.withEmail);
  const kept = known && {
    id: known.id,
    createdAt: known.createdAt,
    withName: row.withName || known.withName,
    roomId: row.roomId || known.roomId,
  };
  return app.store.put('connection', { ...row, ...kept });
}

export function _dmRoomId(one: string, other: string): string {
  const peers = [one, other].map(plainAddress).sort();
  return `dm_${createHash('sha256').update(peers.join('\n')).digest('hex').slice(0, 24)}`;
}

const takesBoth = (room: SharedRoom | null, ...peers: string[]): boolean => room !== null && peers.every((one) => takesPart(room, one));

export function _ensureDmRoom(app: App, address: string, name = ''): Promise<SharedRoom> {
  const { installId: ownerInstallId, userName = '' } = app.loadConfig();
  const [me, other] = [myAddress(app), plainAddress(address)];
  // They may have talked before one of them had this address.
  const known = _connFindByEmail(app, other)?.roomId ?? '';
  const id = takesBoth(app.store.get('shared_room', known), me, other) ? known : _dmRoomId(me, other);
  let stored = app.store.get('shared_room', id);
  if (stored && isStopped(stored)) {
    app.log(`[connect] direct room with ${other} was removed before; made again`);
    stored = null;
  }
  const room: SharedRoom = stored ?? { id, rootType: 'dm', kind: 'dm', isDm: true, ownerInstallId, ownerEmail: me };
  const { collaborators = [] } = room;
  const missing = [
    { email: other, name },
    { email: me, name: userName },
  ].filter(({ email }) => !collaborators.some((one) => plainAddress(one.email) === email));
  const title = name.trim() || room.title || other;
  return app.store.put('shared_room', { ...room, collaborators: [...collaborators, ...missing], dmPeers: [me, other].sort(), title });
}

async function connected(app: App, withEmail: string, name = ''): Promise<string> {
  const known = _connFindByEmail(app, withEmail);
  const withName = name || known?.withName || '';
  const { id: roomId } = await _ensureDmRoom(app, withEmail, withName);
  const { id } = await _connUpsert(app, { withEmail, withName, direction: known?.direction, status: 'accepted', roomId });
  if (known?.status === 'pending') await _clearShareAlert(app, id);
  return roomId;
}

async function accept(app: App, address: string): Promise<string> {
  const roomId = await connected(app, address);
  await sendTo(app, [address], { kind: 'connect_accept' });
  return roomId;
}

/** A room that was removed takes no messages until the two connect again. */
async function part(app: App, known: Connection): Promise<void> {
  await _connUpsert(app, { ...known, status: 'declined', unsent: undefined });
  await _clearShareAlert(app, known.id);
  await app.store.patch('shared_room', known.roomId || _dmRoomId(myAddress(app), known.withEmail), { deleted: true });
}

async function teammate(app: App, address: string): Promise<{ name: string } | undefined> {
  const members = Object.values(await app.use(teammates).members());
  return members.find(({ email, status }) => plainAddress(email) === address && status !== 'inactive');
}

export async function connect(app: App, toEmail: string, name = ''): Promise<Requested> {
  const address = typedAddress(toEmail);
  if (!isFullAddress(address)) throw new Refusal('Enter a whole email address.');
  if (address === myAddress(app)) throw new Refusal('That is your own address.');
  const colleague = await teammate(app, address);
  const known = _connFindByEmail(app, address);
  if (colleague) {
    const roomId = await connected(app, address, name || colleague.name);
    // Their install knows the user as a teammate too, and makes its room without asking anybody.
    if (known?.status !== 'accepted') await sendTo(app, [address], { kind: 'connect_request' });
    return { ok: true, team: true, roomId };
  }
  if (known?.status === 'pending' && known.direction === 'in') return { ok: true, accepted: true, roomId: await accept(app, address) };
  if (known?.status === 'accepted') return { ok: true, already: true, roomId: await connected(app, address) };
  const sent = _transportActive(app.loadConfig());
  await _connUpsert(app, { withEmail: address, withName: name, direction: 'out', status: 'pending', ...(!sent && { unsent: true }) });
  await sendTo(app, [address], { kind: 'connect_request' });
  return { ok: true, sent };
}

/** Whoever shared a record that the user took becomes a connection, and is asked to be one in turn. */
export async function connectWithSender(app: App, address: string, name: string): Promise<void> {
  const known = _connFindByEmail(app, address);
  if (address === myAddress(app) || known?.status === 'accepted') return;
  await connected(app, address, name);
  await sendTo(app, [address], { kind: known?.status === 'pending' && known.direction === 'in' ? 'connect_accept' : 'connect_request' });
}

/** Sends the requests that were made while sharing was off. */
export async function sendSavedRequests(app: App): Promise<void> {
  if (!_transportActive(app.loadConfig())) return;
  for (const { id, withEmail } of await app.store.find('connection', { unsent: true })) {
    await app.store.patch('connection', id, { unsent: undefined });
    await sendTo(app, [withEmail], { kind: 'connect_request' });
  }
}

export function makeChatConnections(app: App): ChatConnections {
  const connections = (): Connection[] => app.store.getAll('connection');
  return {
    connections,
    organization: () => ({ members: app.use(teammates).knownMembers() }),
    removed: () => connections().flatMap(({ status, withEmail }) => (status === 'declined' ? [withEmail] : [])),
    async connect({ email, name }) {
      needTransport(app);
      const { roomId } = await connect(app, email, name);
      return { ok: true, invited: !roomId, roomId: roomId ?? (await _ensureDmRoom(app, email, name)).id };
    },
  };
}

function step(take: (app: App, from: string, name: string, known: Connection | undefined) => Promise<unknown>): TransportKind {
  return {
    take(record: TransportRecord, app) {
      const from = plainAddress(record.fromEmail);
      return from && take(app, from, firstText(record, 'fromName'), _connFindByEmail(app, from));
    },
  };
}

/** Whether the user gave them an account, in which the two can talk already, or a live page. */
async function sharesWith({ store, loadConfig }: App, address: string): Promise<boolean> {
  const isTheirs = (room: SharedRoom): boolean =>
    isAccountShare(room) && !isStopped(room) && !room.draft && _roomOwnedByMe(room, loadConfig()) && takesPart(room, address);
  return (await store.find('zone_share', { toEmail: address })).length > 0 || store.getAll('shared_room').some(isTheirs);
}

/** The user asked them, at this computer, or shares something with them, or they are a colleague; and their chat was not removed. */
async function isWelcome(app: App, from: string, known?: Connection): Promise<boolean> {
  if (known?.status === 'accepted' || (known?.status === 'pending' && known.direction === 'out')) return true;
  return known?.status !== 'declined' && ((await sharesWith(app, from)) || (await teammate(app, from)) !== undefined);
}

/** Nobody looks at the page of chats for a request that they don't know of. */
async function keepRequest(app: App, from: string, withName: string, known?: Connection): Promise<void> {
  const { id } = await _connUpsert(app, { withEmail: from, withName, direction: 'in', status: 'pending' });
  const told = { ownerEmail: from, ownerName: withName, actionType: 'connect_requested', details: { shareId: id } };
  if (known?.status !== 'pending') await createSharedUpdate(app, { ...told, entityType: 'connection', entityId: id, entityLabel: from });
}

export const connectionKinds: Record<string, TransportKind> = {
  connect_request: step(async (app, from, withName, known) => {
    if (!(await isWelcome(app, from, known))) return keepRequest(app, from, withName, known);
    await connected(app, from, withName);
    return sendTo(app, [from], { kind: 'connect_accept' });
  }),
  // An acceptance of what nobody asked would connect a stranger.
  connect_accept: step(async (app, from, name, known) => (await isWelcome(app, from, known)) && connected(app, from, name)),
  connect_decline: step(async (app, _from, _name, known) => known && part(app, known)),
};

const fromEmail = z.string().transform(plainAddress);

export const answerConnections: Answered[] = [
  answer(syncConnections, {}, async (_, app) => {
    await sendSavedRequests(app);
    // The lists are answered also while the hub can't be reached; the timer logs that.
    await app
      .use(transport)
      .takeIn()
      .catch(() => {});
    const all = app.store.getAll('connection');
    const pending = (way: string): Connection[] => all.filter(({ status, direction }) => status === 'pending' && direction === way);
    const { userName: name = '', installId = '' } = app.loadConfig();
    const accepted = all.filter(({ status }) => status === 'accepted');
    return { ok: true, accepted, pendingIn: pending('in'), pendingOut: pending('out'), me: { email: myAddress(app), name, installId } };
  }),
  answer(requestConnection, { toEmail: z.string() }, ({ toEmail }, app) => connect(app, toEmail)),
  answer(acceptConnection, { fromEmail }, async (sent, app) => {
    const known = _connFindByEmail(app, sent.fromEmail);
    if (known?.status !== 'accepted' && (known?.status !== 'pending' || known.direction !== 'in'))
      throw new Refusal('No request from that address is waiting.');
    return { ok: true, roomId: await accept(app, sent.fromEmail) };
  }),
  answer(declineConnection, { fromEmail }, async (sent, app) => {
    const known = _connFindByEmail(app, sent.fromEmail);
    if (!known || known.status === 'declined') return { ok: true };
    await part(app, known);
    if (!known.unsent) await sendTo(app, [sent.fromEmail], { kind: 'connect_decline' });
    return { ok: true };
  }),
];
