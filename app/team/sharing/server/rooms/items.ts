// The items of a room, as the user adds, changes and removes them.
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import type { Write } from '#core/server/store.ts';
import { isTableName } from '#core/shared/records.ts';
import { customTypes, fieldFormats } from '#book/records/server/door.ts';
import { isKeptToTeam } from '#book/notes/shared/note.ts';
import { isIdOrMoment } from '#book/records/shared/columns.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { OrgRecord } from '#team/organization/shared/routes.ts';
import { _SHARE_PAYLOAD_ALLOW, _shareProjectPayload } from '../../shared/payload.ts';
import { _roomOwnedByMe, isStopped, rootNodeOf } from '../../shared/room-rules.ts';
import type { SharedNode } from '../../shared/room-view.ts';
import { editableFields, isNamedTwice } from '../../shared/room-words.ts';
import type { Delivery, SharedRoom } from '../../shared/share-routes.ts';
import { shareStamps } from '../door.ts';
import { _fanoutRoomChange, liveRoom, myAddress, nowText, ownRoom, sendWhole, withdrawItem } from './delivery.ts';
import { newNode, organizationId } from './graph.ts';
import { makeRoomNotes } from './room-notes.ts';
import { taggedForAll } from './tagged.ts';

const mostRemembered = 2000;

/** A document stands among those of the user's own account, too. The photos of a home are looked for on the record that they are filed on. */
export async function joinDocument(app: App, room: SharedRoom | null, node: SharedNode): Promise<void> {
  const { store, use } = app;
  const document = node.entityType === 'document' && store.get('document', firstText(node.payload ?? {}, 'id'));
  const account = document && (await makeRoomNotes(app).rootFor(room));
  if (!account || !room) return;
  await store.link(account.id, document.id);
  const entityType = use(customTypes)
    .withGrid()
    .find((type) => type === room.rootType);
  if (entityType && document.entityId === room.id) await store.patch('document', document.id, { entityType, entityId: account.id });
}

/** Adds an item, or puts it in the place of its earlier self. */
export async function storeItem(app: App, roomId: string, node: SharedNode): Promise<void> {
  const { nodes = [] } = liveRoom(app, roomId);
  const at = nodes.findIndex(({ id }) => id === node.id);
  const room = await app.store.patch('shared_room', roomId, { nodes: at < 0 ? [...nodes, node] : nodes.with(at, node) });
  await makeRoomNotes(app).fileIn(roomId, node);
  await joinDocument(app, room, node);
}

export async function dropItem(app: App, roomId: string, nodeId: string): Promise<void> {
  const { nodes = [], removedNodeIds = [] } = liveRoom(app, roomId);
  const gone = nodes.find(({ id }) => id === nodeId);
  await app.store.patch('shared_room', roomId, {
    nodes: nodes.filter((node) => node !== gone),
    removedNodeIds: [...new Set([...removedNodeIds, nodeId])].slice(-mostRemembered),
  });
  await makeRoomNotes(app).unfile(nodeId, roomId);
  if (gone?.sharedBy === myAddress(app))
    await app.use(shareStamps)._shareStampOrigin(gone.entityType ?? '', gone.originRef?.id ?? '', roomId, false);
}

/** A document's bytes travel, but the room keeps only where its file is. */
function withoutBytes(node: SharedNode): SharedNode {
  const { data, ...payload } = node.payload ?? {};
  return node.entityType === 'document' && data ? { ...node, payload, hasFile: true } : node;
}

/** The value of a deal that lives in the room alone: whoever copies it gets an amount. */
function withValueRead(app: App, deal: Fields): Fields {
  if (!deal['value'] || app.store.get('opportunity', firstText(deal, 'id'))) return deal;
  const read = app.use(fieldFormats).readTyped('opportunity', { amount: deal['value'] });
  if (typeof read === 'string') throw new Refusal(read);
  return { ...deal, value: read.amount };
}

