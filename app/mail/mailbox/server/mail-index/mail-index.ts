import { hash } from 'node:crypto';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { Mailboxed } from '../../shared/account-query.ts';
import type { IndexedMail } from '../../shared/inbox-lists.ts';
import type { MailTable } from '../../shared/message.ts';
import { addressesOn, longestSortKey, recipientsOf } from './describe.ts';
import type { Marks } from './moved.ts';
import type { SourceMail } from './sources.ts';
import { keptFields, keyOf, type IndexTables, type KeptMail, type MailKey, type WrittenMail } from './tables.ts';

export const mailTables: readonly MailTable[] = ['email', 'email_send'];

/** The index knows nothing of filing: it stores what `describe` says, and compares only the context's signature. */
export interface IndexOptions<Context extends { sig: string }> {
  sql: IndexTables;
  /** Does something with each mail of a table in its order, or with those of them that have these ids. */
  eachMail(table: MailTable, work: (mail: SourceMail) => void, ids?: readonly string[]): Promise<void>;
  context(): Promise<Context>;
  describe(mail: SourceMail, table: MailTable, context: Context): IndexedMail;
}

export interface Filled {
  rows: number;
  changed: number;
  removed: number;
  /** The filing had changed, so every mail was worked out again. */
  all: boolean;
  ms: number;
}
export interface Checked {
  rows: number;
  same: number;
  differ: number;
  missing: number;
  extra: number;
  examples: object[];
  /** The index was filled under the filing that holds now. */
  settled: boolean;
  ms: number;
}
/** Mails of one bucket or party that have direction and mailbox in common. */
export interface Group extends Mailboxed {
  bk: string;
  bd: 'in' | 'out';
  n: number;
  un: number;
  last: string;
}

export interface MailIndex<Context> extends Pick<IndexTables, 'size' | 'idsScope' | 'sendMsgIds' | 'lastOut' | 'stamp' | 'setStamp'> {
  /** Takes the stored rows into memory. */
  load(): Promise<void>;
  /** Brings every row up to date. */
  fill(): Promise<Filled | { busy: true }>;
  /** Brings these rows up to date, whose mail was written, and those of mail that these marks stand on. Never while a fill runs. */
  catchUp(written: readonly MailKey[], moved: Marks, context: Context): Promise<Filled>;
  /** Works every mail out again and compares; writes nothing. */
  check(): Promise<Checked>;
  /** The filing signature of the last completed fill. */
  signature(): string;
  get(key: MailKey): IndexedMail | undefined;
  /** Every row, the newest first. */
  mails(): Promise<readonly KeptMail[]>;
  bucketGroups(): Promise<Group[]>;
  partyGroups(): Promise<Group[]>;
  /** The ids of received mails, imported replies and drafts in the order of their tables, and the mailboxes that mail arrived in. */
  triage(): Promise<Record<'tri' | 'imp' | 'drf' | 'accs', string[]>>;
}

/** A transaction of more would hold the server for too long. */
const batchSize = 80;
const mostExamples = 10;
const addressesAtOnce = 50;
const answers = keptFields.filter((field) => field !== 'sig' && field !== 'ord') as (keyof IndexedMail)[];

const signatureOf = (mail: SourceMail): string => hash('sha1', JSON.stringify(mail), 'base64url').slice(0, 12);
const differences = (a: IndexedMail, b: IndexedMail): (keyof IndexedMail)[] => answers.filter((field) => a[field] !== b[field]);

/** Whether an address is at one of these domains, or below one. */
function isBelow(address: string, domains: ReadonlySet<string>): boolean {
  for (let at = address.lastIndexOf('@'); at >= 0; at = address.indexOf('.', at + 1)) if (domains.has(address.slice(at + 1))) return true;
  return false;
}

export function newestFirst(a: Pick<IndexedMail, 'at' | 'id'>, b: typeof a): number {
  if (a.at !== b.at) return a.at > b.at ? -1 : 1;
  return a.id < b.id ? -1 : 1;
}

