import { appendFileSync, existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isBehindTheScenes } from '#core/server/pause.ts';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { keptBy, watchTables } from '#core/server/perf/table-watch.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { Store, Write } from '#core/server/store.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { IndexedMail } from '../../shared/inbox-lists.ts';
import type { Email, EmailSend, MailTable } from '../../shared/message.ts';
import { describeSafely } from './describe.ts';
import { mailTables, makeMailIndex, newestFirst, type Filled, type Group, type MailIndex } from './mail-index.ts';
import { makeMoved } from './moved.ts';
import { makeShadows, since, type Shadows } from './shadows.ts';
import { filingFields, eachMail, leanMails, makeIndexContexts, messageIdForms, type IndexContext } from './sources.ts';
import { ensure, keyOf, type MailKey } from './tables.ts';

// Keeps the mail index in step with the mail, and lets nobody read it while it is behind. Three marker files beside the
// database switch it: `mail-index.on` builds it, `mail-index.read` lets screens read it, `mail-index.triage` Reply Triage.

/** The mail that the index counts as a record's. A key is the table, U+0001 and the id. */
export interface ReadSet {
  has(key: string): boolean;
  size: number;
  /** The ids in `email_send`, and in `email`. */
  send: string[];
  sync: string[];
  /** The keys of what is filed under the record itself. */
  acct: ReadonlySet<string>;
  /** What the index knows of each. */
  mails: IndexedMail[];
}
export interface TriageRows {
  inbox: Email[];
  /** For each sender of an imported reply a made-up row that tells when the user last wrote to them, then those replies. */
  impSends: EmailSend[];
  drfRows: EmailSend[];
  ownRows: { accountEmail: string }[];
}

/** Null always means: work the answer out from the mail itself. */
export interface MailIndexReaders extends Shadows {
  /** Builds or refreshes the index, and now and then checks it. */
  _mxTick(): Promise<void>;
  /** The groups of the list of companies and of people; each is worked out when it is asked for. */
  _mxInboxRead(): Promise<{ bk(): Promise<Group[]>; pt(): Promise<Group[]> } | null>;
  _mxTriageRead(): Promise<TriageRows | null>;
  /** `accId` is empty for a person or a deal, under which no mail is filed. */
  _mxReadSet(accId: string, emailSet: Iterable<string>, idSet: Iterable<string>): Promise<ReadSet | null>;
  /** Every mail of both tables, drafts and deleted ones too, the newest first: from the index, else worked out. Shared: change none. */
  mails(): Promise<readonly IndexedMail[]>;
  /** The same, never from the index. */
  walk(): Promise<readonly IndexedMail[]>;
}
export interface IndexKeeper extends MailIndexReaders {
  /** The context that mail is filed by now. */
  context(): Promise<IndexContext>;
  start(): void;
  noteWrite(write: Write): void;
}
export const indexKeeper: Service<IndexKeeper> = service('keeper of the mail index');

const tickEveryMs = 60_000;
/** The first screen stands by then. */
const firstTickMs = 5000;
/** Once nothing was written for so long the index catches up, so that the next start finds it current. */
const calmMs = 2000;
/** The log names no more fields of one change. */
const mostLogged = 40;
const checkEveryMs = 10 * 60_000;
const switchKeptMs = 5000;
const walkKeptMs = 60_000;

