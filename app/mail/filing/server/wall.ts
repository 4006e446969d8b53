import type { App } from '#core/server/app.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy, watchFields } from '#core/server/perf/table-watch.ts';
import type { Store, Write } from '#core/server/store.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { isTableName, type RecordType } from '#core/shared/records.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { presync } from '#mail/mailbox/shared/account-query.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { _mailAcctSide, hasWorkMailbox, type Side } from '#mail/mailbox/shared/mailbox-side.ts';
import type { MailRow } from '#mail/mailbox/shared/message.ts';
import { _coSideOf, isSide, isWalled, linkFields, madeFromMail, showsIn, sideFields, type OffWork } from '../shared/wall.ts';

export type SideOf = (companyId: string) => Side | '';

/** A hit of the memory's recall, as far as the wall looks at it. */
export interface MemoryHit {
  companyId?: string;
  kind?: string;
  refId?: string;
}

type Linked = { readonly [Field in (typeof linkFields)[number]]?: unknown };

const linkOf = (record: Linked): string => String(linkFields.map((field) => record[field]).find(Boolean));

/** Every side is empty for what stands on both, or is not on file. */
export interface Wall {
  /** The side of one company; for many, take the map. */
  _sideOf: SideOf;
  _wallSideMap(): Promise<SideOf>;
  /** The companies that are not on the work side alone. */
  offWork(): Promise<OffWork>;
  /** Changes whenever a company may have changed its side. */
  version(): number;
  /** Tells the places of the user's own life, the people and deals there, and what is about any of them: they are no work. */
  errands(): Promise<(record: Linked & { id?: string }) => boolean>;
  _zvSideResolver(): Promise<{ coSide: SideOf; mailSide(mail: Partial<MailRow>, dir: 'in' | 'out'): Side | '' }>;
  /** Tells the mail of a mode: that about its accounts, whichever mailbox it came to, and else that of its mailboxes. */
  mailOf(mode: string): Promise<(mail: Partial<MailRow>, dir: 'in' | 'out') => boolean>;
  /** Companies, contacts, deals and leads on one side, which is work unless another is named; other types are not walled. */
  _wallFilter<Row extends { id: string; companyId?: unknown }>(type: string, records: readonly Row[], side?: string): Promise<Row[]>;
  /** Records of any type without those of the user's own life: its places, and what is filed under them. */
  ofWork<Row extends { id: string }>(type: string, records: readonly Row[]): Promise<Row[]>;
  _memWallHits<Hit extends MemoryHit>(hits: readonly Hit[], mode: string): Promise<Hit[]>;
  /** The account of each mail by its id, for `_spaceKeep`. */
  _emailAcctMap(): Promise<{ get(mailId: string): string | undefined }>;
  noteWrite(write: Write): void;
}

/** The indexed fields of a company that can take it off the work side, with the values that do. Most companies have none. */
const offWorkBy = { space: ['life', 'both'], source: madeFromMail, placeKindSet: [1] };
export const sideMarks: string[] = Object.keys(offWorkBy);
const idsAtOnce = 50;

function* inChunks(ids: readonly string[]): Iterable<string[]> {
  for (let from = 0; from < ids.length; from += idsAtOnce) yield ids.slice(from, from + idsAtOnce);
}

/** One column of the records whose indexed field holds one of some values. */
function selectBy(store: Store, table: RecordType, field: string, values: readonly unknown[], column = indexedValue(field)): string[] {
  store.ensureTable(table);
  const sql = `SELECT DISTINCT ${column} AS found FROM ${table} WHERE ${indexedValue(field)} IN (SELECT value FROM json_each(?))`;
  return store.rawAll<{ found: string }>(sql, [JSON.stringify(values)]).map(({ found }) => found);
}

/** The side of each of some companies, as its record and what hangs off it tell. */
function sidesOf(store: Store, ids: readonly string[]): [id: string, side: Side | ''][] {
  const having = (table: RecordType): Set<string> => new Set(selectBy(store, table, 'companyId', ids));
  const [contacts, opps, leads] = [having('contact'), having('opportunity'), having('lead')];
  const rules = store.findLite('email_rule', ['kind', 'companyId']);
  const partners = new Set(rules.flatMap(({ kind, companyId }) => (kind === 'partner' ? companyId : [])));
  return store.findLiteIds('company', sideFields, ids).map((company) => {
    const { id } = company;
    return [id, _coSideOf(company, { contacts: contacts.has(id), opps: opps.has(id), leads: leads.has(id), partner: partners.has(id) })];
  });
}

const partnerSide = (partner: { space?: unknown } | null): Side | '' => _coSideOf(partner && { space: partner.space, isPartner: true });

async function readOffWork(store: Store): Promise<OffWork> {
  const off: OffWork = { life: [], both: [] };
  const place = (id: string, side: Side | ''): void => void (side !== 'work' && off[side || 'both'].push(id));
  const marked = Object.entries(offWorkBy).flatMap(([field, values]) => selectBy(store, 'company', field, values, 'id'));
  await eachInSteps(inChunks([...new Set(marked)]), (ids) => sidesOf(store, ids).forEach(([id, side]) => place(id, side)));
  await eachInSteps(await store.findLiteSoon('partner', ['space']), (partner) => place(partner.id, partnerSide(partner)));
  return off;
}