export function makeMailIndex<Context extends { sig: string }>({
  sql,
  eachMail,
  context,
  describe,
}: IndexOptions<Context>): MailIndex<Context> {
  const kept = makeKeptRows();
  let loading: Promise<void> | undefined;
  let signature = sql.signature();
  let isFilling = false;

  function load(): Promise<void> {
    return (loading ??= eachInSteps(sql.pages(), (page) => page.forEach(kept.set)));
  }

  /** Rows are kept only once they are committed. */
  function write(batch: WrittenMail[], dead: MailKey[] = []): void {
    if (!batch.length && !dead.length) return;
    sql.write(batch, dead);
    for (const { row } of batch) kept.set(row);
    for (const key of dead) kept.remove(key);
  }

  function rowOf(mail: SourceMail, described: IndexedMail, sig: string): WrittenMail {
    const row = { ...described, sig, ord: kept.get(described)?.ord ?? kept.nextOrd(described.tbl) };
    const outT = row.dir === 'out' && !row.drf ? Math.max(0, Date.parse(row.at) || 0) : 0;
    return { row, addrs: addressesOn(mail), outT, outTo: outT ? recipientsOf(mail) : [] };
  }

  /** The mails with one of these addresses or domains on them, those whose subject names a company, and those marked themselves. */
  async function markedBy({ addresses, domains, isNamed, mails }: Marks): Promise<MailKey[]> {
    const found = new Map(mails.map((key) => [keyOf(key), key]));
    const wanted = [...addresses];
    if (domains.size) await eachInSteps(sql.addresses(), (some) => wanted.push(...some.filter((address) => isBelow(address, domains))));
    for (let from = 0; from < wanted.length; from += addressesAtOnce) {
      for (const key of sql.idsScope({ acct: '', contacts: [], addrs: wanted.slice(from, from + addressesAtOnce) }))
        found.set(keyOf(key), key);
      await pause();
    }
    await eachInSteps<KeptMail>(isNamed ? kept.all() : [], (mail) => {
      const subject = mail.subject.toLowerCase();
      // Of a long one only the beginning is kept.
      if (subject.length >= longestSortKey || isNamed?.(subject)) found.set(keyOf(mail), mail);
    });
    return [...found.values()];
  }

  /**
   * Writes what changed, among all mails or `only` some; a kept row that it does not meet is no longer there. `anew` works
   * out mails that were not written, too.
   */
  async function pass(now: Context, anew: boolean, only?: readonly MailKey[]): Promise<Filled> {
    const began = performance.now();
    const counts = { rows: 0, changed: 0, removed: 0 };
    const seen = new LargeMap<true>();
    const batch: WrittenMail[] = [];
    for (const tbl of mailTables) {
      const ids = only?.filter((key) => key.tbl === tbl).map(({ id }) => id);
      const bringUpToDate = (mail: SourceMail): void => {
        counts.rows += 1;
        seen.set(keyOf({ tbl, id: mail.id }), true);
        const before = kept.get({ tbl, id: mail.id });
        const sig = signatureOf(mail);
        if (before?.sig === sig && !anew) return;
        const described = describe(mail, tbl, now);
        if (before?.sig === sig && !differences(before, described).length) return;
        counts.changed += 1;
        if (batch.push(rowOf(mail, described, sig)) === batchSize) write(batch.splice(0));
      };
      await eachMail(tbl, bringUpToDate, ids);
    }
    write(batch);
    const dead: MailKey[] = [];
    await eachInSteps<MailKey>(only ?? kept.all(), (key) => {
      if (seen.has(keyOf(key)) || !kept.get(key)) return;
      counts.removed += 1;
      if (dead.push(key) === batchSize) write([], dead.splice(0));
    });
    write([], dead);
    return { ...counts, all: anew && !only, ms: Math.round(performance.now() - began) };
  }

  async function fill(): Promise<Filled | { busy: true }> {
    if (isFilling) return { busy: true };
    isFilling = true;
    try {
      await load();
      const now = await context();
      const all = now.sig !== signature;
      // Should the pass break off, its rows are of neither filing.
      if (all) sql.sign((signature = ''));
      const filled = await pass(now, all);
      if (all) sql.sign((signature = now.sig));
      return filled;
    } finally {
      isFilling = false;
    }
  }

  async function check(): Promise<Checked> {
    const began = performance.now();
    await load();
    const now = await context();
    const found = { rows: 0, same: 0, differ: 0, missing: 0, examples: [] as object[] };
    for (const tbl of mailTables) {
      await eachMail(tbl, (mail) => {
        found.rows += 1;
        const before = kept.get({ tbl, id: mail.id });
        if (!before) return void (found.missing += 1);
        const described = describe(mail, tbl, now);
        const differing = differences(before, described);
        found[differing.length ? 'differ' : 'same'] += 1;
        if (!differing.length || found.examples.length === mostExamples) return;
        found.examples.push({ tbl, id: mail.id, ...example(before, described, differing), changedRow: before.sig !== signatureOf(mail) });
      });
    }
    const extra = Math.max(0, kept.size() - found.same - found.differ);
    return { ...found, extra, settled: now.sig === signature, ms: Math.round(performance.now() - began) };
  }

  return {
    size: sql.size,
    idsScope: sql.idsScope,
    sendMsgIds: sql.sendMsgIds,
    lastOut: sql.lastOut,
    stamp: sql.stamp,
    setStamp: sql.setStamp,
    load,
    fill,
    async catchUp(written, moved, now) {
      const marked = await markedBy(moved);
      const isNew = now.sig !== signature;
      if (isNew) sql.sign((signature = ''));
      const filled = await pass(now, marked.length > 0, [...written, ...marked]);
      if (isNew) sql.sign((signature = now.sig));
      return filled;
    },
    check,
    signature: () => signature,
    get: kept.get,
    mails: kept.sorted,
    bucketGroups: kept.derived((mails) => groupsOf(mails, (mail) => (mail.bok ? mail.bk : ''))),
    partyGroups: kept.derived((mails) => groupsOf(mails, (mail) => (mail.pok ? mail.pty : ''))),
    triage: kept.derived(triageOf),
  };
}

