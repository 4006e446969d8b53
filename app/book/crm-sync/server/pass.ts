/** Reads another system's records into the book: each is found or made, and what changed on both sides is decided. */
import { createHash } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { _domainBrand, domOf } from '#core/shared/domain.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId, tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { type PartnerIndex, partnerIndex } from '#book/companies/server/door.ts';
import { isNamedBySite } from '#book/companies/shared/named-by-site.ts';
import { isSet } from '#book/contacts/shared/contact-status.ts';
import type { ImportItem, Outcome } from '#book/imports/shared/import-log.ts';
import { fieldFormats, heirs, merges } from '#book/records/server/door.ts';
import { dayFromOutside } from '#book/records/shared/calendar-day.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { telOf } from '#book/records/shared/phone-number.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { recordSync } from '#team/sync/server/door.ts';
import { stageOf } from '../shared/plan.ts';
import type { Conflict, ObjectMap, Pair, RunSummary, SyncLink, SyncMap, Values } from '../shared/sync.ts';
import type { Adapter, SourceRow } from './adapters/adapter.ts';
import { matcher, type Match } from './matcher.ts';
import { isSame, linkId, linksOf, moveWaiting, queue, withdraw } from './outbox.ts';

const idPrefixes: Record<string, string> = { company: 'Comp-', contact: 'Cont-', opportunity: 'Op-', lead: 'Lead-' };
/** A system that refuses every record would fill the summary. */
const mostErrors = 50;
const mostItems = 500;

/** Each system writes websites, addresses and phone numbers in its own way. */
const plainForms: readonly [field: RegExp, form: (value: unknown) => string][] = [
  [/email$/i, comparable],
  [/phone|mobile/i, telOf],
  [/url$|website|linkedin/i, (value) => comparable(value).replace(/^(?:https?:\/\/)?(?:www\.)?|\/+$/g, '')],
];

function isAlike(key: string, a: unknown, b: unknown): boolean {
  const form = plainForms.find(([field]) => field.test(key))?.[1];
  return isSame(a, b) || Boolean(form && a && b && form(a) === form(b));
}

/** A failed reading begins with the name of the object. */
export const withoutObject = (error = ''): string => error.replace(/^[\w-]+: (?=\w+ \d{3}: )/, '');

/** Runs a write on behalf of a system, so that it is not queued to go back there. */
export type WriteFrom = <Result>(system: string, write: () => Result) => Result;

/** A source's value in the form in which the app stores it. */
export function ownValue({ use }: App, { ztype, fields, types }: ObjectMap, source: string, value: unknown): unknown {
  const key = fields[source] ?? '';
  if (value === null || value === undefined || value === '') return '';
  if (ztype === 'opportunity' && key === 'stage') return stageOf(value);
  if (types[source] === 'date') return dayFromOutside(value);
  return Array.isArray(value) ? value : use(fieldFormats)._fieldFmtNormValueFor(ztype, key, value);
}

type Merged = Pick<SourceRow, 'id' | 'mergedIds'>;

/** What becomes of the fields that were changed there. */
interface Decision {
  /** With their value: a record here takes it over. */
  taken: Values;
  /** With the value here, which stays. */
  kept: Values;
  /** Those that were changed on both sides. */
  conflicts: Pick<Conflict, 'field' | 'ours' | 'theirs' | 'kept'>[];
}

export class Pass {
  readonly summary: RunSummary = { created: 0, matched: 0, updated: 0, linked: 0, fieldsMade: 0, typesMade: [], conflicts: 0, errors: [] };
  /** The rows that came. */
  read = 0;
  /** What became of the first of them, for the import history. */
  readonly items: ImportItem[] = [];
  /** References to records that had not come yet. */
  private readonly waiting: { id: string; references: Values }[] = [];
  private readonly app: App;
  private readonly adapter: Adapter;
  private readonly map: SyncMap;
  private readonly writeFrom: WriteFrom;

  constructor(app: App, adapter: Adapter, map: SyncMap, writeFrom: WriteFrom) {
    [this.app, this.adapter, this.map, this.writeFrom] = [app, adapter, map, writeFrom];
  }

  /** Every page of every object. Accounts come first: the others are matched within theirs. */
  async readAll(): Promise<void> {
    const objects = Object.entries(this.map.objects).toSorted(
      ([, a], [, b]) => Number(b.ztype === 'company') - Number(a.ztype === 'company'),
    );
    for (const [name, object] of objects) await this.readObject(name, object).catch((error: unknown) => this.note(name, error));
    for (const { id, references } of this.waiting.splice(0)) {
      await pause();
      await this.linkReferences(id, references);
    }
  }

