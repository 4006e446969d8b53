import { z } from 'zod';
import type { Asked } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { _e2eEmailKey } from '#team/sharing/server/door.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import type { Caller } from '../callers.ts';
import { forInstalls, operation, Refusal, type Cloud, type Endpoint, type Readdressed } from '../cloud.ts';
import { isOwnerSecret, ownerReportId, ownersOnly } from './settings.ts';

const path = cloudPaths.transportProxyUrl;
/** A computer that has asked for nothing for so long keeps no record waiting. */
const awayMs = 30 * 86_400_000;

export const recordTables = `
  CREATE TABLE IF NOT EXISTS transport_records (n INTEGER PRIMARY KEY AUTOINCREMENT, toEmail TEXT NOT NULL, record TEXT NOT NULL);
  CREATE INDEX IF NOT EXISTS transport_records_to ON transport_records (toEmail);
  CREATE INDEX IF NOT EXISTS transport_told_owner ON transport_records (record ->> 'fromInstallId')
    WHERE record ->> 'kind' IN ('usage_report', 'registration');
  -- The addresses that a computer had before: who knows its user by one of them is told.
  CREATE TABLE IF NOT EXISTS transport_moved (
    email TEXT NOT NULL, installId TEXT NOT NULL, was TEXT NOT NULL, PRIMARY KEY (email, installId, was));
  -- Computers that are done with a record which another one of the same person has still to take.
  CREATE TABLE IF NOT EXISTS transport_taken (n INTEGER NOT NULL, installId TEXT NOT NULL, PRIMARY KEY (n, installId)) WITHOUT ROWID;`;
/** What an install told the owner of itself; the statement is given its id first. */
export const toldOwner: string = "record ->> 'fromInstallId' = ? AND record ->> 'kind' IN ('usage_report', 'registration')";
/** As many reports as the owner's install takes in at a time: thousands of installs may have told of weeks. */
const mostReports = 2000;
export const largestRecord: number = 24 * 1024 * 1024;
/** Files may wait by the hundred: what goes beyond this follows with the next pull. */
const largestAnswer = largestRecord;

const short = z.string().min(1).max(320);
type Addressed = { toEmail: string; kind: string };
export const addressed: z.ZodType<Addressed> = z.looseObject({ id: short, kind: short, toEmail: short.transform(plainAddress) });

/** Notes a new address, and brings what waits at the old one unless another computer still reads there. */
export function followAddress({ db }: Cloud, { from, to, installId }: Readdressed): void {
  db.prepare('INSERT OR IGNORE INTO transport_moved VALUES (?, ?, ?)').run(to, installId, from);
  db.prepare(
    `UPDATE transport_records SET toEmail = @to, record = json_set(record, '$.toEmail', @to) WHERE toEmail = @from
      AND NOT EXISTS (SELECT 1 FROM transport_keys WHERE addressKey = @key AND NOT isDevice AND installId <> @installId)`,
  ).run({ from, to, installId, key: _e2eEmailKey(from) });
}
/** An address that somebody verifies is theirs from now on, whoever had it. */
export function takeAddress({ db }: Cloud, email: string): void {
  db.prepare('DELETE FROM transport_moved WHERE was = ?').run(email);
}
/** An address with those that its reader verified since: whoever knows them by it means these too. */
export function sinceMoved({ db }: Cloud, email: string): string[] {
  return [email, ...(db.prepare('SELECT email FROM transport_moved WHERE was = ?').pluck().all(email) as string[])];
}
export function hasLeft({ db }: Cloud, { email, installId }: Caller): boolean {
  return db.prepare('SELECT 1 FROM transport_moved WHERE was = ? AND installId = ?').get(email, installId) !== undefined;
}
/** The addresses that the caller had before, and those that another computer of theirs has by now. */
function othersOf(cloud: Cloud, { email, installId }: Caller): { fromWas?: string[]; fromNow?: string[] } {
  const former = cloud.db.prepare('SELECT was FROM transport_moved WHERE email = ? AND installId = ?');
  const [was, now] = [former.pluck().all(email, installId) as string[], sinceMoved(cloud, email).slice(1)];
  // What the caller itself claims is always replaced.
  return { fromWas: was.length ? was : undefined, fromNow: now.length ? now : undefined } as { fromWas?: string[]; fromNow?: string[] };
}

/** Keys sort by age, as those of the database do. */
export const keyOf = (n: number | bigint): string => `r${String(n).padStart(12, '0')}`;
export const numberOf = (key: string): number => Number(/^r(\d{12})$/.exec(key)?.[1] ?? -1);

export function keepRecord({ db }: Cloud, record: Addressed): string {
  return keyOf(
    db.prepare('INSERT INTO transport_records (toEmail, record) VALUES (?, ?)').run(record.toEmail, JSON.stringify(record)).lastInsertRowid,
  );
}

interface Pull {
  address?: string;
  ownerSecret?: string;
  except?: string[];
}

