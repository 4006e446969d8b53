// What colleagues' changes do here: each is applied, held for the user to accept, or dropped.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName, tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { anyRecords, heirs, merges } from '#book/records/server/door.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isClosedUnheard } from '#book/deals/shared/stages.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { erasedOnRequest } from '#team/privacy/shared/privacy.ts';
import type { Audience, Deletion, FieldsChange, LinkMove, RecordChange } from '../../shared/record-sync.ts';
import { _rsRootOf } from '../accounts.ts';
import { teammates } from '../door.ts';
import { _rsCfg, isFollowed, isInstallId, type RecSyncView } from '../view.ts';
import { isTaken } from './fields.ts';
import {
  _rsAudOf,
  both,
  _rsClockGet,
  _rsClockPut,
  _rsQueue,
  _rsQueueRecord,
  definitionOf,
  isAboutNothing,
  noteDeletion,
  takeBack,
  timeOf,
} from './outgoing.ts';
import { _RS_MAIL, _rsEnsureType, inNewNames, isOwnTask, isSyncable, takeOwnFields } from './types.ts';

const name = z.string().min(1).max(200);
const sent = {
  t: z.number(),
  aud: z.union([z.literal('org'), z.array(z.string())]),
  rf: z.string().optional(),
  own: z.boolean().optional(),
  of: name.optional(),
};
const word = z.string().max(200).optional();
const ownFields = z
  .record(name, z.object({ label: word, dataType: word, input: word, options: z.array(z.string().max(200)).max(200).optional() }))
  .optional();
const change = z.discriminatedUnion('k', [
  z.object({
    k: z.literal('rec'),
    type: name,
    rid: name,
    f: z.record(z.string(), z.unknown()),
    ft: z.record(z.string(), z.number()),
    def: z.looseObject({}).optional(),
    fieldDefs: ownFields.catch(undefined),
    by: name.optional(),
    ...sent,
  }),
  z.object({ k: z.literal('del'), type: name, rid: name, into: name.optional(), erased: z.boolean().optional(), ...sent }),
  z.object({ k: z.enum(['link', 'unlink']), a: name, b: name, ...sent }),
]);
export function readChange(given: unknown): RecordChange | undefined {
  return change.safeParse(given).data as RecordChange | undefined;
}

const isTaking = (app: App, type: string, { recv }: RecSyncView): type is TableName =>
  recv[type] !== false && (isSyncable(app, type) || _RS_MAIL.includes(type as TableName));

/** Who gets the record from this install alone, as it is this user's. What goes to everyone is also for those who join later. */
function others(aud: Audience, sender: string): Audience {
  const rest = aud === 'org' ? aud : aud?.filter((id) => id !== sender);
  return rest?.length ? rest : undefined;
}

/** What a colleague does comes to the record's owner alone, or to that of its account, who passes it on with its own times. */
function passOn(
  app: App,
  table: string,
  record: AnyRecord,
  sender: string,
  view: RecSyncView,
  queue: (aud: 'org' | string[]) => void,
): void {
  if (!view.on || (record.syncedFromInstall && _rsRootOf(app, table, record).rec.syncedFromInstall)) return;
  const aud = others(_rsAudOf(app, table, record, view), sender);
  if (aud) queue(aud);
}

/** Of two values written in the same millisecond every install keeps the same. */
const wins = (a: unknown, b: unknown): boolean => (JSON.stringify(a) ?? '') > (JSON.stringify(b) ?? '');

let takes = 0;
/** Whether a link that the store tells of came with a colleague's change. */
export const isTakingIn = (): boolean => takes > 0;

/** The store tells of a write before it returns, and so do the features that link records by what they hold. */
function takingIn<Result>(write: () => Result): Result {
  takes += 1;
  try {
    return write();
  } finally {
    takes -= 1;
  }
}

/** Who made a record that doesn't tell; the store would take this user for it. */
function makerOf(app: App, sender: string): Partial<AnyRecord> {
  const { name, email } = app.use(teammates).knownMembers()[sender] ?? {};
  return { createdByInstallId: sender, createdBy: name || email || sender };
}

/** A colleague may name a record that was merged into another before their change came. */
function inPlace({ use }: App, field: string, value: unknown): unknown {
  const heirOf = (id: unknown): unknown => (typeof id === 'string' ? use(heirs)(id) : id);
  if (field.endsWith('Ids') && Array.isArray(value)) return [...new Set(value.map(heirOf))];
  return field.endsWith('Id') ? heirOf(value) : value;
}