export function makeIndexKeeper(app: App): IndexKeeper {
  const { store } = app;
  const isMarked = (name: string): boolean => existsSync(join(store.folder, `mail-index.${name}`));
  const log = makeLog(app);
  const contexts = makeIndexContexts(app);
  const madeFrom = [...mailTables, ...(Object.keys(filingFields) as (keyof typeof filingFields)[])];
  /** Moves only for writes that came by no hook: the others are known by what they wrote. */
  const unheard = watchTables(store, madeFrom, () => false);
  const written = makeWritten(store);
  const moved = makeMoved(store);
  const isCaughtUp = (): boolean => written.isEmpty() && moved.isEmpty();
  const stampNow = (): string => [...mailTables.map((table) => store.tableVersion(table)), contexts.stamp()].join('.');
  const storedStamp = (): string => `${store.stampOf(madeFrom)} ${contexts.settings()}`;
  const counts = { inbox: 0, triage: 0, pages: 0, behind: 0 };

  let index: MailIndex<IndexContext> | undefined;
  /** What the rows stand for; absent while a fill runs. */
  let filled: { unheard: number; settings: string } | undefined;
  let lastWrite: Promise<unknown> = Promise.resolve();
  /** Those that run or wait for their turn. */
  let passes = 0;
  let ticking: Promise<void> | undefined;
  let updating: Promise<Filled | 'current' | null> | undefined;
  let takingUp: Promise<void> | undefined;
  /** The versions of the tables for which the stored rows were last marked as current. */
  let marked = '';
  let checked = { at: -Infinity, stamp: '' };
  let readSwitch = { at: -Infinity, isOn: false };
  let writtenAt = 0;
  let waitsForCalm = false;

  /** The index is written by one pass at a time. */
  function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    passes += 1;
    const done = lastWrite.then(work).finally(() => (passes -= 1));
    lastWrite = done.catch(() => {});
    return done;
  }

  /** What was written after the rows were last current, as the log tells it; null where it doesn't tell enough. */
  async function lateWrites(mark: string): Promise<Write[] | null> {
    const [settings, since = ''] = mark.split('\t');
    const rows = settings === contexts.settings() ? await store.writesSince(since, madeFrom) : null;
    const writes: Write[] = [];
    for (const { action, entityType: table, entityId, actor, changes } of rows ?? []) {
      const isMail = table === 'email';
      const record = (store.get(table as MailTable, entityId) as AnyRecord | null) ?? (isMail ? { id: entityId } : null);
      // Of what was deleted the log keeps no field, and of a long change not every one. A mail needs none.
      if (!isMail && (!record || action === 'delete' || (action === 'update' && changes.length >= mostLogged))) return null;
      const before = Object.fromEntries(changes.map(({ k, from }) => [k, from]));
      writes.push({
        action,
        table,
        record: record!,
        actor,
        ...(action === 'update' && { previous: { ...record!, ...before, id: entityId } }),
      });
    }
    return rows && writes;
  }
  const markNow = (): string => `${contexts.settings()}\t${store.markOf(madeFrom)}`;

  /** After a start the stored rows are current but for what was written since they last were. */
  function takeUp(): Promise<void> {
    return (takingUp ??= inTurn(async () => {
      if (filled || !isMarked('on')) return;
      index ??= build();
      const [stamp = '', mark = ''] = index.stamp().split('\n');
      const late = stamp === storedStamp() ? [] : await lateWrites(mark);
      if (!late) return;
      const standsFor = { unheard: unheard.version(), settings: contexts.settings() };
      // The check of the run before holds as well.
      checked = { at: app.now(), stamp: stampNow() };
      written.clear();
      moved.clear();
      await index.load();
      for (const write of late) [written, moved].forEach((noted) => noted.note(write));
      filled = standsFor;
    }));
  }

  /** Marks the rows as current, for the next start. */
  function markCurrent(of: MailIndex<IndexContext>): void {
    const versions = madeFrom.map((table) => store.tableVersion(table)).join('.') + contexts.settings();
    const isCurrent = !passes && isCaughtUp() && filled?.unheard === unheard.version() && filled.settings === contexts.settings();
    if (!isCurrent || marked === versions) return;
    of.setStamp(`${storedStamp()}\n${markNow()}`);
    marked = versions;
  }

  /** Catches up on what was written since the last fill. Null where that is not enough and a fill is due. */
  async function catchUp(): Promise<Filled | 'current' | null> {
    await takeUp();
    if (!filled) return null;
    return inTurn(async () => {
      if (!index || filled?.unheard !== unheard.version() || filled.settings !== contexts.settings()) return null;
      if (isCaughtUp()) return 'current';
      if (!isMarked('on')) return null;
      try {
        const marks = await moved.take();
        if (marks) return await index.catchUp(await written.take(), marks, await contexts.now());
        filled = undefined;
        return null;
      } catch (error) {
        filled = undefined;
        throw error;
      }
    });
  }

  function fill(of: MailIndex<IndexContext>): Promise<Filled | null> {
    filled = undefined;
    return inTurn(async () => {
      // Taken before the pass, so that what is written during it is caught afterwards.
      const standsFor = { unheard: unheard.version(), settings: contexts.settings() };
      written.clear();
      moved.clear();
      const result = await of.fill();
      if ('busy' in result) return null;
      filled = standsFor;
      return result;
    });
  }

  function update(of: MailIndex<IndexContext>): Promise<Filled | 'current' | null> {
    updating ??= catchUp()
      .then((done) => done ?? fill(of))
      .finally(() => (updating = undefined));
    return updating;
  }

  function build(): MailIndex<IndexContext> {
    const began = performance.now();
    const built = makeMailIndex({
      sql: ensure(store),
      eachMail: (table, work, ids) => eachMail(store, table, work, ids),
      context: contexts.now,
      describe: describeSafely,
    });
    log(`started: tables ready in ${since(began)} ms, ${built.size()} rows kept from before`);
    return built;
  }

  /** A book in which nothing was written since the last check is not read again. */
  async function checkWhenDue(of: MailIndex<IndexContext>, stamp: string): Promise<void> {
    if (app.now() - checked.at <= checkEveryMs || checked.stamp === stamp) return;
    checked = { at: app.now(), stamp };
    const { rows, same, differ, missing, extra, examples, settled, ms } = await of.check();
    const verdict = settled && stamp === stampNow() ? '  ** MISSED CHANGE **' : '  (changes arrived during the check)';
    const ending = differ + missing + extra ? `${verdict} ${JSON.stringify(examples.slice(0, 5))}` : '';
    log(`check: ${rows} messages, ${same} same, ${differ} differ, ${missing} missing, ${extra} extra, ${ms} ms${ending}`);
  }

  async function tick(): Promise<void> {
    if (!isMarked('on')) return;
    index ??= build();
    const stamp = stampNow();
    const result = await update(index);
    if (result && result !== 'current' && (result.changed || result.removed || result.all)) {
      const { rows, changed, removed, all, ms } = result;
      log(
        `fill: ${rows} messages, ${changed} written, ${removed} removed${all ? ' (filing changed: all worked out again)' : ''}, ${ms} ms`,
      );
    }
    markCurrent(index);
    await checkWhenDue(index, stamp);
  }
  const failed = (error: Error): void => app.log(`[mail-index] ${error.stack}`);
  const _mxTick = (): Promise<void> =>
    (ticking ??= tick()
      .catch(failed)
      .finally(() => (ticking = undefined)));

  function waitForCalm(): void {
    waitsForCalm = true;
    app.after('the mail index', calmMs, async () => {
      if (performance.now() - writtenAt < calmMs) return waitForCalm();
      waitsForCalm = false;
      if (index && (await catchUp())) markCurrent(index);
      else await _mxTick();
    });
  }

  /** The index, once it has proved to be current. One that is behind is brought up to date for the next request. */
  async function current(): Promise<MailIndex<IndexContext> | undefined> {
    if (await catchUp().catch(failed)) return index;
    counts.behind += index ? 1 : 0;
    app.after('the mail index', 0, _mxTick);
    return undefined;
  }
  /** For readers of all mail. To fill an index that has its rows takes less than to work everything out beside it. */
  async function updated(): Promise<MailIndex<IndexContext> | undefined> {
    const now = await readable();
    if (now || !readSwitch.isOn || !index?.size()) return now;
    await update(index).catch(failed);
    return (await catchUp().catch(failed)) ? index : undefined;
  }
  /** Who is on a mail does not depend on the filing: a reader that asks only that need not wait for a new context. */
  async function readable(needsFiling = true): Promise<MailIndex<IndexContext> | undefined> {
    if (app.now() - readSwitch.at >= switchKeptMs) readSwitch = { at: app.now(), isOn: isMarked('read') };
    if (!readSwitch.isOn) return undefined;
    return !needsFiling && !passes && filled?.unheard === unheard.version() && written.isEmpty() ? index : current();
  }

  const walk = keptBy(app, 'walk over all mail', stampNow, async () => describeAll(store, await contexts.now()), walkKeptMs);

  return {
    ...makeShadows(app, log, { current, filled: () => filled && index }),
    _mxTick,
    walk,
    context: contexts.now,
    mails: async () => (await updated())?.mails() ?? walk(),
    async _mxInboxRead() {
      const from = await readable();
      if (!from) return null;
      if ((counts.inbox += 1) % 20 === 1) {
        const began = performance.now();
        const groups = `${(await from.bucketGroups()).length} bucket groups, ${(await from.partyGroups()).length} party groups`;
        log(`inbox from the index: ${groups} in ${since(began)} ms (${counts.inbox} since start)`);
      }
      return { bk: from.bucketGroups, pt: from.partyGroups };
    },
    async _mxTriageRead() {
      const from = isMarked('triage') && (await readable());
      if (!from) return null;
      const { rows, line } = await triageRows(store, from);
      if ((counts.triage += 1) <= 3 || counts.triage % 20 === 1) log(`triage from the index: ${line} (${counts.triage} since start)`);
      return rows;
    },
    async _mxReadSet(accId, emailSet, idSet) {
      const from = await readable(accId !== '');
      if (!from) return null;
      const began = performance.now();
      const found = from.idsScope({ acct: accId, addrs: emailSet, contacts: idSet });
      const keys = new Set(found.map(keyOf));
      const idsIn = (table: MailTable): string[] => found.filter(({ tbl }) => tbl === table).map(({ id }) => id);
      // A job that goes through all accounts would fill the log.
      if (!isBehindTheScenes() && (counts.pages += 1) % 25 === 1) {
        const served = `${counts.pages} pages served from the index since start, ${counts.behind} the old way because the index was behind`;
        log(`read ${accId || 'people'}: ${keys.size} messages named in ${since(began)} ms (${served})`);
      }
      const mails = found.flatMap((key) => from.get(key) ?? []);
      const acct = new Set(found.filter(({ a }) => a).map(keyOf));
      return { has: (key) => keys.has(key), size: keys.size, send: idsIn('email_send'), sync: idsIn('email'), acct, mails };
    },
    noteWrite(write) {
      contexts.noteWrite(write);
      unheard.noteWrite(write);
      if (!index) return;
      written.note(write);
      moved.note(write);
      writtenAt = performance.now();
      if (!isCaughtUp() && !waitsForCalm) waitForCalm();
    },
    start() {
      switchOnOnce(store.folder);
      app.after('the mail index', firstTickMs, _mxTick);
      app.every('the mail index', tickEveryMs, _mxTick);
    },
  };
}