export async function pushItem(app: App, roomId: string, entityType: string, kind: string, given: Fields): Promise<Delivery> {
  const room = liveRoom(app, roomId);
  const record: Fields = {
    ...(entityType === 'opportunity' ? withValueRead(app, given) : given),
    ...(entityType === 'note' && { mentions: taggedForAll(room, given['mentions']) }),
  };
  const fresh = { ...newNode(app, 'shared', entityType, record), kind, parentSharedId: rootNodeOf(room)?.sharedId };
  const originId = firstText(record, 'id');
  // A note that was typed in the room is its item, whatever id it bears among the user's notes.
  const typed = room.nodes?.find(({ id }) => id === record['sharedFromNode']);
  if (typed && typed.sharedBy !== fresh.sharedBy) throw new Refusal('That note is in the shared account already.');
  const earlier =
    typed ??
    room.nodes?.find(
      (node) =>
        originId &&
        node.originRef?.id === originId &&
        node.entityType === entityType &&
        node.share === 'shared' &&
        node.sharedBy === fresh.sharedBy,
    );
  const node = earlier ? { ...fresh, id: earlier.id, sharedId: earlier.sharedId, originRef: earlier.originRef } : fresh;
  await storeItem(app, roomId, withoutBytes(node));
  await app.use(shareStamps)._shareStampOrigin(entityType, originId, roomId, true);
  return _fanoutRoomChange(app, room, { kind: 'room_item', node });
}

export async function removeItem(app: App, roomId: string, nodeId: string): Promise<void> {
  const room = liveRoom(app, roomId);
  const node = room.nodes?.find(({ id }) => id === nodeId);
  if (!node) throw new Refusal('That item is not in the shared account any more.');
  if (node === rootNodeOf(room)) throw new Refusal('The account itself can’t be taken out. Stop sharing it instead.');
  if (!_roomOwnedByMe(room, app.loadConfig()) && node.sharedBy !== myAddress(app))
    throw new Refusal('Only the owner of this shared account, or whoever shared the item, can remove it.');
  await dropItem(app, roomId, nodeId);
  await withdrawItem(app, roomId, nodeId);
  await _fanoutRoomChange(app, room, { kind: 'room_item_remove', nodeId });
}

/** A note or meeting that is deleted, or a note that is kept to the team from now on, leaves the accounts that it was shared in. */
export async function withdrawKept(app: App, { action, table, record, previous, actor }: Write): Promise<void> {
  const { store } = app;
  const isKept = table === 'note' && previous && isKeptToTeam(record) && !isKeptToTeam(previous);
  const rooms = record['sharedRoomIds'];
  if (!Array.isArray(rooms) || actor === 'sync' || !(action === 'delete' || isKept)) return;
  for (const room of store.findLeanIds('shared_room', rooms.map(String))) {
    const { nodes = [], copies } = (!isStopped(room) && store.get('shared_room', room.id)) || {};
    const node = nodes.find(
      ({ id, entityType, originRef }) => entityType === table && (originRef?.id === record.id || id === record['sharedFromNode']),
    );
    if (!node?.id) continue;
    if (node.sharedBy === myAddress(app)) {
      // What was typed in the room is a note like any other from now on, and does not go with its item.
      if (action === 'update') await store.patch('note', record.id, { sharedFromNode: undefined, sharedFromRoom: undefined });
      await removeItem(app, room.id, node.id);
      await app.use(shareStamps)._shareStampOrigin(table, record.id, room.id, false);
    } else if (action === 'delete') {
      // Somebody else's stays in the room, and must not come back from there.
      await store.patch('shared_room', room.id, { copies: { ...copies, [node.id]: record.id } });
    }
  }
}

/** Writes some fields of the account itself, and leaves the others as whoever changed them did. */
export async function writeRoot(app: App, room: SharedRoom, fields: Record<string, string>): Promise<void> {
  const root = rootNodeOf(room);
  if (!root) throw new Refusal('This shared account holds no account yet.');
  const { id: _, ...changed } = fields;
  const follows = changed['companyName'] && isNamedTwice(root.payload ?? {}) && { name: changed['companyName'] };
  const payload = { ...root.payload, ...follows, ...changed };
  const label = firstText(changed, 'companyName', 'name') || displayName(root.entityType ?? '', payload) || root.label;
  await storeItem(app, room.id, { ...root, payload, label, sharedAt: nowText(app) });
  if (label && room.title === root.label) await app.store.patch('shared_room', room.id, { title: label, rootLabel: label });
}