/** The values of the fields that are taken, as they are stored here. */
function valuesOf(app: App, f: FieldsChange['f'], taken: readonly string[]): FieldsChange['f'] {
  const fields = Object.fromEntries(taken.map((field) => [field, inPlace(app, field, f[field])]));
  // It bears the name of its account, too.
  const account = fields['companyId'] !== f['companyId'] && app.store.get('company', String(fields['companyId']));
  if (account && fields['company']) fields['company'] = displayName('company', account);
  return fields;
}

const ofStage = new Set(['stage', 'stageEnteredAt', 'stageHistory', 'closedDay']);

/** Whose stage of a deal holds whatever the times say: of one who closed it, against a colleague who moved it on without knowing. */
function closerOf(type: string, record: AnyRecord | null, f: FieldsChange['f']): 'here' | 'there' | undefined {
  if (type !== 'opportunity' || !record || !('stage' in f)) return undefined;
  const [here, there]: Partial<Opportunity>[] = [record, { ...record, ...f }];
  if (isClosedUnheard(here!, there!)) return 'here';
  return isClosedUnheard(there!, here!) ? 'there' : undefined;
}

/** Of two who brought the same record in from another CRM, the same one is its owner everywhere. */
function isSendersToo(record: AnyRecord | null, { f, by, of }: FieldsChange, sender: string, { installId }: RecSyncView): boolean {
  const isOwn = record?.createdByInstallId === installId && !record.syncedFromInstall;
  const isWholeOfTheirs = 'createdAt' in f && !by && !of;
  return isOwn && isWholeOfTheirs && Boolean(record['source']) && record['source'] === f['source'] && sender < installId;
}

interface Applied {
  /** As it was before, and as it is stored now. */
  record: AnyRecord | null;
  stored: AnyRecord;
  /** What was taken of the change. */
  fields: FieldsChange['f'];
  times: FieldsChange['ft'];
  isHandedOver: boolean;
  isBack: boolean;
}
/** Tells those of a change who can't have it from its sender. */
function tellOthers(app: App, incoming: FieldsChange, applied: Applied, sender: string, view: RecSyncView): void {
  const { type, rid, t } = incoming;
  const { record, stored, fields, times, isHandedOver, isBack } = applied;
  if (isOwnTask(type, stored)) {
    if (record && !record.syncedFromInstall && !isOwnTask(type, record)) noteDeletion(app, { table: type, record }, view);
  } else if (record && isAboutNothing(type, stored) && !isAboutNothing(type, record)) {
    takeBack(app, { action: 'update', table: type, record: stored, previous: record, actor: 'sync' }, view);
  } else if (stored.syncedFromInstall || (record && isAboutNothing(type, record) && !isAboutNothing(type, stored))) {
    // Some may lack it, so all of it goes.
    const whole = { def: definitionOf(app, type), of: sender };
    passOn(app, type, stored, sender, view, (aud) => void _rsQueueRecord(app, type, stored, aud, whole, view));
  } else if ((record || isBack) && !isHandedOver)
    passOn(app, type, stored, sender, view, (aud) => _rsQueue(app, { k: 'rec', type, rid, f: fields, ft: times, t, aud, of: sender }));
}

