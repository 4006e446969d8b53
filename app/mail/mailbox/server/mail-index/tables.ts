import type { Store } from '#core/server/store.ts';
import { plainAddress } from '../../shared/account-query.ts';
import type { IndexedMail } from '../../shared/inbox-lists.ts';
import type { MailTable } from '../../shared/message.ts';

// The side tables of the mail index, and every statement on them.

/** Raise it with every change of the tables or of what `describe` answers: the index is then made anew. */
const schema = '7';

export interface KeptMail extends IndexedMail {
  /** Changes with every field of the record that the answers depend on. */
  sig: string;
  /** Its place in its table, given once. */
  ord: number;
}
export interface WrittenMail {
  row: KeptMail;
  addrs: string[];
  /** For a mail that went out: to whom, and when in milliseconds. */
  outTo: string[];
  outT: number;
}
export type MailKey = Pick<IndexedMail, 'tbl' | 'id'>;
export interface Scope {
  acct: string;
  contacts: Iterable<string>;
  addrs: Iterable<string>;
}
/** `a` marks a mail that is filed under the account itself. */
export type InScope = Pick<IndexedMail, 'tbl' | 'id' | 'at' | 'gone'> & { a?: 1 };

export const keyOf = ({ tbl, id }: MailKey): string => `${tbl}\u0001${id}`;

const columns =
  'tbl id acct dir at addr msgid irt gone sig contact bk bd bat bun bok box pre pty pat pok ord tri imp drf snt acc root folder flag archived done subject who'.split(
    ' ',
  );
const numbers = new Set('gone bun bok pre pok ord tri imp drf snt archived done'.split(' '));
/** A bucket and a party count a mail at its own time and in its own direction, so these are written but never read back. */
const sameAs: Record<string, string> = { bd: 'dir', bat: 'at', pat: 'at' };
export const keptFields = columns.filter((column) => !sameAs[column]) as (keyof KeptMail)[];

const definitions = `
  CREATE TABLE IF NOT EXISTS _mx_meta (k TEXT PRIMARY KEY, v TEXT) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS _mx_mail (${columns.map((column) => `${column} ${numbers.has(column) ? 'INTEGER' : 'TEXT'}`).join(', ')}, UNIQUE (tbl, id));
  CREATE INDEX IF NOT EXISTS _mx_mail_acct ON _mx_mail (acct);
  CREATE INDEX IF NOT EXISTS _mx_mail_contact ON _mx_mail (contact);
  CREATE INDEX IF NOT EXISTS _mx_mail_msgid ON _mx_mail (msgid);
  CREATE TABLE IF NOT EXISTS _mx_addr (addr TEXT, tbl TEXT, id TEXT, PRIMARY KEY (tbl, id, addr)) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS _mx_addr_addr ON _mx_addr (addr);
  CREATE TABLE IF NOT EXISTS _mx_to (addr TEXT, tbl TEXT, id TEXT, t INTEGER, PRIMARY KEY (tbl, id, addr)) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS _mx_to_addr ON _mx_to (addr, t)`;
const tableNames = ['_mx_meta', '_mx_mail', '_mx_addr', '_mx_to'];
const listed = '(SELECT value FROM json_each(?))';
const rowsAtOnce = 100;

export interface IndexTables {
  size(): number;
  /** Every row, a few hundred at a time. */
  pages(): Iterable<KeptMail[]>;
  /** The filing signature of the last completed fill. */
  signature(): string;
  sign(signature: string): void;
  /** The stamp of all that the rows were worked out from, as it was when they last were current. */
  stamp(): string;
  setStamp(stamp: string): void;
  /** In one transaction. */
  write(batch: readonly WrittenMail[], dead: readonly MailKey[]): void;
  /** Every address that stands on a mail, a thousand at a time. */
  addresses(): Iterable<string[]>;
  /** What a record's page counts as its mail, hidden and deleted mail included. */
  idsScope(scope: Scope): InScope[];
  /** Those of some Message-IDs that a row of `email_send` carries. */
  sendMsgIds(ids: Iterable<string>): string[];
  /** When the user last wrote to each of some addresses; one that was never written to is absent. */
  lastOut(addrs: Iterable<string>): Map<string, number>;
}

function storedSchema(store: Store): string | undefined {
  try {
    return store.sidePrepare<{ v: string }>(`SELECT v FROM _mx_meta WHERE k = 'schema'`).all()[0]?.v;
  } catch {
    return undefined;
  }
}