/** Installs report each half hour, and only the last report of a day counts: the others need not wait for an owner who is away. Who verified another address names an install id that may be somebody else's. */
function keepLastOfDay(cloud: Cloud, record: Addressed & { fromInstallId: string; fromEmail: string }): string {
  const day = new Date(cloud.now()).toISOString().slice(0, 10);
  const earlier = `DELETE FROM transport_records WHERE ${toldOwner} AND toEmail = ? AND record ->> 'fromEmail' = ? AND record ->> 'kind' = ?
    AND record ->> 'toldOn' = ?`;
  cloud.db.prepare(earlier).run(record.fromInstallId, record.toEmail, record.fromEmail, record.kind, day);
  return keepRecord(cloud, { ...record, toldOn: day } as Addressed);
}

function push({ record }: { record: Addressed }, cloud: Cloud, caller: Caller): object {
  const stamped = { ...record, fromEmail: caller.email, fromInstallId: caller.installId, ...othersOf(cloud, caller) };
  const isForOwner = record.toEmail === plainAddress(ownerReportId(cloud));
  return { ok: true, key: isForOwner ? keepLastOfDay(cloud, stamped) : keepRecord(cloud, stamped) };
}

function pull({ address: given, ownerSecret, except = [] }: Pull, cloud: Cloud, caller: Caller, asked: Asked): object {
  const { db } = cloud;
  const address = plainAddress(given) || caller.email;
  const isOwner = address === plainAddress(ownerReportId(cloud));
  if (isOwner) ownersOnly(ownerSecret, cloud, asked);
  else if (address !== caller.email) throw new Refusal(403, 'These records are not addressed to you.');
  const waiting = db
    .prepare<[string, string, string, number], { n: number; record: string }>(
      `SELECT n, record FROM transport_records WHERE toEmail = ? AND n NOT IN (SELECT value FROM json_each(?))
        AND n NOT IN (SELECT n FROM transport_taken WHERE installId = ?) ORDER BY n LIMIT ?`,
    )
    .iterate(address, JSON.stringify(except.map(numberOf)), caller.installId, isOwner ? mostReports : -1);
  const records: object[] = [];
  let size = 0;
  for (const { n, record } of waiting) {
    size += record.length;
    if (records.length && size > largestAnswer) return { ok: true, records, more: true };
    records.push({ ...JSON.parse(record), _k: keyOf(n) });
  }
  return { ok: true, records };
}

/** Takes records off one computer's list, and lets go of what every computer of the address has taken that could open it: one person may read on two of them. */
function release(keys: readonly string[], { db, now }: Cloud, { email, installId }: Caller): number {
  const take = `INSERT OR IGNORE INTO transport_taken
    SELECT n, ? FROM transport_records WHERE toEmail = ? AND n IN (SELECT value FROM json_each(?))`;
  const done = `DELETE FROM transport_records AS sent WHERE toEmail = @email AND n IN (SELECT n FROM transport_taken) AND NOT EXISTS (
      SELECT 1 FROM transport_keys AS reader WHERE addressKey = @addressKey AND NOT isDevice AND at > @since
        AND coalesce(record ->> 'toInstallId', '') IN ('', reader.installId)
        AND (json_type(record, '$.e2e.ks') IS NULL OR reader.installId IN (SELECT key FROM json_each(record, '$.e2e.ks')))
        AND NOT EXISTS (SELECT 1 FROM transport_taken AS taken WHERE taken.n = sent.n AND taken.installId = reader.installId)
    ) RETURNING n`;
  return db.transaction(() => {
    const taken = db.prepare(take).run(installId, email, JSON.stringify(keys.map(numberOf)));
    const since = new Date(now() - awayMs).toISOString();
    const gone = db
      .prepare(done)
      .pluck()
      .all({ email, addressKey: _e2eEmailKey(email), since });
    db.prepare('DELETE FROM transport_taken WHERE n IN (SELECT value FROM json_each(?))').run(JSON.stringify(gone));
    return taken.changes;
  })();
}

export const records: Endpoint[] = [
  forInstalls(operation(path, 'push', { maxBytes: largestRecord }), { record: addressed }, push),
  forInstalls(
    operation(path, 'pull'),
    { address: z.string().optional(), ownerSecret: z.string().optional(), except: z.array(z.string()).optional() },
    pull,
  ),
  forInstalls(
    operation(path, 'ack'),
    { keys: z.array(z.string()).max(500), ownerSecret: z.string().optional() },
    ({ keys, ownerSecret }, cloud, caller, asked) => {
      const released = release(keys, cloud, caller);
      if (!isOwnerSecret(ownerSecret, cloud, asked)) return { ok: true, deleted: released };
      const remove = cloud.db.prepare('DELETE FROM transport_records WHERE toEmail = ? AND n IN (SELECT value FROM json_each(?))');
      const reports = remove.run(plainAddress(ownerReportId(cloud)), JSON.stringify(keys.map(numberOf)));
      return { ok: true, deleted: released + reports.changes };
    },
  ),
];