export async function changeRoot(app: App, roomId: string, typed: Record<string, string>): Promise<void> {
  const room = liveRoom(app, roomId);
  const read = app.use(fieldFormats).readTyped(room.rootType || 'company', typed, rootNodeOf(room)?.payload);
  if (typeof read === 'string') throw new Refusal(read);
  await sendRoot(app, room, Object.fromEntries(Object.entries(read).map(([field, value]) => [field, String(value)])));
}

async function sendRoot(app: App, room: SharedRoom, rootFields: Record<string, string>): Promise<void> {
  await writeRoot(app, room, rootFields);
  await _fanoutRoomChange(app, room, { kind: 'room_item', rootFields });
}

/** What a room shows of the record that it was made of, as texts. */
function shownOf({ rootType = 'company', sharedFields }: SharedRoom, held: Fields, record: Fields): Map<string, string> {
  const chosen = sharedFields && ['name', 'companyName', ...sharedFields];
  const allowed = chosen ?? _SHARE_PAYLOAD_ALLOW.get(rootType) ?? Object.keys(held);
  return new Map(editableFields(_shareProjectPayload(rootType, record, allowed)).filter(([field]) => !isIdOrMoment(field)));
}

/** What the owner changes on their own record shows in its shared accounts too; the other fields stay as whoever wrote them last left them. */
export async function followRecord(app: App, { action, table, record, previous }: Write): Promise<void> {
  if (action !== 'update' || !previous) return;
  for (const { id } of await app.store.find('shared_room', { rootOriginId: record.id, rootType: table })) {
    // Read anew: the record may have been written twice in a row.
    const room = app.store.get('shared_room', id);
    if (!room || isStopped(room) || !_roomOwnedByMe(room, app.loadConfig())) continue;
    const held: Fields = rootNodeOf(room)?.payload ?? {};
    const [before, now] = [shownOf(room, held, previous), shownOf(room, held, record)];
    const changed = [...new Set([...before.keys(), ...now.keys()])].flatMap((field) => {
      const text = now.get(field) ?? '';
      return text === (before.get(field) ?? '') || text === String(held[field] ?? '') ? [] : [[field, text] as const];
    });
    const moved = changed.some(([field]) => field === 'stage') && { stageEnteredAt: firstText(record, 'stageEnteredAt') };
    if (changed.length) await sendRoot(app, room, { ...Object.fromEntries(changed), ...moved });
  }
}

/** Prospects' portals show what the organization says of itself now. */
export async function followOrganization(app: App, { name = '', productInfo = '' }: OrgRecord): Promise<void> {
  const portals = await app.store.find('shared_room', { rootOriginId: organizationId });
  const own = portals.filter((room) => room.rootType === 'org' && !isStopped(room) && _roomOwnedByMe(room, app.loadConfig()));
  for (const { id } of own) await changeRoot(app, id, { ...(name && { name }), productInfo });
}

/** A field that was shared already keeps its value, which the others may have changed. */
export async function shareFields(app: App, roomId: string, sharedFields: string[]): Promise<void> {
  const room = ownRoom(app, roomId, 'choose its fields');
  const [root, type] = [rootNodeOf(room), room.rootType || 'company'];
  const own = isTableName(type) ? app.store.get(type, room.rootOriginId ?? '') : null;
  if (root) {
    const payload = _shareProjectPayload(type, { ...own, ...root.payload }, ['id', 'name', 'companyName', ...sharedFields]);
    await storeItem(app, roomId, { ...root, payload, sharedAt: nowText(app) });
  }
  await app.store.patch('shared_room', roomId, { sharedFields });
  await sendWhole(app, roomId);
}
