// Takes what visitors send by the forms of the users' own websites, and counts looks at these sites. A key in the page names its
// user; it is no secret, so all that it opens is the way in.
import { domainToUnicode } from 'node:url';
import { z } from 'zod';
import type { Shape } from '#core/server/feature.ts';
import { readBody } from '#core/server/http/body.ts';
import { Reply, type Asked } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import type { LeadOperations, SentForm, SiteVisits } from '#packs/events/shared/web-leads.ts';
import type { Caller } from '../callers.ts';
import { checked, forAnyone, forInstalls, movesWithAddress, Refusal, type Cloud, type CloudService, type Endpoint } from '../cloud.ts';
import { cutTo, hour, randomHex, spend } from '../rooms/room.ts';

const base = cloudPaths.leadsPullUrl;
const dayMs = 24 * hour;
const keptMs = 400 * dayMs;
const atOnce = 500;
/** A robot with a page's key fills no inbox. */
const formsOfKey = { most: 200, perMs: hour };
const looksOfKey = { most: 20_000, perMs: hour };

function forHosts<Op extends keyof LeadOperations>(
  operation: Op,
  shape: Shape<LeadOperations[Op][0]>,
  work: (sent: LeadOperations[Op][0], cloud: Cloud, caller: Caller) => LeadOperations[Op][1],
): Endpoint {
  return forInstalls({ method: 'POST', path: `${base}/${operation}` }, shape, (sent, cloud, caller) => ({
    ok: true,
    ...work(sent, cloud, caller),
  }));
}

function ownerOf({ db }: Cloud, key: string, kind: 'form' | 'beacon'): string {
  const owner = db.prepare('SELECT owner FROM web_keys WHERE key = ? AND kind = ?').pluck().get(key, kind) as string | undefined;
  if (!owner) throw new Refusal(403, 'This page is not connected any more. Its owner has a new snippet for it.');
  return owner;
}

/** Pages send forms as forms do, or as JSON. */
async function sentBy({ req }: Asked): Promise<Record<string, unknown>> {
  const body = await readBody(req, 100_000);
  if (body instanceof Reply) throw new Refusal(413, 'This is too large.');
  const text = body.toString();
  if (!text.trimStart().startsWith('{')) return Object.fromEntries(new URLSearchParams(text));
  try {
    return JSON.parse(text) as Record<string, unknown>;
  } catch {
    throw new Refusal(400, 'What was sent can’t be read.');
  }
}

const form = z.object({
  key: z.string().default(''),
  name: cutTo(140),
  email: cutTo(200).transform(typedAddress),
  phone: cutTo(60),
  business: cutTo(140),
  message: cutTo(4000),
  p: cutTo(500),
  r: cutTo(500),
});

async function submit(_: object, cloud: Cloud, asked: Asked): Promise<object> {
  const { key, ...sent } = checked(form, await sentBy(asked));
  const owner = ownerOf(cloud, key, 'form');
  if (!sent.email && !sent.phone) throw new Refusal(400, 'Please leave an email address or a phone number.');
  // Nobody could answer them, and only the visitor can put it right.
  if (sent.email && !isFullAddress(sent.email)) throw new Refusal(400, 'Enter a valid email address.');
  spend(cloud, `forms of ${key}`, formsOfKey);
  const written = JSON.stringify(sent);
  // Who got no answer in time, on a poor connection, sends the same once more.
  const isAgain = cloud.db
    .prepare('SELECT 1 FROM web_leads WHERE owner = ? AND sent = ? AND at > ?')
    .get(owner, written, cloud.now() - hour);
  if (!isAgain)
    cloud.db
      .prepare('INSERT INTO web_leads (id, owner, at, sent) VALUES (?, ?, ?, ?)')
      .run(`web-${randomHex(8)}`, owner, cloud.now(), written);
  return { ok: true };
}

const isoDay = (ms: number): string => new Date(ms).toISOString().slice(0, 10);

async function look(_: object, cloud: Cloud, asked: Asked): Promise<object> {
  const { key, p, r } = checked(form.pick({ key: true, p: true, r: true }), await sentBy(asked));
  const owner = ownerOf(cloud, key, 'beacon');
  spend(cloud, `looks of ${key}`, looksOfKey);
  const [page, from] = [URL.parse(p), URL.parse(r)];
  const ref = from && from.host !== page?.host ? from.host : '';
  cloud.db
    .prepare('INSERT INTO web_visits VALUES (?, ?, ?, ?, 1) ON CONFLICT DO UPDATE SET count = count + 1')
    .run(owner, isoDay(cloud.now()), page?.pathname ?? '/', ref);
  return { ok: true };
}

/** A path or a host as people write it, not as a browser sends it: `/möbel`, not `/m%C3%B6bel`. */
function written(by: 'page' | 'ref', sent: string): string {
  if (by === 'ref') return domainToUnicode(sent) || sent;
  try {
    return decodeURI(sent);
  } catch {
    return sent;
  }
}