async function applyFields(app: App, given: FieldsChange, sender: string, view: RecSyncView): Promise<boolean> {
  await _rsEnsureType(app, given.type, given.def);
  await takeOwnFields(app, given);
  const incoming = inNewNames(app, given);
  const { type, rid, f, ft, rf, own, by } = incoming;
  if (!isTaking(app, type, view)) return false;
  const record = app.store.get(type, rid) as AnyRecord | null;
  // Of a mail that was emptied at somebody's wish, colleagues may still have every word.
  if (record?.teamSyncOff || record?.['erased'] === true) return false;
  const clock = _rsClockGet(app, type, rid);
  // Only a record that is sent whole carries when it was made. A part of one that was deleted here would be a torso.
  const isBack = !record && clock?.deletedAt;
  if (isBack && !('createdAt' in f)) return false;
  if (isBack && (clock.erased || !Object.values(ft).some((time) => time > clock.deletedAt!))) {
    // Whoever sent it here alone may not have heard that it was deleted since.
    if (incoming.aud !== 'org') _rsQueue(app, { k: 'del', type, rid, t: clock.deletedAt!, aud: [sender], erased: clock.erased });
    return false;
  }
  const held = record && !clock ? Object.fromEntries(Object.keys(record).map((field) => [field, timeOf(record)])) : (clock?.f ?? {});
  const closer = closerOf(type, record, f);
  const taken = Object.keys(ft).filter((field) => {
    if (!isTaken(view, sender, field)) return false;
    // What the hub sets holds as it does there.
    if (closer && ofStage.has(field) && !view.hubFields.includes('stage')) return closer === 'there';
    const [now = 0, then = -1] = [ft[field], record ? held[field] : -1];
    return now > then || (now === then && wins(f[field], record?.[field]));
  });
  const isOwn = own === true && rf === view.installId;
  const isHandedOver = isOwn && Boolean(record?.syncedFromInstall);
  const isGivenAway = isSendersToo(record, incoming, sender, view);
  if (!(record ? taken.length : Object.keys(f).length) && !isHandedOver && !isGivenAway) return false;
  const [fields, times] = [valuesOf(app, f, taken), Object.fromEntries(taken.map((field) => [field, ft[field]!]))];
  const maker = isInstallId(by) ? by : sender;
  const isMine = isOwn || maker === view.installId;
  const made = record ?? (isMine ? { id: rid } : { id: rid, syncedFromInstall: maker, ...makerOf(app, maker) });
  // What a lost computer had shared with the one that replaces it belongs to that from now on.
  const owner = isHandedOver ? { syncedFromInstall: undefined } : isGivenAway ? { syncedFromInstall: sender } : {};
  const write = { ...made, ...fields, id: rid, ...owner };
  const stored = (await takingIn(() => app.store.put(type, write, { actor: 'sync', onlyChanges: true }))) as AnyRecord;
  // Whole, it tells for whom it is.
  const aud = 'createdAt' in f ? incoming.aud : clock?.aud;
  _rsClockPut(app, type, rid, { f: { ...(record ? held : {}), ...times }, ...(stored.syncedFromInstall && { aud }) });
  tellOthers(app, incoming, { record, stored, fields, times, isHandedOver, isBack: Boolean(isBack) }, sender, view);
  const other = isBack && clock.instead ? (app.store.get(type, clock.instead) as AnyRecord | null) : null;
  if (other) await giveUp(app, type, other, { t: app.now(), sender, view, into: rid, wasChanged: true });
  return true;
}

/** Whether a backup has brought back a record of the user's own since it was deleted. */
export function isRestored({ store }: App, { type, rid, into, t, erased }: Deletion): boolean {
  const record = store.get(tableName(type), rid) as AnyRecord | null;
  return t <= store.restoredAt && into === undefined && !erased && record !== null && !record.syncedFromInstall;
}

async function applyDeletion(app: App, deletion: Deletion, sender: string, view: RecSyncView): Promise<boolean> {
  const { type, rid, into: named, t, erased } = deletion;
  if (!isTaking(app, type, view)) return false;
  const record = app.store.get(type, rid) as AnyRecord | null;
  const clock = _rsClockGet(app, type, rid);
  if (record?.teamSyncOff) return false;
  if (!record) {
    if (t > (clock?.deletedAt ?? 0) || (erased && !clock?.erased))
      _rsClockPut(app, type, rid, {
        ...clock,
        f: clock?.f ?? {},
        deletedAt: Math.max(t, clock?.deletedAt ?? 0),
        erased: erased || clock?.erased,
      });
    return false;
  }
  const latest = Math.max(...Object.values(clock?.f ?? { any: timeOf(record) }));
  // What it was merged into may have been merged here, too.
  const heir = named && !app.store.get(type, named) ? app.use(heirs)(named) : named;
  const into = heir === rid ? named : heir;
  if (named && heir === rid && named < rid) {
    // Each was merged into the other. All keep the same one, and whoever has that sends it again.
    const gone = _rsClockGet(app, type, named);
    _rsClockPut(app, type, named, { ...gone, f: gone?.f ?? {}, instead: rid });
    return false;
  }
  // Two who merged the same records, each into the other's, would be left with none.
  const isLast = into !== undefined && !app.store.get(type, into) && Boolean(_rsClockGet(app, type, into)?.deletedAt);
  // A merge holds, also for whoever worked on the record meanwhile: back beside its heir, it would be a duplicate again.
  const isMerged = into !== undefined && app.store.get(type, into) !== null;
  const staysAnyway = isLast || isRestored(app, deletion);
  if ((latest >= t && !isMerged && !erased) || staysAnyway) {
    if (staysAnyway && latest <= t)
      _rsClockPut(app, type, rid, { f: Object.fromEntries(Object.keys(record).map((field) => [field, t + 1])) });
    // It stays, or was changed since: whoever deleted it gets it back, whole, and as their own where it was.
    const aud = _rsAudOf(app, type, record, view);
    const own = record.syncedFromInstall === sender && { own: true, rf: sender };
    if (aud) _rsQueueRecord(app, type, record, aud, { def: definitionOf(app, type), ...own });
    return false;
  }
  await giveUp(app, type, record, { t, sender, view, into, erased, wasChanged: latest >= t });
  return true;
}