/** Names the fields that differ, but of their values only keys: a log holds no subjects. */
function example(kept: IndexedMail, now: IndexedMail, fields: string[]): object {
  if (kept.acct !== now.acct) return { kept: kept.acct, now: now.acct };
  return kept.bk === now.bk ? { fields } : { keptBucket: kept.bk, nowBucket: now.bk };
}

/** `mails` stand newest first, so a group's first mail is its latest. */
async function groupsOf(mails: readonly IndexedMail[], keyOfGroup: (mail: IndexedMail) => string): Promise<Group[]> {
  const byKey = new LargeMap<Group[]>();
  const groups: Group[] = [];
  await eachInSteps(mails, (mail) => {
    const bk = keyOfGroup(mail);
    if (!bk) return;
    const { dir, box, pre } = mail;
    const ofKey = byKey.get(bk) ?? [];
    let group = ofKey.find((one) => one.bd === dir && one.box === box && one.pre === pre);
    if (!group) {
      groups.push((group = { bk, bd: dir, box, pre, n: 0, un: 0, last: mail.at }));
      byKey.set(bk, [...ofKey, group]);
    }
    group.n += 1;
    group.un += mail.bun;
  });
  return groups;
}

async function triageOf(mails: readonly KeptMail[]): ReturnType<MailIndex<never>['triage']> {
  const idsWith = async (mark: 'tri' | 'imp' | 'drf'): Promise<string[]> => {
    const marked = mails.filter((mail) => mail[mark]);
    return (await sortInSteps(marked, (a, b) => a.ord - b.ord)).map(({ id }) => id);
  };
  const accs = [...new Set(mails.map(({ acc }) => acc))].filter(Boolean);
  return { tri: await idsWith('tri'), imp: await idsWith('imp'), drf: await idsWith('drf'), accs };
}

