// What colleagues' changes do here: each is applied, held for the user to accept, or dropped.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { isTableName, tableName, type AnyRecord } from '#core/shared/records.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { FieldsChange, RecordChange } from '../../shared/record-sync.ts';
import { _rsRootOf, isKept } from '../accounts.ts';
import { _rsCfg, isFollowed, type RecSyncView } from '../view.ts';
import { _rsApply } from './apply.ts';
import { typeAndId } from './clocks.ts';
import { coreTypes } from './types.ts';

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
  z.object({
    k: z.literal('del'),
    type: name,
    rid: name,
    into: name.optional(),
    erased: z.boolean().optional(),
    unlessChanged: z.boolean().optional(),
    ...sent,
  }),
  z.object({ k: z.enum(['link', 'unlink']), a: name, b: name, ...sent }),
]);
export function readChange(given: unknown): RecordChange | undefined {
  return change.safeParse(given).data as RecordChange | undefined;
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

function rootHere(app: App, key: string): string {
  const [type, id] = typeAndId(key);
  const record = isTableName(type) ? (app.store.get(type, id) as AnyRecord | null) : null;
  const root = record && _rsRootOf(app, type, record);
  return root ? `${root.type}:${root.rec.id}` : '';
}

/** What is written about a partner's people names the partner as their company. */
function ofPartner({ store }: App, key: string): string {
  const [type, id] = typeAndId(key);
  const partner = `partner:${id}`;
  return type === 'company' && (store.get('partner', id) || store.get('rec_offer', partner)) ? partner : key;
}

/** A note on a contact that is held itself joins the account that is offered with it, and so does an edit of what is held, which needn't name it. */
export async function _rsRootKeyResolve(app: App, incoming: RecordChange): Promise<string> {
  let key = ofPartner(app, _rsRootKeyOfEv(incoming));
  if (!('rid' in incoming)) return key;
  const own = `${incoming.type}:${incoming.rid}`;
  const here = rootHere(app, own);
  if (here) return here;
  for (let steps = 0; steps < 3; steps += 1) {
    const parent = rootHere(app, key);
    if (parent) return parent;
    const hold = (await app.store.find('rec_hold', { rk: key })).find(({ root }) => root !== key);
    if (!hold) break;
    key = hold.root;
  }
  return key;
}

/** Whether a change tells only a part of a record that is neither here nor held. That is nothing to offer: once its account is wanted, all of it comes. */
function isTorso({ store }: App, incoming: RecordChange, root: string): boolean {
  if (!('rid' in incoming) || root !== `${incoming.type}:${incoming.rid}`) return false;
  const isWhole = incoming.k === 'rec' && 'createdAt' in incoming.f;
  return !isWhole && !(isTableName(incoming.type) && store.get(incoming.type, incoming.rid));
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
  if (offer ? offer.status === 'ignored' : isTorso(app, incoming, root)) return 'drop';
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
  const [type, rid] = typeAndId(root);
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

/** An account that the user keeps to themselves takes no edits of others. Once it is shared again, the stream is read anew. */
function isOfKept(app: App, incoming: RecordChange): boolean {
  if (incoming.k !== 'rec' || !isTableName(incoming.type)) return false;
  const { type, rid, f } = incoming;
  const stored = app.store.get(type, rid) as AnyRecord | null;
  const record = stored ?? { ...f, id: rid };
  const root = _rsRootOf(app, type, record);
  // What a colleague made may name a person whom the user keeps to themselves, and is theirs all the same.
  const isTheirs = root.rec.id === rid && (!stored || Boolean(stored.syncedFromInstall)) && !coreTypes.includes(type);
  return isTheirs ? record.teamSyncOff === true : isKept(app, type, record, root);
}

/** Applies, holds or drops one change of the stream; gives whether something changed. */
export async function takeIn(app: App, incoming: RecordChange, sender: string, key: string): Promise<boolean> {
  const view = app.use(_rsCfg)();
  if (incoming.of === view.installId) return false;
  const direct = incoming.aud !== 'org' && incoming.aud.includes(view.installId);
  const verdict = isOfKept(app, incoming) ? 'drop' : await _rsGate(app, incoming, sender, direct, view);
  if (verdict === 'apply') return _rsApply(app, incoming, sender, view);
  if (verdict === 'hold') await _rsHold(app, incoming, sender, key);
  const stop = _rsStopOnly(incoming);
  const isKnown = stop && isTableName(stop.type) && app.store.get(tableName(stop.type), stop.rid);
  return isKnown ? _rsApply(app, stop, sender, view) : false;
}