  /** Why no object could be read at all. */
  get reasonUnread(): string {
    const { errors } = this.summary;
    const reasons = Object.keys(this.map.objects).map((name) => errors.find((error) => error.startsWith(`${name}: `)));
    return reasons.every(Boolean) ? withoutObject(reasons[0]) : '';
  }

  note(where: string, error: unknown): void {
    if (this.summary.errors.length >= mostErrors) return;
    this.summary.errors.push(`${where}: ${reasonOf(error)}`);
    this.items.unshift({ outcome: 'failed', name: where, error: reasonOf(error) });
  }

  private async readObject(name: string, { ztype }: ObjectMap): Promise<void> {
    let match: Match | undefined;
    const partners = ztype === 'company' ? await partnerIndex(this.app.store) : undefined;
    const each = async <Row extends Merged>(rows: readonly Row[], work: (row: Row) => Promise<void>): Promise<void> => {
      for (const row of rows) {
        await pause();
        await work(row).catch((error: unknown) => this.note(`${name} ${row.id}`, error));
      }
    };
    const listed = new Set<string>();
    const doubles: SourceRow[] = [];
    const merged: Merged[] = [];
    let cursor: string | null = null;
    do {
      const page: Awaited<ReturnType<Adapter['list']>> = await this.adapter.list(this.app.loadConfig(), name, { cursor });
      this.read += page.rows.length;
      const rows = page.rows.filter(({ mergedInto }) => !mergedInto);
      for (const { id, mergedInto } of page.rows) if (mergedInto) merged.push({ id: mergedInto, mergedIds: [id] });
      for (const row of rows) {
        listed.add(row.id);
        if (row.mergedIds?.length) merged.push(row);
      }
      await each(rows, async (row) => {
        // To read the whole book takes long, and most passes bring nobody new.
        if (!this.isHere(name, row.id)) match ??= await matcher(this.app.store, tableName(ztype), this.adapter.idField);
        if (this.isDouble(name, row, match)) doubles.push(row);
        else await this.take(name, row, match, partners);
      });
      cursor = page.next;
    } while (cursor);
    await each(doubles, async (row) => {
      await this.followId(name, row, match, listed);
      await this.take(name, row, match, partners);
    });
    await each(merged, (row) => this.followMerge(name, row, listed));
  }

  /** Records that were merged there after both had come are merged here. */
  private async followMerge(name: string, { id, mergedIds = [] }: Merged, listed: ReadonlySet<string>): Promise<void> {
    const { store, use } = this.app;
    for (const other of mergedIds) {
      const [kept, gone] = [this.recordOf(name, id), this.recordOf(name, other)];
      if (!kept || !gone || listed.has(other)) continue;
      const type = tableName(kept.ztype);
      if (gone.zid !== kept.zid && store.get(type, kept.zid) && store.get(type, gone.zid)) {
        const { errors } = await use(merges).merge({ type, keepId: kept.zid, mergeIds: [gone.zid], via: this.adapter.label });
        if (errors.length) throw new Error(errors[0]);
      }
      await store.remove('sync_link', gone.id);
    }
  }

  private linksHere(ztype: string, id: string): SyncLink[] {
    return linksOf(this.app, ztype, id).filter(({ system }) => system === this.adapter.id);
  }

  /** Whether a row that is new looks like a record that another row has already. */
  private isDouble(name: string, row: SourceRow, match?: Match): boolean {
    const object = this.map.objects[name];
    if (!object || !match || this.recordOf(name, row.id) || this.app.store.get('sync_partner', this.placeOf(name, row.id))) return false;
    const theirs = this.withId(row, this.valuesOf(object, row));
    return !match(theirs, (id) => !this.linksHere(object.ztype, id).length) && match(theirs, () => true) !== undefined;
  }