/** Makes the tables ready; those of another schema are dropped first. */
export function ensure(store: Store): IndexTables {
  if (storedSchema(store) !== schema) store.sideExec(tableNames.map((table) => `DROP TABLE IF EXISTS ${table}`).join(';'));
  store.sideExec(definitions);
  const setMeta = store.sidePrepare('INSERT OR REPLACE INTO _mx_meta VALUES (?, ?)');
  const meta = store.sidePrepare<{ v: string }>('SELECT v FROM _mx_meta WHERE k = ?');
  setMeta.run('schema', schema);

  const changeable = columns.filter((column) => !['tbl', 'id', 'ord'].includes(column));
  const upsert = store.sidePrepare(
    `INSERT INTO _mx_mail VALUES (${columns.map((column) => `@${sameAs[column] ?? column}`).join(', ')})
     ON CONFLICT (tbl, id) DO UPDATE SET ${changeable.map((column) => `${column} = excluded.${column}`).join(', ')}`,
  );
  const remover = (table: string): { run(tbl: MailTable, id: string): unknown } =>
    store.sidePrepare(`DELETE FROM ${table} WHERE tbl = ? AND id = ?`);
  const removeMail = remover('_mx_mail');
  const removeAddresses = [remover('_mx_addr'), remover('_mx_to')];
  const addAddress = store.sidePrepare('INSERT OR IGNORE INTO _mx_addr VALUES (?, ?, ?)');
  const addRecipient = store.sidePrepare('INSERT OR IGNORE INTO _mx_to VALUES (?, ?, ?, ?)');

  /** A query on a list of values, which it takes trimmed, each once. */
  function among<Row>(sql: string): (values: Iterable<string>) => Row[] {
    const statement = store.sidePrepare<Row>(sql);
    return (values) => statement.all(JSON.stringify([...new Set([...values].map((value) => value.trim()))].filter(Boolean)));
  }
  const scoped = 'SELECT m.tbl, m.id, m.at, m.gone';
  const filedUnder = among<InScope>(`${scoped}, 1 AS a FROM _mx_mail m WHERE acct IN ${listed}`);
  const ofContacts = among<InScope>(`${scoped} FROM _mx_mail m WHERE contact IN ${listed}`);
  const carrying = among<InScope>(`${scoped} FROM _mx_addr a JOIN _mx_mail m USING (tbl, id) WHERE a.addr IN ${listed}`);
  const sentWith = among<{ msgid: string }>(`SELECT DISTINCT msgid FROM _mx_mail WHERE +tbl = 'email_send' AND msgid IN ${listed}`);
  const writtenTo = among<{ addr: string; t: number }>(`SELECT addr, max(t) AS t FROM _mx_to WHERE addr IN ${listed} GROUP BY addr`);

  return {
    size: () => store.sidePrepare<{ n: number }>('SELECT count(*) AS n FROM _mx_mail').all()[0]!.n,
    *pages() {
      const [{ last }] = store.sidePrepare('SELECT max(rowid) AS last FROM _mx_mail').all() as [{ last: number | null }];
      const page = store.sidePrepare<KeptMail>(`SELECT ${keptFields.join(', ')} FROM _mx_mail WHERE rowid > ? AND rowid <= ?`);
      for (let from = 0; from < (last ?? 0); from += rowsAtOnce) yield page.all(from, from + rowsAtOnce);
    },
    *addresses() {
      const next = store.sidePrepare<{ addr: string }>('SELECT DISTINCT addr FROM _mx_addr WHERE addr > ? ORDER BY addr LIMIT 1000');
      for (let some = next.all(''); some.length; some = next.all(some.at(-1)!.addr)) yield some.map(({ addr }) => addr);
    },
    signature: () => meta.all('ctx')[0]?.v ?? '',
    sign: (signature) => void setMeta.run('ctx', signature),
    stamp: () => meta.all('stamp')[0]?.v ?? '',
    setStamp: (stamp) => void setMeta.run('stamp', stamp),
    write(batch, dead) {
      store.sideTransaction(() => {
        for (const { row, addrs, outTo, outT } of batch) {
          upsert.run(row);
          for (const remove of removeAddresses) remove.run(row.tbl, row.id);
          for (const address of addrs) addAddress.run(address, row.tbl, row.id);
          for (const address of outTo) addRecipient.run(address, row.tbl, row.id, outT);
        }
        for (const { tbl, id } of dead) for (const remove of [removeMail, ...removeAddresses]) remove.run(tbl, id);
      });
    },
    idsScope({ acct, contacts, addrs }) {
      // Of a mail that is found twice the last entry stands, which is the one with the mark.
      const found = [...ofContacts(contacts), ...carrying([...addrs].map(plainAddress)), ...filedUnder([acct])];
      return [...new Map(found.map((mail) => [keyOf(mail), mail])).values()];
    },
    sendMsgIds: (ids) => sentWith(ids).map(({ msgid }) => msgid),
    lastOut: (addrs) => new Map(writtenTo([...addrs].map(plainAddress)).map(({ addr, t }) => [addr, t])),
  };
}
