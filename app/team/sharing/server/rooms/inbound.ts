// What other installs send about a room. Only the sender's address is vouched for; what it may not say is dropped.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { isIdOrMoment, labelOf } from '#book/records/shared/columns.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { _shareReadValue } from '../../shared/payload.ts';
import {
  _roomMergeInbound,
  _roomOwnedByMe,
  authorityOf,
  hasDeclined,
  isAccountShare,
  isConversation,
  isStopped,
  rootNodeOf,
  takesPart,
} from '../../shared/room-rules.ts';
import type { SharedNode, TeamMember } from '../../shared/room-view.ts';
import type { SharedRoom } from '../../shared/share-routes.ts';
import { plainAddress, type TransportRecord } from '../../shared/transport.ts';
import type { TransportKind } from '../door.ts';
import { _clearShareAlert, announce, retellItem } from '../received/feed.ts';
import { _fanoutRoomChange, myAddress, othersIn, sendFiles, sendWhole, tellEnded, travelling } from './delivery.ts';
import { dropItem, storeItem, writeRoot } from './items.ts';
import { makeRoomNotes } from './room-notes.ts';

const text = z.string().optional();
const flag = z.boolean().optional();
const texts = z.array(z.string()).optional();
const textFields = <const Name extends string>(...names: Name[]): Record<Name, typeof text> =>
  Object.fromEntries(names.map((name) => [name, text])) as Record<Name, typeof text>;

export const member: z.ZodType<TeamMember> = z.object({
  ...textFields('id', 'name', 'email', 'company', 'partnerRef', 'status', 'contactId', 'role', 'phone', 'city', 'state'),
  isRecipient: flag,
  pending: flag,
});
const members = z.array(member).optional();
const node = z
  .object({
    id: z.string().min(1),
    share: z.enum(['shared', 'context', 'provisioned']),
    entityType: z.string(),
    ...textFields('sharedId', 'parentSharedId', 'kind', 'label', 'sharedBy', 'sharedAt'),
    originRef: z.object(textFields('installId', 'type', 'id')).optional(),
    payload: z.record(z.string(), z.unknown()).optional(),
  })
  .transform(({ payload, ...item }) => ({ ...item, ...(payload && { payload: readPayload(item.entityType, payload) }) }));
/** The cards of a room show these as they are. */
function readPayload(type: string, payload: Fields): Fields {
  const read = Object.entries(payload).map(([key, value]) => [key, _shareReadValue(type, key, value)] as const);
  return Object.fromEntries(read.filter(([, value]) => value !== undefined));
}
/** Other features keep fields of their own on a room. */
const wholeRoom = z.looseObject({
  id: z.string().min(1),
  ...textFields('title', 'rootLabel', 'rootType', 'rootOriginId', 'entityName', 'message', 'chatUpdatedAt', 'createdAt', 'sentAt', 'kind'),
  ...textFields('ownerInstallId', 'ownerEmail', 'ownerName', 'ownerCompany', 'sharedByCompany', 'managerEmail'),
  ...textFields('partnerRef', 'partnerCompanyId', 'productInfo'),
  collaborators: members,
  senderTeam: members,
  receiverTeam: members,
  nodes: z.array(node).optional(),
  removedNodeIds: texts,
  sharedFields: texts,
});

function drop(app: App, { kind, fromEmail }: TransportRecord, why: string): void {
  app.log(`[share-sync] a ${kind} from ${fromEmail || 'someone'} was dropped: ${why}`);
}

/** Who has moved on at another computer takes part under that address, also with what they write here from their old one. */
export function inRoom({ take }: TransportKind): TransportKind {
  return {
    async take(record, app) {
      // What went to the user's other computers comes back here, too.
      if (record.fromInstallId && record.fromInstallId === app.loadConfig().installId) return;
      const room = app.store.get('shared_room', record.roomId ?? '');
      const isKnown = !room || takesPart(room, plainAddress(record.fromEmail));
      const fromEmail = isKnown ? undefined : record.fromNow?.find((address) => takesPart(room, plainAddress(address)));
      await take(fromEmail ? { ...record, fromEmail } : record, app);
    },
  };
}

/** The room that a record is about, if its sender takes part in it. */
export function roomOfSender({ store }: App, { roomId = '', fromEmail }: TransportRecord): SharedRoom | undefined {
  const room = store.get('shared_room', roomId);
  return room && !isStopped(room) && !room.draft && takesPart(room, plainAddress(fromEmail)) ? room : undefined;
}