interface GivenUp {
  t: number;
  sender: string;
  view: RecSyncView;
  /** The record that it was merged into, which may not be on this install. */
  into: string | undefined;
  erased?: boolean | undefined;
  wasChanged: boolean;
}
async function giveUp(app: App, type: TableName, record: AnyRecord, given: GivenUp): Promise<void> {
  const { t, sender, view, into, erased, wasChanged } = given;
  const clock = _rsClockGet(app, type, record.id);
  const isMerged = into !== undefined && app.store.get(type, into) !== null;
  passOn(app, type, record, sender, view, (aud) => _rsQueue(app, { k: 'del', type, rid: record.id, into, t, aud, erased, of: sender }));
  // Mail, tasks and queued sends never left this install, so only it can move them.
  if (isMerged) await app.use(merges).follow(type, record, into, wasChanged);
  await app.store.remove(type, record.id, { actor: 'sync', ...(isMerged && { into }), ...(erased && { reason: erasedOnRequest }) });
  _rsClockPut(app, type, record.id, { f: clock?.f ?? {}, deletedAt: t, erased, aud: clock?.aud });
}

async function applyLink(app: App, { k, a, b, t }: LinkMove, sender: string, view: RecSyncView): Promise<boolean> {
  const found = app.use(anyRecords).find([a, b]);
  const isOpen = [a, b].every((id) => found.has(id) && !found.get(id)!.record.teamSyncOff && isSyncable(app, found.get(id)!.type));
  if (!isOpen || app.store.getLinked(a).includes(b) === (k === 'link')) return false;
  await takingIn(() => app.store[k](a, b));
  const ends = [a, b].map((id) => found.get(id)!);
  const isPassedOn = ends.some(({ type, record }) => !_rsRootOf(app, type, record).rec.syncedFromInstall);
  const [one, other] = ends.map(({ type, record }) => _rsAudOf(app, type, record, view));
  const aud = view.on && isPassedOn && others(both(one, other), sender);
  if (aud) _rsQueue(app, { k, a, b, t, aud, of: sender });
  return true;
}

/** Whether the change did something here. A refusal by the record's own feature counts as nothing. */
export async function _rsApply(app: App, incoming: RecordChange, sender: string, view: RecSyncView): Promise<boolean> {
  try {
    if (incoming.k === 'rec') return await applyFields(app, incoming, sender, view);
    return await (incoming.k === 'del' ? applyDeletion(app, incoming, sender, view) : applyLink(app, incoming, sender, view));
  } catch (error) {
    app.log(`[recsync] a colleague’s change could not be stored: ${reasonOf(error)}`);
    return false;
  }
}

/** The account that a change belongs to, as the change alone tells; its record may not be here yet. */
export function _rsRootKeyOfEv(incoming: RecordChange): string {
  if (!('rid' in incoming)) return '';
  const { type, rid } = incoming;
  if (type === 'company') return `company:${rid}`;
  const f = (incoming.k === 'rec' ? incoming.f : {}) as Record<string, string | undefined>;
  const { companyId, partnerId, entityType, entityId, contactId } = f;
  // Notes at a partner name it as their account, too.
  if (companyId && !(entityType === 'partner' && entityId === companyId)) return `company:${companyId}`;
  if (partnerId) return `partner:${partnerId}`;
  if (entityId && entityType && entityType !== type && isTableName(entityType)) return `${entityType}:${entityId}`;
  return contactId && type !== 'contact' ? `contact:${contactId}` : `${type}:${rid}`;
}

const split = (key: string): [type: string, id: string] => [key.slice(0, key.indexOf(':')), key.slice(key.indexOf(':') + 1)];

function rootHere(app: App, key: string): string {
  const [type, id] = split(key);
  const record = isTableName(type) ? (app.store.get(type, id) as AnyRecord | null) : null;
  const root = record && _rsRootOf(app, type, record);
  return root ? `${root.type}:${root.rec.id}` : '';
}