interface KeptRows {
  get(key: MailKey): KeptMail | undefined;
  set(row: KeptMail): void;
  remove(key: MailKey): void;
  size(): number;
  all(): Iterable<KeptMail>;
  nextOrd(table: MailTable): number;
  sorted(): Promise<readonly KeptMail[]>;
  /** What `derive` makes of the sorted rows, made again only after one of them changed. */
  derived<Value>(derive: (mails: readonly KeptMail[]) => Promise<Value>): () => Promise<Value>;
}

/** The fields whose texts many rows have in common. */
const inCommon = ['tbl', 'dir', 'acct', 'addr', 'contact', 'bk', 'box', 'pty', 'acc', 'who'] as const;

/** The rows of the index in memory. A row is never changed, only replaced, so a list that was given out stays as it is. */
function makeKeptRows(): KeptRows {
  const byId = { email: new LargeMap<KeptMail>(), email_send: new LargeMap<KeptMail>() };
  const topOrd = { email: -1, email_send: -1 };
  const texts = new LargeMap<string>();
  let size = 0;
  let sorted: Promise<readonly KeptMail[]> = Promise.resolve([]);
  /** What came and went since the rows were sorted. */
  let added = new Set<KeptMail>();
  let dropped = new Set<KeptMail>();

  /** One copy of each text that many rows have in common. */
  function shared(text: string): string {
    const known = texts.get(text);
    if (known === undefined) texts.set(text, text);
    return known ?? text;
  }
  function remove({ tbl, id }: MailKey): void {
    const row = byId[tbl].get(id);
    if (!row) return;
    byId[tbl].delete(id);
    size -= 1;
    if (!added.delete(row)) dropped.add(row);
  }
  function sortedNow(): Promise<readonly KeptMail[]> {
    if (!added.size && !dropped.size) return sorted;
    const [come, gone] = [[...added], dropped];
    [added, dropped] = [new Set(), new Set()];
    return (sorted = sorted.then((before) => resorted(before, come, gone)));
  }
  return {
    get: ({ tbl, id }) => byId[tbl].get(id),
    set(given) {
      const row = { ...given };
      const fields = row as unknown as Record<(typeof inCommon)[number], string>;
      for (const field of inCommon) fields[field] = shared(fields[field]);
      remove(row);
      byId[row.tbl].set(row.id, row);
      topOrd[row.tbl] = Math.max(topOrd[row.tbl], row.ord);
      size += 1;
      added.add(row);
    },
    remove,
    size: () => size,
    *all() {
      for (const table of mailTables) for (const [, row] of byId[table]) yield row;
    },
    nextOrd: (table) => (topOrd[table] += 1),
    sorted: sortedNow,
    derived<Value>(derive: (mails: readonly KeptMail[]) => Promise<Value>) {
      let made: { from: unknown; value: Promise<Value> } | undefined;
      return () => {
        const from = sortedNow();
        if (made?.from !== from) made = { from, value: from.then(derive) };
        return made.value;
      };
    },
  };
}

/** One mail marked read must not sort fifty thousand: what came is sorted alone and merged in. */
async function resorted(before: readonly KeptMail[], come: KeptMail[], gone: ReadonlySet<KeptMail>): Promise<KeptMail[]> {
  const fresh = await sortInSteps(come, newestFirst);
  const merged: KeptMail[] = [];
  let next = 0;
  for (const [at, row] of before.entries()) {
    if (at % 4096 === 0) await pause();
    if (gone.has(row)) continue;
    while (next < fresh.length && newestFirst(fresh[next]!, row) < 0) merged.push(fresh[next++]!);
    merged.push(row);
  }
  return merged.concat(fresh.slice(next));
}
