// Somebody has another address: their shared accounts, Sales Rooms and chats go on under it.
import type { App } from '#core/server/app.ts';
import { isConversation, isStopped, _roomOwnedByMe } from '../../shared/room-rules.ts';
import type { SharedRoom } from '../../shared/share-routes.ts';
import { plainAddress } from '../../shared/transport.ts';
import type { AddressMove } from '../door.ts';
import { sendTo, sendWhole, tellOwner } from './delivery.ts';

/** Every mention of the old address in what a room holds of people; what is shared in it stays as it was written. */
function renamed(room: SharedRoom, { from, to }: AddressMove): Partial<SharedRoom> {
  const now = (address: string | undefined): string | undefined => (plainAddress(address) === from ? to : address);
  const people = <Row extends { email?: string }>(rows: Row[] | undefined): Row[] | undefined =>
    rows?.map((row) => (plainAddress(row.email) === from ? { ...row, email: to } : row));
  const { scoreboard } = room;
  const { [from]: card, ...cards } = scoreboard ?? {};
  return {
    ownerEmail: now(room.ownerEmail),
    managerEmail: now(room.managerEmail),
    collaborators: people(room.collaborators),
    senderTeam: people(room.senderTeam),
    receiverTeam: people(room.receiverTeam),
    dmPeers: room.dmPeers?.map((one) => now(one) ?? '').toSorted(),
    nodes: room.nodes?.map((node) => (plainAddress(node.sharedBy) === from ? { ...node, sharedBy: to } : node)),
    ...(card && { scoreboard: { ...cards, [to]: { ...card, email: to } } }),
  } as Partial<SharedRoom>;
}

export async function followAddress(moved: AddressMove, app: App): Promise<void> {
  const { store, log } = app;
  for (const known of await store.find('connection', { withEmail: moved.from }))
    await ((
      await store.find('connection', { withEmail: moved.to })
    ).length
      ? store.remove('connection', known.id)
      : store.patch('connection', known.id, { withEmail: moved.to }));
  // A zone or a record that they shared can still be taken back by them.
  for (const { id } of await store.find('prospect_room', { sharedBy: moved.from }))
    await store.patch('prospect_room', id, { sharedBy: moved.to });
  for (const { id } of await store.find('shared_with_me', { fromEmail: moved.from }))
    await store.patch('shared_with_me', id, { fromEmail: moved.to });
  const rooms = (await store.find('shared_room')).filter((room) => JSON.stringify({ ...room, nodes: undefined }).includes(moved.from));
  for (const room of rooms) await store.patch('shared_room', room.id, renamed(room, moved));
  if (!moved.isOwn) return;
  // Whoever hears from the new address learns of it.
  const tell = async (room: SharedRoom): Promise<unknown> => {
    if (isConversation(room)) return sendTo(app, room.dmPeers?.filter((one) => one !== moved.to) ?? [], { kind: 'connect_request' });
    return _roomOwnedByMe(room, app.loadConfig()) ? sendWhole(app, room.id) : tellOwner(app, room, { news: 'restored' });
  };
  for (const { id } of rooms) {
    const room = store.get('shared_room', id);
    if (room && !isStopped(room) && !room.draft)
      await tell(room).catch((error: unknown) => log(`[share] ${id} was not told of the new address: ${String(error)}`));
  }
}
