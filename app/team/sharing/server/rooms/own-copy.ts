// The user's own records of what a room holds. The room remembers each, so that none is made twice.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { isTableName, type Table } from '#core/shared/records.ts';
import { accountWith, worksAt } from '#book/companies/server/door.ts';
import { deals } from '#book/deals/server/door.ts';
import { notes } from '#book/notes/server/door.ts';
import { customTypes } from '#book/records/server/door.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { teammates } from '#team/sync/server/door.ts';
import { authorityOf, rootNodeOf } from '../../shared/room-rules.ts';
import type { SharedNode } from '../../shared/room-view.ts';
import type { AcceptResult, SharedRoom } from '../../shared/share-routes.ts';
import {
  _materializeAccount,
  accountNamedIn,
  _shareableTypes,
  type Accepting,
  joinOthers,
  ownFields,
  type Materialized,
} from '../received/adopt.ts';
import { liveRoom, myAddress } from './delivery.ts';

const counters = { created: 'accountsCreated', merged: 'accountsMerged', existing: 'accountsExisting' } as const;

export const nothingCopied = (): AcceptResult => ({ accountsCreated: 0, accountsMerged: 0, accountsExisting: 0, contacts: 0 });

/** Where the account names a record that came along, as a listing does its home, it names the user's copy of it from now on. */
async function nameCopies({ store }: App, type: Table, id: string, { nodes = [], copies = {} }: SharedRoom): Promise<void> {
  const copyOf = new Map<string, string>(
    nodes.flatMap(({ id: nodeId = '', entityType, originRef }) =>
      copies[nodeId] ? [[`${entityType}:${originRef?.id}`, `${entityType}:${copies[nodeId]}`] as const] : [],
    ),
  );
  const fields = Object.entries(store.get(type, id) ?? {}).flatMap(([field, value]) => {
    const copy = typeof value === 'string' ? copyOf.get(value) : undefined;
    return copy && copy !== value ? [[field, copy] as const] : [];
  });
  if (fields.length) await store.patch(type, id, Object.fromEntries(fields));
}

/** What a room is about, where the user keeps records of that kind. A portal shows the sender's own organization, which comes as a company. */
function rootToCopy(app: App, room: SharedRoom): SharedNode {
  const root = rootNodeOf(room);
  if (!root) throw new Refusal('This shared account is empty until its sender’s next push.');
  const { entityType = '' } = root;
  if (!_shareableTypes(app).includes(entityType) && entityType !== 'org' && !/list/i.test(entityType))
    throw new Refusal(`You keep no records of the kind “${entityType}” to copy this into.`);
  return root;
}

/** Notes that the user deleted come with a copy that is asked for anew. */
async function forgetNotes({ store }: App, { id: roomId, nodes = [], copies = {} }: SharedRoom): Promise<void> {
  const isNote = new Set(nodes.flatMap(({ id = '', entityType }) => (entityType === 'note' ? [id] : [])));
  const left = Object.fromEntries(Object.entries(copies).filter(([id]) => !isNote.has(id)));
  await store.patch('shared_room', roomId, { copies: left }, { onlyChanges: true });
}

interface Copier {
  /** Whether the user has a record of it already. */
  isCopied(node: SharedNode): boolean;
  remember(node: SharedNode, id: string): Promise<void>;
  /** Makes a record of it, or finds the one that there is. */
  copy(node: SharedNode, placed?: Fields): Promise<Materialized>;
}

function copierFor(app: App, room: SharedRoom, accepting: Pick<Accepting, 'merge' | 'stamps'>): Copier {
  const { store } = app;
  const copiesNow = (): { [nodeId: string]: string } => liveRoom(app, room.id).copies ?? {};
  const copied = ({ id: nodeId = '', entityType: type = '' }: SharedNode): string | undefined => {
    const id = copiesNow()[nodeId] ?? '';
    return isTableName(type) && store.get(type, id) ? id : undefined;
  };
  async function remember({ id: nodeId = '' }: SharedNode, id: string): Promise<void> {
    await store.patch('shared_room', room.id, { copies: { ...copiesNow(), [nodeId]: id } }, { onlyChanges: true });
    await store.link(room.id, id);
    await pause();
  }
  return {
    isCopied: (node) => copied(node) !== undefined,
    remember,
    async copy(node, placed = {}) {
      const fields = { ...ownFields(node.entityType ?? '', node.payload ?? {}), ...placed };
      const made = await _materializeAccount(app, node.entityType ?? '', fields, { ...accepting, knownId: copied(node) });
      await remember(node, made.id);
      return made;
    },
  };
}