/** The owner's items, and those that others shared which the owner had not seen yet. The newer of two counts. */
function mergeNodes(
  local: readonly SharedNode[],
  incoming: readonly SharedNode[],
  removed: readonly string[],
  owner: string,
): SharedNode[] {
  const ours = new Map(local.map((one) => [one.id, one]));
  const theirs = incoming.map((one) => {
    const held = ours.get(one.id);
    ours.delete(one.id);
    if (!held) return one;
    const isNewer = held.sharedBy !== owner && (held.sharedAt ?? '') > (one.sharedAt ?? '');
    return held.hasFile || held.payload?.['b64'] || isNewer ? held : one;
  });
  const unseen = [...ours.values()].filter(({ sharedBy }) => sharedBy !== owner);
  return [...theirs, ...unseen].filter(({ id = '' }) => !removed.includes(id));
}

async function takeWhole(app: App, record: TransportRecord, local: SharedRoom | null): Promise<void> {
  const [from, config] = [plainAddress(record.fromEmail), app.loadConfig()];
  const parsed = wholeRoom.safeParse(record['room']);
  if (!parsed.success || parsed.data.id !== record.roomId) return drop(app, record, 'it holds no room that can be read');
  const incoming: SharedRoom = travelling(parsed.data);
  if (authorityOf(incoming) !== from || (local && authorityOf(local) !== from)) return drop(app, record, 'the room is not theirs');
  if (isConversation(incoming) || (from !== myAddress(app) && _roomOwnedByMe(incoming, config)))
    return drop(app, record, 'the room is in your name');

  const removedNodeIds = [...new Set([...(local?.removedNodeIds ?? []), ...(incoming.removedNodeIds ?? [])])];
  const nodes = mergeNodes(local?.nodes ?? [], incoming.nodes ?? [], removedNodeIds, from);
  const room = await app.store.put('shared_room', { ..._roomMergeInbound(local, incoming, config), nodes, removedNodeIds });
  const roomNotes = makeRoomNotes(app);
  for (const { id = '' } of local?.nodes ?? []) if (!nodes.some((kept) => kept.id === id)) await roomNotes.unfile(id, room.id);
  for (const item of nodes) await roomNotes.file(room, item);
  if (!local && isAccountShare(room)) await tell(app, record, room, 'account_shared', room.message ?? '');
}

/** What the user did at another computer is no news to them. */
async function tell(app: App, record: TransportRecord, room: SharedRoom, actionType: string, message: string, nodeId = ''): Promise<void> {
  if (plainAddress(record.fromEmail) === myAddress(app)) return;
  const about = { entityType: 'shared_room', entityId: room.id, entityLabel: room.title ?? '' };
  await announce(app, record, { actionType, ...about, details: { message, shareId: room.id, ...(nodeId && { nodeId }) } });
}

/** On a room of the user's own a participant may accept it, ask for it again, or ask for access for people of their side. */
async function takeRequest(app: App, record: TransportRecord, room: SharedRoom): Promise<void> {
  const from = plainAddress(record.fromEmail);
  const becomes = (status: string, only?: typeof hasDeclined): Promise<unknown> =>
    app.store.patch('shared_room', room.id, {
      collaborators: room.collaborators?.map((one) =>
        plainAddress(one.email) === from && (only?.(one) ?? true) ? { ...one, status } : one,
      ),
    });
  if (record['news'] === 'restored') {
    await becomes('pending', hasDeclined);
    return void (await sendWhole(app, room.id, [from]));
  }
  if (record['news'] === 'declined') {
    await becomes('declined');
    return tell(app, record, room, 'share_declined', '');
  }
  if (record['news'] === 'accepted') {
    await becomes('accepted');
    await tell(app, record, room, 'share_accepted', '');
    return void (await sendWhole(app, room.id));
  }
  const asked = z.object({ receiverTeam: members, chatUpdatedAt: text }).safeParse(record['room']);
  if (!asked.success) return drop(app, record, 'it holds no request that can be read');
  const merged = await app.store.put('shared_room', _roomMergeInbound(room, { ...asked.data, id: room.id }, app.loadConfig()));
  if (!asked.data.receiverTeam) return;
  const isNew = (email?: string): boolean => !room.receiverTeam?.some((row) => row.email === email);
  const names = merged.receiverTeam?.flatMap(({ pending, name, email }) => (pending && isNew(email) ? [name || email] : [])) ?? [];
  if (names.length) await tell(app, record, room, 'access_requested', `Asks for access for ${names.join(', ')}`);
  await tellEnded(
    app,
    room.id,
    othersIn(app, room).filter((address) => !takesPart(merged, address)),
  );
  await sendWhole(app, room.id);
}

