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
import { _materializeAccount, accountNamedIn, _shareableTypes, joinOthers, ownFields, type Materialized } from '../received/adopt.ts';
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

export async function copyToOwn(app: App, room: SharedRoom, merge: boolean): Promise<AcceptResult> {
  const { store } = app;
  const [result, root, types] = [nothingCopied(), rootNodeOf(room), _shareableTypes(app)];
  const stamps = { sharedBy: authorityOf(room), sharedFromRoom: room.id };
  const rootType = root?.entityType ?? '';
  if (!root) throw new Refusal('This shared account is empty until its sender’s next push.');
  // A portal shows the sender's own organization, which comes as a company.
  const isPortal = rootType === 'org';
  if (!types.includes(rootType) && !isPortal && !/list/i.test(rootType))
    throw new Refusal(`You keep no records of the kind “${rootType}” to copy this into.`);

  const copied = (node: SharedNode): string | undefined => {
    const [id = '', type = ''] = [liveRoom(app, room.id).copies?.[node.id ?? ''], node.entityType];
    return isTableName(type) && store.get(type, id) ? id : undefined;
  };
  async function remember(node: SharedNode, id: string): Promise<void> {
    await store.patch('shared_room', room.id, { copies: { ...liveRoom(app, room.id).copies, [node.id ?? '']: id } }, { onlyChanges: true });
    await store.link(room.id, id);
    await pause();
  }
  async function copy(node: SharedNode, placed: Fields = {}): Promise<Materialized> {
    const fields = { ...ownFields(node.payload ?? {}), ...placed };
    const made = await _materializeAccount(app, node.entityType ?? '', fields, { merge, stamps, knownId: copied(node) });
    await remember(node, made.id);
    return made;
  }
  async function copyAccount(node: SharedNode): Promise<string> {
    const { id, outcome } = await copy(node, await accountNamedIn(app, node.entityType ?? '', node.payload ?? {}));
    result[counters[outcome]]++;
    return id;
  }

  // Notes that the user deleted come with a copy that is asked for anew.
  const isNote = new Set(room.nodes?.flatMap(({ id = '', entityType }) => (entityType === 'note' ? [id] : [])));
  const copies = Object.fromEntries(Object.entries(room.copies ?? {}).filter(([id]) => !isNote.has(id)));
  await store.patch('shared_room', room.id, { copies }, { onlyChanges: true });

  const rootId = types.includes(rootType) ? await copyAccount(root) : '';
  await store.patch('shared_room', room.id, { copyId: rootId }, { onlyChanges: true });
  const account = isAccount(rootType) && accountWith(store, rootId);
  const { company: _, ...onRoot } = account ? worksAt(account) : {};
  async function copyActivity({ payload = {}, sharedBy }: SharedNode): Promise<string | undefined> {
    const createdBy = firstText(payload, 'author') || sharedBy;
    const activity = { ...ownFields(payload), ...stamps, createdBy } as object;
    return (await app.use(notes).addActivityToEntity(rootType, rootId, activity))?.id;
  }
  /** Gives the id of what is to be linked to the account, if anything. */
  async function copyOf(node: SharedNode): Promise<string> {
    const { entityType, payload = {} } = node;
    if (entityType === 'company') return copyAccount(node);
    if (entityType === 'opportunity') return (await copy(node, { ...onRoot, amount: payload['amount'] ?? payload['value'] })).id;
    if (entityType === 'contact') {
      const { id } = await copy(node, account ? onRoot : await accountNamedIn(app, entityType, payload));
      result.contacts++;
      return id;
    }
    if (entityType === 'activity' && !copied(node)) {
      const id = await copyActivity(node);
      if (id) await remember(node, id);
      return '';
    }
    if (
      app
        .use(customTypes)
        .withGrid()
        .some((type) => type === entityType)
    )
      return (await copy(node)).id;
    return node.hasFile ? firstText(payload, 'id') : '';
  }

  const copiedDeals: string[] = [];
  let sendersCompany = {};
  const isFromColleague = Boolean(app.use(teammates).colleague(authorityOf(room)));
  for (const node of room.nodes ?? []) {
    if (node === root || node.share === 'context' || node.sharedBy === myAddress(app)) continue;
    if (node.share === 'provisioned') {
      // A colleague and the own organization are nobody's customers.
      if (isFromColleague) continue;
      if (node.entityType === 'company') {
        const { id: companyId, outcome } = await copy(node);
        sendersCompany = { companyId };
        if (isPortal) result[counters[outcome]]++;
      } else if (node.entityType === 'contact') {
        await copy(node, sendersCompany);
        if (isPortal) result.contacts++;
      }
      continue;
    }
    const id = await copyOf(node);
    if (id && rootId) await store.link(rootId, id);
    if (node.entityType === 'opportunity') copiedDeals.push(id);
  }
  if (result.accountsCreated) await joinOthers(app, 'company', rootId);
  await app.use(deals).joinPeople(copiedDeals);
  if (isTableName(rootType) && rootId) await nameCopies(app, rootType, rootId, liveRoom(app, room.id));
  return result;
}