/** A note on a contact that is held itself joins the account that is offered with it. */
export async function _rsRootKeyResolve(app: App, incoming: RecordChange): Promise<string> {
  let key = _rsRootKeyOfEv(incoming);
  if (!('rid' in incoming)) return key;
  const own = `${incoming.type}:${incoming.rid}`;
  const here = rootHere(app, own);
  if (here) return here;
  for (let steps = 0; steps < 3 && key !== own; steps += 1) {
    const parent = rootHere(app, key);
    if (parent) return parent;
    const hold = (await app.store.find('rec_hold', { rk: key })).find(({ root }) => root !== key);
    if (!hold) break;
    key = hold.root;
  }
  return key;
}

/** `direct` tells of a change that names this install. */
export async function _rsGate(
  app: App,
  incoming: RecordChange,
  sender: string,
  direct: boolean,
  view: RecSyncView,
): Promise<'apply' | 'hold' | 'drop'> {
  if (sender === view.hubInst) return 'apply';
  if (!view.enabled && !direct && !view.hub) return 'drop';
  // What the account's owner passes on is still its maker's.
  const { by = sender } = incoming as Partial<FieldsChange>;
  const isWanted = by === view.installId || isFollowed(view, by);
  if (isWanted && isFollowed(view, sender)) return 'apply';
  const root = await _rsRootKeyResolve(app, incoming);
  const offer = root && app.store.get('rec_offer', root);
  if (offer && offer.status === 'accepted') return 'apply';
  if (offer && offer.status === 'ignored') return 'drop';
  return direct && (isWanted || by === sender) ? 'hold' : 'drop';
}

export async function _rsHold(app: App, incoming: RecordChange, from: string, key: string): Promise<true> {
  const { store } = app;
  const now = new Date(app.now()).toISOString();
  const root = await _rsRootKeyResolve(app, incoming);
  const rk = 'rid' in incoming ? `${incoming.type}:${incoming.rid}` : '';
  const ends = 'a' in incoming && { a: incoming.a, b: incoming.b };
  await store.put('rec_hold', {
    id: `h:${key}`,
    root,
    rk,
    from,
    t: incoming.t,
    k: incoming.k,
    at: now,
    ev: JSON.stringify(incoming),
    ...ends,
  });
  if (!root) return true;
  const [type, rid] = split(root);
  const known = store.get('rec_offer', root);
  const offer = known ?? { id: root, status: 'offered' as const, type, rid, at: now, label: '', from, lastAt: now };
  const label = incoming.k === 'rec' && rk === root ? displayName(type, { ...incoming.f, id: rid }) : '';
  await store.put('rec_offer', { ...offer, from, lastAt: now, label: label && label !== rid ? label : offer.label });
  if (!known) app.broadcast({ type: 'data', tables: { rec_offer: 1 } });
  return true;
}

/** Somebody may not be written to, whoever learnt of it. */
const stopWords = /^(opt.?out|unsubscribed|do.?not.?contact|dnc)$/i;
const stopFlags = ['unsubscribed', 'optOut', 'optedOut', 'doNotContact', 'dnc', 'textOptOut'];

export function _rsStopOnly(incoming: RecordChange): FieldsChange | undefined {
  if (incoming.k !== 'rec') return undefined;
  const { def: _, fieldDefs: _own, ...others } = incoming;
  const kept = Object.entries(incoming.f).filter(([field, value]) =>
    field === 'status' ? stopWords.test(String(value ?? '').trim()) : stopFlags.includes(field) && Boolean(value),
  );
  if (!kept.length) return undefined;
  const ft = Object.fromEntries(kept.flatMap(([field]) => (field in incoming.ft ? [[field, incoming.ft[field]!]] : [])));
  return { ...others, f: Object.fromEntries(kept), ft };
}

/** Applies, holds or drops one change of the stream; gives whether something changed. */
export async function takeIn(app: App, incoming: RecordChange, sender: string, key: string): Promise<boolean> {
  const view = app.use(_rsCfg)();
  if (incoming.of === view.installId) return false;
  const direct = incoming.aud !== 'org' && incoming.aud.includes(view.installId);
  const verdict = await _rsGate(app, incoming, sender, direct, view);
  if (verdict === 'apply') return _rsApply(app, incoming, sender, view);
  if (verdict === 'hold') await _rsHold(app, incoming, sender, key);
  const stop = _rsStopOnly(incoming);
  const isKnown = stop && isTableName(stop.type) && app.store.get(tableName(stop.type), stop.rid);
  return isKnown ? _rsApply(app, stop, sender, view) : false;
}
