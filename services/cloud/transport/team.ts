// What the members of an organization send one another, sealed: its journal, its records, and who must not be written to.
import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
import type { TeamItem } from '#team/sync/shared/streams.ts';
import type { Caller } from '../callers.ts';
import { forInstalls, operation, Refusal, type Cloud, type Endpoint, type Limits } from '../cloud.ts';
import { activeMember } from '../organization/index.ts';
import { keyOf, numberOf } from './records.ts';

export const teamTables = `
  CREATE TABLE IF NOT EXISTS transport_team (
    n INTEGER PRIMARY KEY AUTOINCREMENT, orgId TEXT NOT NULL, stream TEXT NOT NULL, installId TEXT NOT NULL, id TEXT NOT NULL,
    t INTEGER NOT NULL, ct TEXT NOT NULL, UNIQUE (orgId, stream, installId, id));
  CREATE INDEX IF NOT EXISTS transport_team_stream ON transport_team (orgId, stream, n);
  CREATE TABLE IF NOT EXISTS transport_stops (
    n INTEGER PRIMARY KEY AUTOINCREMENT, orgId TEXT NOT NULL, k TEXT NOT NULL, v TEXT NOT NULL, UNIQUE (orgId, k));`;

const largestPush = 16 * 1024 * 1024;
const mostItems = 500;
const pageChars = 4 * 1024 * 1024;

const orgId = z.string().max(100);
const stream = z.enum(['journal', 'records']);
const after = z.string().max(20);
const item = z.object({ id: z.string().min(1).max(500), t: z.number(), ct: z.string() });

const at = (op: string, limits?: Limits) => operation(cloudPaths.transportProxyUrl, op, limits);

/** The sender is stamped, and what was sent before is not kept twice. */
function push(sent: { orgId: string; stream: string; items: z.infer<typeof item>[] }, cloud: Cloud, caller: Caller): object {
  activeMember(cloud, sent.orgId, caller);
  const isOwn = ({ id }: { id: string }): boolean => sent.stream !== 'journal' || id.startsWith(`${caller.installId}:`);
  if (!sent.items.every(isOwn)) throw new Refusal(403, 'A journal holds only its own install’s entries.');
  const keep = cloud.db.prepare(
    'INSERT OR IGNORE INTO transport_team (orgId, stream, installId, id, t, ct) VALUES (@orgId, @stream, @installId, @id, @t, @ct)',
  );
  const { orgId: org, stream: name, items } = sent;
  cloud.db.transaction(() => {
    for (const each of items) keep.run({ ...each, orgId: org, stream: name, installId: caller.installId });
  })();
  return { ok: true, kept: items.length };
}

/** Removes the caller's own items by their names, and those of a record up to a time: who has read them keeps them, who joins later finds none. */
function withdraw(sent: { orgId: string; stream: string; names: string[]; before: string }, cloud: Cloud, caller: Caller): object {
  activeMember(cloud, sent.orgId, caller);
  const remove = cloud.db.prepare(
    `DELETE FROM transport_team WHERE orgId = @orgId AND stream = @stream AND installId = @installId
     AND (id = @name OR (id >= @name || '@2' AND id < @name || '@' || @before))`,
  );
  const { names, ...of } = sent;
  cloud.db.transaction(() => {
    for (const name of names) remove.run({ ...of, installId: caller.installId, name });
  })();
  return { ok: true };
}

/** Whether an item of the caller's is here: one that is not went with a backup that was put back. */
function holds(sent: { orgId: string; stream: string; id: string }, cloud: Cloud, caller: Caller): object {
  activeMember(cloud, sent.orgId, caller);
  const found = cloud.db.prepare(
    'SELECT 1 FROM transport_team WHERE orgId = @orgId AND stream = @stream AND installId = @installId AND id = @id',
  );
  return { ok: true, holds: Boolean(found.get({ ...sent, installId: caller.installId })) };
}

/** A page of what came after a place in the stream, the oldest first; the last one is empty. */
function pull(sent: { orgId: string; stream: string; after: string }, cloud: Cloud, caller: Caller): object {
  activeMember(cloud, sent.orgId, caller);
  const rows = cloud.db
    .prepare<[string, string, number], Omit<TeamItem, 'key'> & { n: number }>(
      `SELECT n, installId, id, t, ct FROM transport_team WHERE orgId = ? AND stream = ? AND n > ? ORDER BY n LIMIT ${mostItems}`,
    )
    .iterate(sent.orgId, sent.stream, numberOf(sent.after));
  const items: TeamItem[] = [];
  let chars = 0;
  for (const { n, ...each } of rows) {
    items.push({ key: keyOf(n), ...each });
    chars += each.ct.length;
    if (chars > pageChars) break;
  }
  return { ok: true, items };
}

function setStop(sent: { orgId: string; k: string; v: string }, cloud: Cloud, caller: Caller): object {
  activeMember(cloud, sent.orgId, caller);
  cloud.db.prepare('INSERT OR REPLACE INTO transport_stops (orgId, k, v) VALUES (@orgId, @k, @v)').run(sent);
  return { ok: true };
}

function listStops(sent: { orgId: string; after: string }, cloud: Cloud, caller: Caller): object {
  activeMember(cloud, sent.orgId, caller);
  const rows = cloud.db
    .prepare<[string, number], { n: number; k: string; v: string }>(
      'SELECT n, k, v FROM transport_stops WHERE orgId = ? AND n > ? ORDER BY n LIMIT 5000',
    )
    .all(sent.orgId, numberOf(sent.after));
  return { ok: true, stops: rows.map(({ n, ...stop }) => ({ key: keyOf(n), ...stop })) };
}

export const team: Endpoint[] = [
  forInstalls(at('orgPush', { maxBytes: largestPush }), { orgId, stream, items: z.array(item).max(mostItems) }, push),
  forInstalls(
    at('orgWithdraw'),
    { orgId, stream, names: z.array(z.string().min(1).max(500)).max(mostItems), before: z.iso.datetime() },
    withdraw,
  ),
  forInstalls(at('orgHolds'), { orgId, stream, id: z.string().max(500) }, holds),
  forInstalls(at('orgPull'), { orgId, stream, after }, pull),
  forInstalls(at('orgStopSet'), { orgId, k: z.string().regex(/^[\da-f]{64}$/), v: z.string().max(2000) }, setStop),
  forInstalls(at('orgStops'), { orgId, after }, listStops),
];