/** A book gets its markers once: whoever removes one has switched that off for good. */
function switchOnOnce(folder: string): void {
  if (existsSync(join(folder, 'mail-index.offered'))) return;
  for (const name of ['on', 'read', 'offered']) writeFileSync(join(folder, `mail-index.${name}`), '');
}

/** Beyond this, the older half of the log goes. */
const mostLogBytes = 1_000_000;

function trimLog(path: string): void {
  if (statSync(path).size <= mostLogBytes) return;
  const text = readFileSync(path, 'utf8');
  writeFileSync(path, text.slice(text.indexOf('\n', text.length / 2) + 1), { mode: 0o600 });
}

function makeLog({ log, store, now }: App): (line: string) => void {
  const path = join(store.folder, 'mail-index.log');
  return (line) => {
    log(`[mail-index] ${line}`);
    try {
      appendFileSync(path, `${new Date(now()).toISOString()} ${line}\n`, { mode: 0o600 });
      trimLog(path);
    } catch {
      // The server's own log has the line.
    }
  };
}

/** The mails written since the index last looked. */
function makeWritten(store: Store): { note(write: Write): void; isEmpty(): boolean; clear(): void; take(): Promise<MailKey[]> } {
  const keys = new Map<string, MailKey>();
  /** Of own sends: whether their synced copies are listed depends on them. */
  const messageIds = new Set<string>();
  const clear = (): void => [keys, messageIds].forEach((noted) => noted.clear());
  return {
    note({ table: tbl, record, previous }) {
      if (tbl !== 'email' && tbl !== 'email_send') return;
      keys.set(keyOf({ tbl, id: record.id }), { tbl, id: record.id });
      if (tbl === 'email') return;
      for (const form of [record['messageId'], previous?.['messageId']].flatMap(messageIdForms)) messageIds.add(form);
    },
    isEmpty: () => keys.size === 0,
    clear,
    async take() {
      const [taken, messageId] = [new Map(keys), [...messageIds]];
      clear();
      for (const { id } of await store.findAny('email', { messageId })) taken.set(keyOf({ tbl: 'email', id }), { tbl: 'email', id });
      return [...taken.values()];
    },
  };
}