  /** What was merged or made anew there has another id since: the record here follows it, and doesn't come in again. */
  private async followId(name: string, row: SourceRow, match: Match | undefined, listed: ReadonlySet<string>): Promise<void> {
    const { store } = this.app;
    const object = this.map.objects[name];
    if (!object) return;
    const theirs = this.valuesOf(object, row);
    // Next year's "Renewal" of the same account is another deal: only one that says the same in all is the one before.
    const isKnownByName = !['company', 'contact', 'lead'].includes(object.ztype);
    const isAsBefore = ({ vals, readsAs = {} }: SyncLink): boolean =>
      Object.entries(theirs).every(([key, value]) => isSame(value, vals[key]) || isSame(value, readsAs[key] ?? vals[key]));
    const gone = (id: string): SyncLink | undefined =>
      this.linksHere(object.ztype, id).find(
        (link) => link.object === name && !listed.has(link.extId) && (!isKnownByName || isAsBefore(link)),
      );
    const before = gone(match?.(this.withId(row, theirs), (id) => gone(id) !== undefined) ?? '');
    if (!before) return;
    const link = { ...before, extId: row.id };
    await store.remove('sync_link', before.id);
    await Promise.all([store.put('sync_link', { ...link, id: linkId(link) }), moveWaiting(this.app, before, link)]);
    await this.noteId(tableName(link.ztype), link, before.extId);
  }

  private withId(row: SourceRow, theirs: Values): Values {
    const { idField } = this.adapter;
    return idField ? { ...theirs, [idField]: row.id } : theirs;
  }

  /** The one-way import of the same system knows the record by this. */
  private async noteId(type: TableName, { zid, extId }: Pair, before = ''): Promise<void> {
    const { app, adapter } = this;
    const record = app.store.get(type, zid);
    if (!adapter.idField || !record || firstText(record, adapter.idField) !== before) return;
    const change = { [adapter.idField]: extId };
    await this.writeFrom(adapter.id, () => app.store.patch(type, zid, change, { actor: 'import', reason: `from ${adapter.label}` }));
  }

  /** Colleagues who read the same system at the same time make one and the same record of a row. */
  private idFor(type: TableName, place: string, theirs: Values): string {
    const prefix = idPrefixes[type] ?? `${type}-`;
    const { claimedOrgId, orgSyncOrgId } = this.app.loadConfig();
    const team = orgSyncOrgId || claimedOrgId;
    if (!team) return newId(prefix, 6);
    const same = JSON.stringify([team, place, displayName(type, theirs)]);
    return prefix + createHash('sha256').update(same).digest('hex').slice(0, 12);
  }

  /** Brings one record in step. Between reading the book and writing to it nothing is awaited. */
  async take(name: string, row: SourceRow, match?: Match, partners?: PartnerIndex): Promise<void> {
    const { store, use } = this.app;
    const object = this.map.objects[name];
    if (!object) return;
    const type = tableName(object.ztype);
    const place = { system: this.adapter.id, object: name, extId: row.id };
    const link = store.get('sync_link', linkId(place));
    const theirs = this.valuesOf(object, row);
    const linked = link && store.get(type, link.zid);
    // A company that becomes a partner, or a partner a company, keeps its id.
    const partnerId = store.get('sync_partner', linkId(place))?.partnerId ?? '';
    const isFree = (id: string): boolean => !this.linksHere(object.ztype, id).length;
    const own = this.idFor(type, linkId(place), theirs);
    const matched = (): string => match?.(this.withId(row, theirs), isFree) ?? (partnerId || (link ? '' : use(heirs)(own)));
    const found = linked ?? store.get(type, matched());
    if (!found) {
      const known = store.get('partner', partnerId)?.id;
      // What the user or a colleague deleted here does not come back.
      if (!known && ((link && !link.hasLeft) || partnerId || use(recordSync).clockGet(object.ztype, own)?.deletedAt)) return;
      // A partner stays one, and is no customer beside that; its people and deals come in under it.
      const partner =
        known ?? partners?.named(firstText(theirs, 'companyName', 'name')) ?? partners?.at(firstText(theirs, 'companyUrl', 'url'));
      if (partner && partner !== known) await store.put('sync_partner', { id: linkId(place), partnerId: partner });
      if (partner) return;
    }
    const pair = { ...place, ztype: object.ztype, zid: found?.id ?? link?.zid ?? own };
    if (found) await this.reconcile(pair, object, found, linked ? link : null, theirs);
    else await this.create(pair, this.withId(row, theirs), row.startedAt);
    if (found && !linked) await this.noteId(type, pair);
    const references = Object.fromEntries(Object.entries(row.fields).filter(([source]) => source in object.references));
    if (!(await this.linkReferences(linkId(pair), references))) this.waiting.push({ id: linkId(pair), references });
  }

  private recordOf(object: string, extId: unknown): SyncLink | null {
    return extId ? this.app.store.get('sync_link', this.placeOf(object, extId)) : null;
  }

  private isHere(object: string, extId: string): boolean {
    const link = this.recordOf(object, extId);
    return link !== null && this.app.store.get(tableName(link.ztype), link.zid) !== null;
  }

  private placeOf(object: string, extId: unknown): string {
    return linkId({ system: this.adapter.id, object, extId: String(extId) });
  }

