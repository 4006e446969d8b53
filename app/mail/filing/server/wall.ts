import type { App } from '#core/server/app.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps, filterInSteps } from '#core/server/pause.ts';
import { isTouched, keptBy, keptInStep, watchTables, type Follower } from '#core/server/perf/table-watch.ts';
import type { Store, Write } from '#core/server/store.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { isTableName, type RecordType } from '#core/shared/records.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { presync } from '#mail/mailbox/shared/account-query.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { _mailAcctSide, hasWorkMailbox, type Side } from '#mail/mailbox/shared/mailbox-side.ts';
import type { MailRow } from '#mail/mailbox/shared/message.ts';
import { isSide, isWalled, showsIn } from '../shared/sides.ts';
import { _coSideOf, linkFields, madeFromMail, sideAmong, sideFields, type OffWork, type Sided } from '../shared/wall.ts';

export type SideOf = (companyId: string) => Side | '';

/** A hit of the memory's recall, as far as the wall looks at it. */
export interface MemoryHit {
  companyId?: string;
  kind?: string;
  refId?: string;
}

type Linked = { readonly [Field in (typeof linkFields)[number] | 'space']?: unknown };

function linkOf(record: Linked): string {
  for (const field of linkFields) if (record[field]) return String(record[field]);
  return '';
}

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
const isMarked = ({ space, source, placeKindSet }: Sided): boolean => Boolean(space || placeKindSet || madeFromMail.includes(source));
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

const accountTables = ['company', 'partner'] as const;

/** Tells whether an account is on file. Each is looked up once, when it is first asked for: few are, of a large book. */
function followAccounts(store: Store): Follower<(id: string) => boolean> {
  const known = new Map<string, boolean>();
  return {
    async read() {
      accountTables.forEach((table) => store.ensureTable(table));
      const found = store.sidePrepare(accountTables.map((table) => `SELECT 1 FROM ${table} WHERE id = ?`).join(' UNION ALL '));
      return (id) => {
        const isKnown = known.get(id) ?? found.all(id, id).length > 0;
        known.set(id, isKnown);
        return isKnown;
      };
    },
    follow: ({ record: { id } }) => known.delete(id),
  };
}

const under = ['companyId'];
const watched: { readonly [Type in RecordType]?: readonly string[] } = {
  company: sideFields,
  partner: ['space'],
  contact: under,
  opportunity: under,
  lead: under,
  email_rule: ['kind', ...under],
};

/** Whether a company may have changed its side, or what hangs off one that is not on the work side. */
function movesSides(store: Store, write: Write): boolean {
  const fields = watched[write.table as RecordType] ?? [];
  if (!isTouched(write, fields)) return false;
  // Most accounts are work whatever hangs off them, and a busy book gets people and deals all day.
  const accounts = [write.record, write.previous].map((one) => String(one?.['companyId'] ?? ''));
  return fields !== under || accounts.some((id) => isMarked(store.get('company', id) ?? store.get('partner', id) ?? {}));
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
  const { version, noteWrite } = watchTables(store, Object.keys(watched) as RecordType[], (write) => movesSides(store, write));
  const offWork = keptBy(app, 'companies off the work side', version, () => readOffWork(store));
  /** Takes whatever is not on file for work. */
  const sides = keptBy(app, 'sides of companies', version, async () => sideAmong(await offWork()));
  const onFile = keptInStep(app, 'accounts on file', accountTables, () => followAccounts(store));
  const ownLife = keptBy(app, 'records of the life side', version, async () => readOwnLife(store, await offWork()));
  const accounts = new WeakMap<readonly IndexedMail[], Promise<LargeMap<string>>>();

  async function _wallSideMap(): Promise<SideOf> {
    const [sideOf, isOnFile] = [await sides(), await onFile.now()];
    return (companyId) => {
      const side = sideOf(companyId);
      return side !== 'work' || isOnFile(companyId) ? side : '';
    };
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
    version,
    noteWrite(write) {
      noteWrite(write);
      onFile.noteWrite(write);
    },
    _wallSideMap,
    _zvSideResolver,
    mailOf,
    offWork,
    async errands() {
      const own = await ownLife();
      // A task for nobody keeps to the side on which it was made.
      return (record) => own.has(linkOf(record)) || own.has(record.id ?? '') || (record.space === 'life' && !linkOf(record));
    },
    async ofWork(type, records) {
      const [own, under] = [await ownLife(), new Set<string>()];
      if (!own.size) return [...records];
      // People are told by their company alone, and those are known.
      if (type !== 'company' && type !== 'contact' && isTableName(type))
        await eachInSteps(await store.findLiteSoon(type, linkFields), (row) => void (own.has(linkOf(row)) && under.add(row.id)));
      return filterInSteps(records, ({ id }) => !own.has(id) && !under.has(id));
    },
    _sideOf: (companyId) => sidesOf(store, [companyId])[0]?.[1] ?? partnerSide(store.get('partner', companyId)),
    async _wallFilter(type, records, side) {
      const mode = (side || 'work').toLowerCase();
      if (!isSide(mode) || !isWalled(type) || !records.length) return [...records];
      const { life } = await offWork();
      // At work all shows that is not of the user's own life, on file or not.
      if (mode === 'work' && !life.length) return records.filter(Boolean);
      const inLife = new Set(life);
      const sideOf = mode === 'work' ? undefined : await _wallSideMap();
      const isHere = (account: string): boolean => (sideOf ? showsIn(sideOf(account), mode) : !inLife.has(account));
      return filterInSteps(records, (record) => record && isHere(type === 'company' ? record.id : String(record.companyId ?? '')));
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
