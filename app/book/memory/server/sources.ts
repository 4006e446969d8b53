import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import type { Config } from '#core/shared/config.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { accountIdOf, accountWith, isLostNote } from '#book/companies/server/door.ts';
import { orgShelf } from '#book/documents/shared/document.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { called, nameIndex, type Names } from '#book/search/server/door.ts';
import { mailFiling, mailIndex } from '#mail/mailbox/server/door.ts';
import { _mailHappened, directionOf, timeOf, type AnyMail, type MailTable } from '#mail/mailbox/shared/message.ts';
import { ownOrg, type MemoryKind, type Tags } from '../shared/memory.ts';
import { fieldsText } from '../shared/passages.ts';
import { bodyOf, newWordsOf } from './mail-words.ts';
import { memoryTable } from './table.ts';

/** A record as memory reads it; one without text is left out. */
export interface Entry {
  tags: Tags;
  text: string;
}

/** The records of one kind. */
export interface Source {
  /** The ids of those written, or put on another account, at or after a time of the store's; of all, for an empty one. */
  idsSince(at: string): AsyncIterable<string> | Iterable<string>;
  /** Null for one that is gone, or must not be remembered. */
  read(id: string): Entry | null;
  /** Which of these ids have no record any more. */
  gone(ids: string[]): string[];
}

/** Of one record: a book would crowd out everything else. */
const longestText = 200_000;
const page = 200;

const lines = (...texts: unknown[]): string => texts.filter(Boolean).join('\n');

export function orgExtras({ aiPersona = {} }: Config): AnyRecord[] {
  const said = [
    ['Value proposition', firstText(aiPersona, 'valueProp', 'valueProposition')],
    ['Target customer', firstText(aiPersona, 'targetCustomer')],
    ['Industry', firstText(aiPersona, 'industry')],
  ];
  const persona = {
    id: 'persona',
    title: 'What we sell and to whom',
    text: lines(...said.map(([label, value]) => value && `${label}: ${value}`)),
  };
  const library = (aiPersona.knowledgeLibrary ?? []).map((entry, at) => ({
    id: `kl${at}`,
    title: entry?.label || 'Knowledge',
    text: (entry?.enabled !== false && entry?.content) || '',
  }));
  return [persona, ...library].filter(({ text }) => text.trim());
}

/** What teammates told of their work and have not taken back. */
export function teamRows(rows: readonly AnyRecord[], ownInstall: string): AnyRecord[] {
  const isRetraction = (row: AnyRecord): boolean => row['kind'] === 'note_retract';
  const withdrawn = new Set(rows.filter(isRetraction).flatMap((row) => Object(row['payload']).eids ?? []));
  return rows.filter(
    (row) =>
      row['installId'] &&
      row['installId'] !== ownInstall &&
      !isRetraction(row) &&
      !withdrawn.has(row['eid']) &&
      (row['side'] || 'work') === 'work',
  );
}

/** A teammate's entry names what it is about, and the account, which has another id there. */
function withAccount(names: Names, entry: AnyRecord): AnyRecord {
  const about = Object(entry['entityRef']) as object;
  const company = firstText(about, 'company');
  const account = called(names, company).find(({ type }) => type === 'company');
  const date = new Date(Number(entry['t']) || 0).toISOString();
  return { ...entry, title: firstText(about, 'name'), company, companyId: account?.id ?? '', date };
}

type Words = Pick<Tags, 'title'> & { text: string; date?: string; companyId?: string };

/** The account of a record, or of the one that it is filed on. */
export function accountOf({ store }: App, record: AnyRecord): string {
  return record['entityType'] === orgShelf.entityType ? ownOrg : accountIdOf(store, record);
}

/** What the app sent comes back with the mailbox, and would be remembered twice. */
function isOwnCopy({ store }: App, { messageId = '' }: AnyMail): boolean {
  const name = messageId.replace(/[<>]/g, '').trim();
  if (!name) return false;
  const sends = store.rawAll<{ id: string }>(`SELECT id FROM email_send WHERE ${indexedValue('messageId')} IN (?, ?)`, [name, `<${name}>`]);
  return sends.some(({ id }) => bodyOf(store.get('email_send', id) ?? { id }));
}

async function mailReader(app: App, table: MailTable): Promise<(mail: AnyRecord) => Words | null> {
  const filing = app.use(mailFiling);
  const context = await filing._mailCtxCached(app.loadConfig());
  app.store.ensureTable('email_send');
  return (record) => {
    const mail = record as AnyMail;
    if (mail.inboxHidden || mail.deletedAt || !_mailHappened(mail) || (table === 'email' && isOwnCopy(app, mail))) return null;
    const words = newWordsOf(app, mail);
    const named = context.maps.byId.has(mail.companyId ?? '') ? mail : { ...mail, companyId: '' };
    const companyId = filing._mailResolveCompanyMemo(named, directionOf(mail, table), context);
    const head = lines(mail.subject, mail.from && `From: ${mail.from}`, mail.to && `To: ${mail.to}`);
    return { title: mail.subject ?? '', date: timeOf(mail), companyId, text: words.trim() && `${head}\n\n${words}` };
  };
}