  /** A row under the app's keys; its first reference to an account is its company. */
  private valuesOf(object: ObjectMap, { fields }: SourceRow): Values {
    const carried = Object.entries(object.fields).filter(([source]) => source in fields);
    const values = Object.fromEntries(carried.map(([source, key]) => [key, ownValue(this.app, object, source, fields[source])]));
    if (object.ztype === 'company') return values;
    // Who became a contact here is no lead again because nobody did the same there.
    if (object.ztype === 'lead' && !isSet(values['converted'])) delete values['converted'];
    const { store } = this.app;
    const references = Object.entries(object.references);
    const accounts = references.flatMap(([source, refTo]) => this.recordOf(refTo, fields[source]) ?? []);
    const partners = references.map(([source, refTo]) => store.get('sync_partner', this.placeOf(refTo, fields[source]))?.partnerId);
    const named = [accounts.find(({ ztype }) => ztype === 'company')?.zid, ...partners];
    const account = named.map((id = '') => store.get('company', id) ?? store.get('partner', id)).find(Boolean);
    if (!account) return values;
    delete values['company'];
    return { ...values, companyId: account.id };
  }

  private write(type: TableName, record: AnyRecord, change: Values): Promise<AnyRecord> {
    const { store } = this.app;
    const account = store.get('company', String(change['companyId'] ?? ''));
    if (account) this.summary.linked += 1;
    const written = { ...record, ...change, ...(account && { company: firstText(account, 'companyName', 'name') }) };
    return this.writeFrom(this.adapter.id, () => store.put(type, written, { actor: 'import', reason: `from ${this.adapter.label}` }));
  }

  private list(outcome: Outcome, { ztype, zid }: Pair): void {
    if (this.items.length >= mostItems) return;
    const name = displayName(ztype, this.app.store.get(tableName(ztype), zid) ?? {});
    this.items.push({ outcome, entityType: ztype, id: zid, name });
  }

  private async create(pair: Pair, theirs: Values, began = ''): Promise<void> {
    const type = tableName(pair.ztype);
    const given = Object.fromEntries(Object.entries(theirs).filter(([, value]) => !isSame(value, '')));
    const site = type === 'company' && !given['companyName'] ? domOf(given['companyUrl']) : '';
    if (site) Object.assign(given, { companyName: _domainBrand(site).brand, _namedBySite: true });
    // Else a deal that took half a year would be as old as this import.
    const startedAt = new Date(began).toJSON();
    const saving = this.write(type, { id: pair.zid, source: this.adapter.label, ...(startedAt && { startedAt }) }, given);
    const stored = this.app.store.get(type, pair.zid);
    await Promise.all([saving, stored && this.remember(pair, null, theirs, stored)]);
    this.summary.created += 1;
    this.list('created', pair);
  }

  /** A record goes by the CRM that it is kept in step with, and not by another one that is read for the first time. */
  private isKeptElsewhere({ ztype, zid }: Pair): boolean {
    return linksOf(this.app, ztype, zid).some(({ system }) => {
      const { push = false, pull = 'manual' } = this.app.store.get('sync_map', `map:${system}`) ?? {};
      return system !== this.adapter.id && (push || pull !== 'manual');
    });
  }

  /** Whose word holds in each field that was changed there. */
  private decide(pair: Pair, object: ObjectMap, ours: AnyRecord, link: SyncLink | null, news: readonly [string, unknown][]): Decision {
    const decision: Decision = { taken: {}, kept: {}, conflicts: [] };
    const isKnownElsewhere = !link && this.isKeptElsewhere(pair);
    for (const [field, theirs] of news) {
      if (isAlike(field, theirs, ours[field])) continue;
      // The name that a company has of its website is nobody's word.
      const isConflict = !isSame(ours[field], link?.vals[field]) && !(field === 'companyName' && isNamedBySite(ours));
      const kept = !isConflict ? 'source' : isKnownElsewhere ? 'local' : (object.authority[field] ?? 'source');
      if (kept === 'source') decision.taken[field] = theirs;
      else decision.kept[field] = ours[field] ?? null;
      if (isConflict) decision.conflicts.push({ field, ours: ours[field] ?? '', theirs, kept });
    }
    return decision;
  }