/** The places of the user's own life, with the people and deals under them. */
async function readOwnLife(store: Store, { life }: OffWork): Promise<ReadonlySet<string>> {
  const own = new Set(life);
  await eachInSteps(inChunks(life), (ids) => {
    for (const table of ['contact', 'opportunity'] as const) for (const id of selectBy(store, table, 'companyId', ids, 'id')) own.add(id);
  });
  return own;
}

async function readSides(store: Store, { life, both }: OffWork): Promise<LargeMap<Side | ''>> {
  const sides = new LargeMap<Side | ''>();
  for (const table of ['company', 'partner'] as const)
    await eachInSteps(await store.findLiteSoon(table, []), ({ id }) => sides.set(id, 'work'));
  await eachInSteps(life, (id) => sides.set(id, 'life'));
  await eachInSteps(both, (id) => sides.set(id, ''));
  return sides;
}

async function accountsOf(mails: readonly IndexedMail[]): Promise<LargeMap<string>> {
  const accounts = new LargeMap<string>();
  await eachInSteps(mails, ({ tbl, id, box, pre }) => {
    if (tbl === 'email_send' || !accounts.has(id)) accounts.set(id, pre ? presync : box);
  });
  return accounts;
}

export function makeWall(app: App): Wall {
  const { store, use } = app;
  const under = ['companyId'];
  const watch = watchFields(store, {
    company: sideFields,
    partner: ['space'],
    contact: under,
    opportunity: under,
    lead: under,
    email_rule: ['kind', ...under],
  });
  const offWork = keptBy(app, 'companies off the work side', watch.version, () => readOffWork(store));
  const sides = keptBy(app, 'sides of companies', watch.version, async () => readSides(store, await offWork()));
  const ownLife = keptBy(app, 'records of the life side', watch.version, async () => readOwnLife(store, await offWork()));
  const accounts = new WeakMap<readonly IndexedMail[], Promise<LargeMap<string>>>();

  async function _wallSideMap(): Promise<SideOf> {
    const byId = await sides();
    return (companyId) => byId.get(companyId) ?? '';
  }
  async function _zvSideResolver(): ReturnType<Wall['_zvSideResolver']> {
    const config = app.loadConfig();
    return { coSide: await _wallSideMap(), mailSide: (mail, dir) => _mailAcctSide(mail, dir, config) };
  }

  async function mailOf(mode: string): ReturnType<Wall['mailOf']> {
    const { coSide, mailSide } = await _zvSideResolver();
    // Who has no mailbox for work works from the private one.
    const hasSides = mode !== 'work' || hasWorkMailbox(app.loadConfig());
    return (mail, dir) => showsIn(coSide(String(mail.companyId ?? '')) || (hasSides ? mailSide(mail, dir) : ''), mode);
  }

  return {
    ...watch,
    _wallSideMap,
    _zvSideResolver,
    mailOf,
    offWork,
    async errands() {
      const own = await ownLife();
      return (record) => own.has(linkOf(record)) || own.has(record.id ?? '');
    },
    async ofWork(type, records) {
      const [own, under] = [await ownLife(), new Set<string>()];
      if (!own.size) return [...records];
      if (type !== 'company' && isTableName(type))
        await eachInSteps(await store.findLiteSoon(type, linkFields), (row) => void (own.has(linkOf(row)) && under.add(row.id)));
      return records.filter(({ id }) => !own.has(id) && !under.has(id));
    },
    _sideOf: (companyId) => sidesOf(store, [companyId])[0]?.[1] ?? partnerSide(store.get('partner', companyId)),
    async _wallFilter(type, records, side) {
      const mode = (side || 'work').toLowerCase();
      if (!isSide(mode) || !isWalled(type) || !records.length) return [...records];
      const sideOf = await _wallSideMap();
      const kept: (typeof records)[number][] = [];
      await eachInSteps(records, (record) => {
        if (record && showsIn(sideOf(type === 'company' ? record.id : String(record.companyId ?? '')), mode)) kept.push(record);
      });
      return kept;
    },
    async _memWallHits(hits, mode) {
      if (!isSide(mode) || !hits.length) return [...hits];
      const [coSide, showsMail] = [await _wallSideMap(), await mailOf(mode)];
      return hits.filter(({ companyId = '', kind, refId = '' }) => {
        const side = coSide(companyId) || (kind === 'corp_journal' || companyId === '__org' ? 'work' : '');
        const mail = !side && (kind === 'email' || kind === 'email_send') && store.get(kind, refId);
        return mail ? showsMail(mail, kind === 'email' ? 'in' : 'out') : showsIn(side, mode);
      });
    },
    async _emailAcctMap() {
      const mails = await use(mailIndex).mails();
      if (!accounts.has(mails)) accounts.set(mails, accountsOf(mails));
      return accounts.get(mails)!;
    },
  };
}