async function takeSync(record: TransportRecord, app: App): Promise<void> {
  const local = app.store.get('shared_room', record.roomId ?? '');
  const [isEnd, isOwn] = [record['news'] === 'ended', _roomOwnedByMe(local, app.loadConfig())];
  // One that the user stopped takes nothing, but there is nothing left to allow again once its owner ends it.
  if (local && (isConversation(local) || (isStopped(local) && (isOwn || !isEnd)))) return;
  if (local && isOwn) return roomOfSender(app, record) ? takeRequest(app, record, local) : drop(app, record, 'they are not in the room');
  if (!isEnd) return takeWhole(app, record, local);
  if (!local || authorityOf(local) !== plainAddress(record.fromEmail)) return;
  await app.store.remove('shared_room', local.id);
  await _clearShareAlert(app, local.id);
  if (!isStopped(local)) await announce(app, record, { actionType: 'share_ended', entityLabel: local.title ?? '' });
}

async function takeItem(record: TransportRecord, app: App): Promise<void> {
  const room = roomOfSender(app, record);
  if (!room) return drop(app, record, 'they are in no such room');
  const rootFields = z.record(z.string(), z.string()).safeParse(record['rootFields']).data;
  if (rootFields) return takeRootFields(record, app, room, rootFields);
  const sent = node.safeParse(record['node']).data;
  if (!sent) return drop(app, record, 'it holds no item that can be read');
  const held = room.nodes?.find(({ id }) => id === sent.id);
  const from = plainAddress(record.fromEmail);
  const isOwner = from === authorityOf(room);
  if (held && !isOwner && held.sharedBy !== from) return drop(app, record, 'the item is somebody else’s');
  if (isStale(sent, held) || room.removedNodeIds?.includes(sent.id)) return;

  const item: SharedNode = isOwner ? sent : { ...sent, share: 'shared', sharedBy: from };
  const filed = await fileItem(app, room, item);
  // Written before its owner allowed the share again: with the others it came to a room that had ended.
  const isFromBefore = !held && !isOwner && (item.sharedAt ?? '') < (room.allowedAt ?? '');
  if (isFromBefore && _roomOwnedByMe(room, app.loadConfig())) {
    await sendWhole(app, room.id);
    await sendFiles(app, room, [filed]);
  }
  if (held) await retellItem(app, sent.id, item.label ?? '');
  else await tell(app, record, room, `${item.entityType}_shared`, item.label ?? '', sent.id);
}

async function takeRootFields(record: TransportRecord, app: App, room: SharedRoom, rootFields: Record<string, string>): Promise<void> {
  const held = rootNodeOf(room)?.payload;
  if (!held) return;
  const changed = Object.keys(rootFields).filter((field) => !isIdOrMoment(field) && rootFields[field] !== String(held[field] ?? ''));
  await writeRoot(app, room, rootFields);
  // The owner's order of changes is the one that counts: a room that was on its way may have undone this one there.
  if (_roomOwnedByMe(room, app.loadConfig())) await _fanoutRoomChange(app, room, { kind: 'room_item', rootFields, isEcho: true });
  if (!record['isEcho'] && changed.length) await tell(app, record, room, 'account_updated', changed.map(labelOf).join(', '));
}

/** Whether what is here is newer, or the same with its file. */
function isStale({ sharedAt = '' }: SharedNode, held: SharedNode | undefined): boolean {
  const heldAt = held?.sharedAt ?? '';
  return heldAt > sharedAt || (held?.hasFile === true && heldAt === sharedAt);
}

async function fileItem(app: App, room: SharedRoom, item: SharedNode): Promise<SharedNode> {
  const filed = await app.use(documentFiling)._shareMaterializeDocNode(item, room.id);
  // The filing gives a payload of its own only where it made a document.
  const hasFile = filed !== item && filed.payload?.['id'] !== item.payload?.['id'];
  const kept = hasFile ? { ...filed, hasFile } : filed;
  await storeItem(app, room.id, kept);
  return kept;
}

async function takeRemoval(record: TransportRecord, app: App): Promise<void> {
  const [room, from, nodeId] = [roomOfSender(app, record), plainAddress(record.fromEmail), record['nodeId']];
  if (!room || typeof nodeId !== 'string') return drop(app, record, 'they are in no such room');
  const held = room.nodes?.find(({ id }) => id === nodeId);
  if (from !== authorityOf(room) && held?.sharedBy !== from) return drop(app, record, 'the item is somebody else’s');
  await dropItem(app, room.id, nodeId);
  await retellItem(app, nodeId);
}

export const roomKinds: Record<string, TransportKind> = {
  room_sync: inRoom({ take: takeSync }),
  room_item: inRoom({ take: takeItem }),
  room_item_remove: inRoom({ take: takeRemoval }),
};