/** A new account, person or rule puts mail on another account without a write to it. */
async function* refiledMail({ use }: App, table: MailTable): AsyncIterable<string> {
  for (const { tbl, id, acct } of await use(mailIndex).mails()) {
    if (tbl !== table) continue;
    const [passage] = use(memoryTable).lightRows(table, id);
    if (passage && passage.companyId !== acct) yield id;
    await pause();
  }
}

function wordsOf(kind: MemoryKind, record: AnyRecord): Words {
  const text = (...fields: string[]): string => firstText(record, ...fields);
  const title = text('title', 'subject');
  switch (kind) {
    case 'note':
      return { title, text: text('text', 'content', 'body') };
    case 'transcript':
      return { title, text: lines(text('summary'), text('text')) };
    case 'clip':
      return { title: title || text('url'), date: text('capturedAt'), text: text('text', 'content', 'selection', 'excerpt') };
    case 'document':
      return { title: text('filename', 'name', 'title'), date: text('uploadedAt'), text: text('extractedText') };
    case 'org':
      return { title, companyId: ownOrg, text: text('text') };
    case 'corp_journal':
      return { title: title || firstText(Object(record['payload']), 'title'), text: fieldsText(Object(record['payload'])) };
    case 'product':
    case 'competitor':
      return { title: displayName(kind, record), companyId: ownOrg, text: fieldsText(record) };
    case 'company':
      return { title: displayName(kind, record), companyId: record.id, text: fieldsText(record) };
    default:
      return { title: text('name', 'title') || displayName(kind, record), text: fieldsText(record) };
  }
}

function entryOf(app: App, kind: MemoryKind, record: AnyRecord, words: Words | null): Entry | null {
  if (!words?.text.trim() || (kind === 'note' && isLostNote(app.store, record))) return null;
  const companyId = words.companyId ?? accountOf(app, record);
  const account = kind === 'company' ? displayName(kind, record) : accountWith(app.store, companyId)?.name;
  const company = companyId === ownOrg ? 'your organization' : (account ?? firstText(record, 'company', 'companyName'));
  const date = words.date || firstText(record, 'date', 'at', 'createdAt');
  return {
    tags: { kind, refId: record.id, title: words.title.slice(0, 200), date, companyId, company },
    text: words.text.slice(0, longestText),
  };
}

/** Mail and what teammates told stay as they were written. */
export const isRewritten = (kind: string): kind is MemoryKind => !['email', 'email_send', 'corp_journal'].includes(kind);

/** A record that people rewrite, as it reads now: the index learns of it with the next build. Null when it is gone. */
export function entryNow(app: App, kind: MemoryKind, id: string): Entry | null {
  const record = kind === 'org' ? orgExtras(app.loadConfig()).find((one) => one.id === id) : app.store.get(tableName(kind), id);
  return record ? entryOf(app, kind, record, wordsOf(kind, record)) : null;
}

/** Few records, which are all read each time: whether one counts may depend on another. */
function listSource(app: App, kind: MemoryKind, records: AnyRecord[]): Source {
  const byId = new Map(records.map((record) => [record.id, record]));
  return {
    idsSince: () => byId.keys(),
    read: (id) => entryOf(app, kind, byId.get(id)!, wordsOf(kind, byId.get(id)!)),
    gone: (ids) => ids.filter((id) => !byId.has(id)),
  };
}

/** Throws for a kind whose records can't be read. */
export async function sourceOf(app: App, kind: MemoryKind): Promise<Source> {
  const { store } = app;
  if (kind === 'org') return listSource(app, kind, orgExtras(app.loadConfig()));
  const table = tableName(kind);
  if (kind === 'corp_journal') {
    const names = await app.use(nameIndex)();
    const told = teamRows(await store.find(table), app.loadConfig().installId ?? '');
    return listSource(
      app,
      kind,
      told.map((entry) => withAccount(names, entry)),
    );
  }

  store.ensureTable(table);
  // The same index that the full-text search reads a table's writes by.
  store.sideExec(`CREATE INDEX IF NOT EXISTS "_fts_${table}" ON "${table}" (updated_at, id)`);
  const next = store.sidePrepare<{ at: string; id: string }>(
    `SELECT updated_at AS at, id FROM "${table}" WHERE (updated_at, id) > (:at, :id) ORDER BY updated_at, id LIMIT ${page}`,
  );
  const missing = store.sidePrepare<{ id: string }>(
    `SELECT wanted.value AS id FROM json_each(?) AS wanted WHERE NOT EXISTS (SELECT 1 FROM "${table}" AS kept WHERE kept.id = wanted.value)`,
  );
  const mails = kind === 'email' || kind === 'email_send' ? kind : undefined;
  const words = mails ? await mailReader(app, mails) : wordsOf.bind(null, kind);
  return {
    async *idsSince(at) {
      for (let rows = next.all({ at, id: '' }); rows.length; rows = next.all(rows.at(-1))) {
        yield* rows.map(({ id }) => id);
        await pause();
      }
      if (at && mails) yield* refiledMail(app, mails);
    },
    read(id) {
      const record = store.get(table, id);
      return record && entryOf(app, kind, record, words(record));
    },
    gone: (ids) => missing.all(JSON.stringify(ids)).map(({ id }) => id),
  };
}