function visits({ db, now }: Cloud, owner: string): SiteVisits {
  const since = (days: number): string => isoDay(now() - (days - 1) * dayMs);
  const count = (days: number): number =>
    db.prepare('SELECT coalesce(sum(count), 0) FROM web_visits WHERE owner = ? AND day >= ?').pluck().get(owner, since(days)) as number;
  const top = (by: 'page' | 'ref'): { k: string; n: number }[] =>
    db
      .prepare<[string, string], { k: string; n: number }>(
        `SELECT ${by} AS k, sum(count) AS n FROM web_visits WHERE owner = ? AND day >= ? AND ${by} <> '' GROUP BY ${by} ORDER BY n DESC LIMIT 10`,
      )
      .all(owner, since(30))
      .map(({ k, n }) => ({ k: written(by, k), n }));
  const counted = db
    .prepare<[string, string], { d: string; n: number }>(
      'SELECT day AS d, sum(count) AS n FROM web_visits WHERE owner = ? AND day >= ? GROUP BY day',
    )
    .all(owner, since(30));
  const seen = new Map(counted.map(({ d, n }) => [d, n]));
  // A day without visits has its place among the others.
  const byDay = Array.from({ length: 30 }, (_, at) => since(30 - at)).map((d) => ({ d, n: seen.get(d) ?? 0 }));
  return { today: count(1), d7: count(7), d30: count(30), byDay, topPages: top('page'), topRefs: top('ref') };
}

const open = (operation: string) => ({ method: 'POST' as const, path: `${base}/${operation}`, rawBody: true });

export const webLeads: CloudService = {
  tables: `CREATE TABLE IF NOT EXISTS web_keys (key TEXT PRIMARY KEY, owner TEXT NOT NULL, kind TEXT NOT NULL, UNIQUE (owner, kind));
    -- They stand in old pages, whose visitors write to nobody else.
    CREATE TABLE IF NOT EXISTS web_former_keys (key TEXT PRIMARY KEY, owner TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS web_leads (
      n INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT NOT NULL UNIQUE, owner TEXT NOT NULL, at INTEGER NOT NULL, sent TEXT NOT NULL);
    CREATE INDEX IF NOT EXISTS web_leads_owner ON web_leads (owner, n);
    -- The computer that took a form first; a user may have two.
    CREATE TABLE IF NOT EXISTS web_leads_taken (id TEXT PRIMARY KEY, installId TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS web_visits (
      owner TEXT NOT NULL, day TEXT NOT NULL, page TEXT NOT NULL, ref TEXT NOT NULL, count INTEGER NOT NULL,
      PRIMARY KEY (owner, day, page, ref));`,
  readdress: ['web_keys', 'web_former_keys', 'web_leads', 'web_visits'].map((table) => movesWithAddress(table)),
  endpoints: [
    forHosts(
      'register',
      { key: z.string().regex(/^[a-z]{2}_[\da-f]{24}$/), kind: z.enum(['form', 'beacon']), rotate: z.boolean().default(true) },
      ({ key, kind, rotate }, { db }, { email }) => {
        const before = db.prepare('SELECT key FROM web_keys WHERE owner = ? AND kind = ?').pluck().get(email, kind) as string | undefined;
        if (before && !rotate) return { key: before };
        const sql = 'SELECT owner FROM web_keys WHERE key = @key UNION ALL SELECT owner FROM web_former_keys WHERE key = @key';
        const owner = db.prepare(sql).pluck().get({ key });
        if (owner && owner !== email) throw new Refusal(409, 'That key is taken.');
        db.transaction(() => {
          db.prepare('INSERT OR IGNORE INTO web_former_keys SELECT key, owner FROM web_keys WHERE owner = ? AND kind = ?').run(email, kind);
          db.prepare('DELETE FROM web_keys WHERE owner = ? AND kind = ?').run(email, kind);
          db.prepare('INSERT OR REPLACE INTO web_keys VALUES (?, ?, ?)').run(key, email, kind);
        })();
        return { key };
      },
    ),
    forHosts('pull', { since: z.number() }, ({ since }, { db }, { email, installId }) => {
      const rows = db
        .prepare<[string, number, number], { n: number; id: string; at: number; sent: string }>(
          'SELECT n, id, at, sent FROM web_leads WHERE owner = ? AND n > ? ORDER BY n LIMIT ?',
        )
        .all(email, since, atOnce);
      const take = db.prepare('INSERT OR IGNORE INTO web_leads_taken VALUES (?, ?)');
      const taker = db.prepare<[string], string>('SELECT installId FROM web_leads_taken WHERE id = ?').pluck();
      const leads = db.transaction(() =>
        rows.map(({ id, at, sent }): SentForm => {
          take.run(id, installId);
          return { ...(JSON.parse(sent) as Omit<SentForm, 'id' | 'at'>), id, at, ...(taker.get(id) !== installId && { isTaken: true }) };
        }),
      )();
      return { leads, cursor: rows.at(-1)?.n ?? since, more: rows.length === atOnce };
    }),
    forHosts('ack', { ids: z.array(z.string()).max(5000) }, ({ ids }, { db }, { email }) => {
      const remove = db.prepare('DELETE FROM web_leads WHERE id = ? AND owner = ?');
      return { removed: ids.reduce((removed, id) => removed + remove.run(id, email).changes, 0) };
    }),
    forHosts('visits', {}, (_, cloud, { email }) => visits(cloud, email)),
    forAnyone(open('submit'), {}, submit),
    forAnyone(open('look'), {}, look),
  ],
  start({ db, every, now }) {
    every('forgetting old web leads', dayMs, () => {
      db.prepare('DELETE FROM web_leads WHERE at < ?').run(now() - keptMs);
      db.exec('DELETE FROM web_leads_taken WHERE id NOT IN (SELECT id FROM web_leads)');
      db.prepare('DELETE FROM web_visits WHERE day < ?').run(isoDay(now() - keptMs));
    });
  },
};