  private async reconcile(pair: Pair, object: ObjectMap, ours: AnyRecord, link: SyncLink | null, theirs: Values): Promise<void> {
    const { store, now } = this.app;
    const { ztype, zid } = pair;
    const type = tableName(ztype);
    const { vals = {}, readsAs = {} } = link ?? {};
    const news = Object.entries(theirs).filter(
      ([key, value]) => !isSame(value, vals[key]) && !(key in readsAs && isSame(value, readsAs[key])),
    );
    const { taken, kept, conflicts } = this.decide(pair, object, ours, link, news);
    // Whom another CRM has, nobody needs to review any more.
    if (isUnderReview(ours)) taken['_pendingConfirm'] = undefined;
    const at = new Date(now()).toISOString();
    const writes: unknown[] = conflicts.map((one) => store.put('sync_conflict', { id: newId('Conflict-', 6), at, ztype, zid, ...one }));
    this.summary.conflicts += conflicts.length;
    if (!link) this.summary.matched += 1;
    const isChanged = Object.keys(taken).length > 0;
    if (isChanged) {
      const saving = this.write(type, ours, taken);
      // A write that failed must not count as an exchange.
      if (isDeepStrictEqual(store.get(type, zid), ours)) await saving;
      const settled = Object.keys(object.fields).filter((source) => (object.fields[source] ?? '') in taken);
      writes.push(saving, withdraw(this.app, pair, settled));
      this.summary.updated += 1;
    }
    if (this.map.push && link) writes.push(queue(this.app, pair, this.map, kept));
    // Two records that differ when they meet do so by nobody's change: the next one on either side counts.
    const still = link ? Object.fromEntries(Object.keys(kept).map((key) => [key, theirs[key]])) : {};
    const stored = { ...store.get(type, zid), ...still };
    if (news.length || !link) writes.push(this.remember(pair, link, Object.fromEntries(news), stored));
    this.list(isChanged ? 'updated' : 'duplicate', pair);
    await Promise.all(writes);
  }

  private remember(pair: Pair, link: SyncLink | null, theirs: Values, ours: Values): Promise<unknown> {
    return rememberExchange(this.app, { ...link, ...pair }, theirs, ours);
  }

  /** Links a record to those that its references name, and lets go of those they named before. False while one has not come. */
  private async linkReferences(id: string, references: Values): Promise<boolean> {
    const { store } = this.app;
    const link = store.get('sync_link', id);
    if (!link) return true;
    const refs = { ...link.refs };
    let isWhole = true;
    for (const [source, extId] of Object.entries(references)) {
      const target = this.recordOf(this.map.objects[link.object]?.references[source] ?? '', extId);
      const before = refs[source];
      if (extId && !target) isWhole = false;
      // The account of a person or a deal stands in the record itself.
      else if (target?.zid === before || (target?.ztype === 'company' && /^(?:contact|lead|opportunity)$/.test(link.ztype))) continue;
      else {
        delete refs[source];
        if (before && !Object.values(refs).includes(before)) await store.unlink(link.zid, before);
        if (!target) continue;
        refs[source] = target.zid;
        await store.link(link.zid, target.zid);
        if (target.ztype !== 'company' || link.ztype === 'company') this.summary.linked += 1;
      }
    }
    if (!isDeepStrictEqual(refs, link.refs ?? {})) await store.patch('sync_link', id, { refs });
    return isWhole;
  }
}

/**
 * The record that stays after a merge speaks for that of the other one there, too. Where the two differ nobody changed anything,
 * so the next change there is no conflict.
 */
export async function followMergeHere(app: App, type: string, gone: AnyRecord, into: string): Promise<void> {
  const ours: AnyRecord | null = app.store.get(tableName(type), into);
  if (!ours) return;
  const exchanges = linksOf(app, type, into).flatMap((link) => {
    const theirs = Object.entries({ ...link.vals, ...link.readsAs });
    const merged = theirs.filter(([key]) => isSame(link.vals[key], gone[key]) && !isSame(link.vals[key], ours[key]));
    return merged.length ? rememberExchange(app, link, Object.fromEntries(merged), ours) : [];
  });
  await Promise.all(exchanges);
}

/** Notes that both sides agree on the keys of `theirs`, each side in its own form. */
export function rememberExchange({ store, now }: App, link: Pair & Partial<SyncLink>, theirs: Values, ours: Values): Promise<unknown> {
  const [vals, readsAs] = [{ ...link.vals }, { ...link.readsAs }];
  for (const [key, value] of Object.entries(theirs)) {
    vals[key] = ours[key] ?? '';
    if (isSame(value, vals[key])) delete readsAs[key];
    else readsAs[key] = value;
  }
  return store.put('sync_link', { ...link, id: linkId(link), vals, readsAs, syncedAt: new Date(now()).toISOString() });
}