export async function copyToOwn(app: App, room: SharedRoom, merge: boolean): Promise<AcceptResult> {
  const { store } = app;
  const root = rootToCopy(app, room);
  const rootType = root.entityType ?? '';
  const result = nothingCopied();
  const stamps = { sharedBy: authorityOf(room), sharedFromRoom: room.id };
  const { isCopied, remember, copy } = copierFor(app, room, { merge, stamps });
  const isOwnType = (type: string): boolean => isTableName(type) && app.use(customTypes).withGrid().includes(type);

  async function copyAccount(node: SharedNode): Promise<string> {
    const { id, outcome } = await copy(node, await accountNamedIn(app, node.entityType ?? '', node.payload ?? {}));
    result[counters[outcome]]++;
    return id;
  }

  await forgetNotes(app, room);
  const rootId = _shareableTypes(app).includes(rootType) ? await copyAccount(root) : '';
  await store.patch('shared_room', room.id, { copyId: rootId }, { onlyChanges: true });
  const account = isAccount(rootType) && accountWith(store, rootId);
  const { company: _, ...onRoot } = account ? worksAt(account) : {};

  async function copyActivity(node: SharedNode): Promise<void> {
    const { payload = {}, sharedBy } = node;
    const createdBy = firstText(payload, 'author') || sharedBy;
    const activity = { ...ownFields('activity', payload), ...stamps, createdBy } as object;
    const made = await app.use(notes).addActivityToEntity(rootType, rootId, activity);
    if (made) await remember(node, made.id);
  }
  /** Gives the id of what is to be linked to the account, if anything. */
  async function copyShared(node: SharedNode): Promise<string> {
    const { entityType = '', payload = {} } = node;
    if (entityType === 'company') return copyAccount(node);
    if (entityType === 'opportunity') return (await copy(node, { ...onRoot, amount: payload['amount'] ?? payload['value'] })).id;
    if (entityType === 'contact') {
      const { id } = await copy(node, account ? onRoot : await accountNamedIn(app, entityType, payload));
      result.contacts++;
      return id;
    }
    if (entityType === 'activity' && !isCopied(node)) {
      await copyActivity(node);
      return '';
    }
    if (isOwnType(entityType)) return (await copy(node)).id;
    return node.hasFile ? firstText(payload, 'id') : '';
  }

  let sendersCompany = {};
  /** Who shares the room, and where they work. They count where the room is about them. */
  async function copySender(node: SharedNode): Promise<void> {
    const isPortal = rootType === 'org';
    if (node.entityType === 'company') {
      const { id: companyId, outcome } = await copy(node);
      sendersCompany = { companyId };
      if (isPortal) result[counters[outcome]]++;
    } else if (node.entityType === 'contact') {
      await copy(node, sendersCompany);
      if (isPortal) result.contacts++;
    }
  }

  const copiedDeals: string[] = [];
  // A colleague and the own organization are nobody's customers.
  const isFromColleague = Boolean(app.use(teammates).colleague(authorityOf(room)));
  for (const node of room.nodes ?? []) {
    if (node === root || node.share === 'context' || node.sharedBy === myAddress(app)) continue;
    if (node.share === 'provisioned') {
      if (!isFromColleague) await copySender(node);
      continue;
    }
    const id = await copyShared(node);
    if (id && rootId) await store.link(rootId, id);
    if (node.entityType === 'opportunity') copiedDeals.push(id);
  }
  if (result.accountsCreated) await joinOthers(app, 'company', rootId);
  await app.use(deals).joinPeople(copiedDeals);
  if (isTableName(rootType) && rootId) await nameCopies(app, rootType, rootId, liveRoom(app, room.id));
  return result;
}