async function describeAll(store: Store, context: IndexContext): Promise<IndexedMail[]> {
  const mails: IndexedMail[] = [];
  for (const table of mailTables) await eachMail(store, table, (mail) => mails.push(describeSafely(mail, table, context)));
  return sortInSteps(mails, newestFirst);
}

async function triageRows(store: Store, index: MailIndex<IndexContext>): Promise<{ rows: TriageRows; line: string }> {
  const began = performance.now();
  const laps: string[] = [];
  async function timed<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
    const from = performance.now();
    const result = await work();
    laps.push(`${name} ${Math.round(performance.now() - from)}`);
    return result;
  }
  const { tri, imp, drf, accs } = await timed('ids', index.triage);
  const inbox = await timed('received', () => leanMails(store, 'email', tri));
  const imported = await timed('imported', () => leanMails(store, 'email_send', imp));
  const drfRows = await timed('drafts', () => leanMails(store, 'email_send', drf));
  const senders = imported.map(({ from, fromAddr, contactEmail }) => firstAddress(from || fromAddr || contactEmail || ''));
  const answered = [...index.lastOut(senders)].map(([to, at]) => ({ id: '', status: 'sent', sentAt: new Date(at).toISOString(), to }));
  return {
    rows: { inbox, impSends: [...answered, ...imported], drfRows, ownRows: accs.map((accountEmail) => ({ accountEmail })) },
    line: `${inbox.length} received, ${imported.length} imported, ${drfRows.length} drafts in ${since(began)} ms [${laps.join(', ')}]`,
  };
}
