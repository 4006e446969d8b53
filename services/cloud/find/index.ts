// The page behind an agent's "Find my home" link, and what buyers send by it until the agent's install has taken it in.
import { z } from 'zod';
import { plainPage } from '#core/server/http/plain-page.ts';
import { Reply } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { clean } from '#packs/homes/shared/find/buyer-profile.ts';
import type { BuyerAnswer, FindPage, SentBuyer } from '#packs/homes/shared/find/find.ts';
import type { Caller } from '../callers.ts';
import { forAnyone, forInstalls, Refusal, type Cloud, type CloudService, type Endpoint } from '../cloud.ts';
import { isHeirOf } from '../organization/index.ts';
import { previewTags } from '../preview-tags.ts';
import { cutTo, hour, mailAddress, randomHex, spend } from '../rooms/room.ts';

const base = cloudPaths.findUrl;
const atOnce = 200;
/** A robot with the link fills no inbox. */
const sentByLink = { most: 120, perMs: hour };

interface LinkRow {
  token: string;
  owner: string;
  page: string;
  paused: number;
  /** 1 once another took its place. */
  gone: number;
}

const urlOf = ({ address }: Cloud, token: string): string => `${address}${base}/${token}`;
const linkOf = ({ db }: Cloud, owner: string): LinkRow | undefined =>
  db.prepare<[string], LinkRow>('SELECT * FROM find_links WHERE owner = ? AND gone = 0').get(owner);
const byToken = ({ db }: Cloud, token: string): LinkRow | undefined =>
  db.prepare<[string], LinkRow>('SELECT * FROM find_links WHERE token = ?').get(token);
const ownerOf = ({ email, installId }: Caller): string => `${email} ${installId}`;

function newLink(cloud: Cloud, owner: string, page: string): LinkRow {
  const made = { token: randomHex(8), owner, page, paused: 0, gone: 0 };
  cloud.db.prepare('INSERT INTO find_links VALUES (@token, @owner, @page, @paused, @gone)').run(made);
  return made;
}

function publish({ page, paused }: { page: FindPage; paused?: boolean | undefined }, cloud: Cloud, caller: Caller): object {
  const owner = ownerOf(caller);
  const text = JSON.stringify(page);
  const { token, paused: before } = linkOf(cloud, owner) ?? newLink(cloud, owner, text);
  cloud.db.prepare('UPDATE find_links SET page = ?, paused = ? WHERE token = ?').run(text, Number(paused ?? before), token);
  return { ok: true, token, url: urlOf(cloud, token) };
}

/** What was handed out stops taking searches, and tells only how to reach the agent. */
function rotate(_: object, cloud: Cloud, caller: Caller): object {
  const owner = ownerOf(caller);
  const last = linkOf(cloud, owner);
  if (!last) throw new Refusal(404, 'There is no link yet.');
  cloud.db.prepare('UPDATE find_links SET gone = 1 WHERE token = ?').run(last.token);
  const { token } = newLink(cloud, owner, last.page);
  return { ok: true, token, url: urlOf(cloud, token) };
}

/** The lost computer's link and what came by it go to the one that replaces it, beside a link of its own. */
function takeOver({ link: token }: { link: string }, cloud: Cloud, caller: Caller): object {
  const owner = ownerOf(caller);
  const left = byToken(cloud, token);
  if (left && left.owner !== owner && isHeirOf(cloud, caller, ...(left.owner.split(' ') as [string, string])))
    for (const table of ['links', 'answers'])
      cloud.db.prepare(`UPDATE OR IGNORE find_${table} SET owner = ? WHERE owner = ?`).run(owner, left.owner);
  const own = byToken(cloud, token);
  if (own?.owner !== owner) throw new Refusal(404, 'That link is not there any more.');
  return { ok: true, url: urlOf(cloud, token), paused: Boolean(own.paused) };
}

interface StoredAnswer {
  id: string;
  token: string;
  at: string;
  version: number;
  count: number;
  sent: string;
}

function pull(_: object, cloud: Cloud, caller: Caller): object {
  const owner = ownerOf(caller);
  const link = linkOf(cloud, owner);
  const rows = cloud.db
    .prepare<[string, number], StoredAnswer>(
      'SELECT id, token, at, version, count, sent FROM find_answers WHERE owner = ? AND version > acked ORDER BY version LIMIT ?',
    )
    .all(owner, atOnce)
    .map(({ sent, version, ...row }): BuyerAnswer => ({ ...row, updatedAt: version, ...(JSON.parse(sent) as SentBuyer) }));
  return { ok: true, ...(link && { link: { token: link.token, url: urlOf(cloud, link.token), paused: Boolean(link.paused) } }), rows };
}

function ack({ ids, updatedAt }: { ids: string[]; updatedAt: Record<string, number> }, cloud: Cloud, caller: Caller): object {
  const versions = new Map(Object.entries(updatedAt));
  const note = cloud.db.prepare('UPDATE find_answers SET acked = max(acked, ?) WHERE id = ? AND owner = ?');
  return { ok: true, acked: ids.reduce((sum, id) => sum + note.run(versions.get(id) ?? 0, id, ownerOf(caller)).changes, 0) };
}

/** Somebody who writes again changes what they sent before. */
function take({ token, ...sent }: SentBuyer & { token: string }, cloud: Cloud): object {
  const link = byToken(cloud, token);
  if (!link || link.gone || link.paused) throw new Refusal(409, 'This page takes no searches at the moment. Write to your agent directly.');
  const { email, phone } = sent.contact;
  if (!email && phone.replace(/\D/g, '').length < 7)
    throw new Refusal(400, 'Leave an email address or a phone number, so that you can be answered.');
  spend(cloud, `find ${token}`, sentByLink);
  const who = email || phone.replace(/\D/g, '');
  const kept = JSON.stringify({ ...sent, profile: clean(sent.profile) });
  const now = new Date(cloud.now()).toISOString();
  const version = (cloud.db.prepare('SELECT max(version) FROM find_answers').pluck().get() as number | null) ?? 0;
  cloud.db
    .prepare(
      `INSERT INTO find_answers (id, owner, token, who, at, version, count, acked, sent) VALUES (?, ?, ?, ?, ?, ?, 1, 0, ?)
       ON CONFLICT (owner, who) DO UPDATE SET token = excluded.token, at = excluded.at, version = excluded.version, count = count + 1, sent = excluded.sent`,
    )
    .run(`fh_${randomHex(8)}`, link.owner, token, who, now, version + 1, kept);
  return { ok: true };
}

function show({ token }: { token: string }, cloud: Cloud): Reply {
  const link = byToken(cloud, token);
  if (!link) return plainPage(404, 'There is no such page', 'Ask your agent for a fresh link.');
  const page = JSON.parse(link.page) as FindPage;
  const shown = { ...page, token, open: !link.paused && !link.gone };
  const title = `Find a home with ${page.agent.name}`;
  const data = `<script type="application/json" id="find-page">${JSON.stringify(shown).replaceAll('<', String.raw`\u003C`)}</script>`;
  const text = cloud
    .page('find')
    .replace(/<title>.*?<\/title>/, () => `<title>${xmlText(title)}</title>${previewTags({ title })}`)
    .replace(/<body[^>]*>/, (body) => body + data);
  return new Reply(200, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-cache', 'x-robots-tag': 'noindex' }, text);
}

const list = <Item extends z.ZodType>(item: Item, most: number): z.ZodArray<Item> => z.array(item).max(most);
const page = z.object({
  agent: z.object({ name: cutTo(140), firm: cutTo(140), phone: cutTo(60), email: cutTo(200), photo: z.string().max(400_000).default('') }),
  areas: list(z.object({ name: cutTo(80), city: cutTo(80), state: cutTo(40), zips: cutTo(200) }), 60),
  budgetSteps: list(z.number().positive(), 12).optional(),
  examples: list(cutTo(200), 8).optional(),
});
const contact = z.object({
  first: cutTo(80).refine((name) => name !== '', 'Tell your first name.'),
  last: cutTo(80),
  email: z.union([z.literal(''), mailAddress]).default(''),
  phone: cutTo(40),
  textConsent: z.boolean().default(false),
  hasAgent: z.enum(['', 'yes', 'no']).catch(''),
});
const answer = z.union([cutTo(200), z.number(), list(cutTo(80), 10)]);
const install = (operation: string): { method: 'POST'; path: string } => ({ method: 'POST', path: `${base}/${operation}` });

export const find: CloudService = {
  tables: `
    CREATE TABLE IF NOT EXISTS find_links (token TEXT PRIMARY KEY, owner TEXT NOT NULL, page TEXT NOT NULL, paused INTEGER NOT NULL, gone INTEGER NOT NULL);
    CREATE INDEX IF NOT EXISTS find_links_owner ON find_links (owner);
    CREATE TABLE IF NOT EXISTS find_answers (
      id TEXT PRIMARY KEY, owner TEXT NOT NULL, token TEXT NOT NULL, who TEXT NOT NULL, at TEXT NOT NULL, version INTEGER NOT NULL,
      count INTEGER NOT NULL, acked INTEGER NOT NULL, sent TEXT NOT NULL, UNIQUE (owner, who));`,
  readdress: ['find_links', 'find_answers'].map(
    (table) => `UPDATE OR IGNORE ${table} SET owner = @to || ' ' || @installId WHERE owner = @from || ' ' || @installId`,
  ),
  endpoints: [
    forInstalls(install('publish'), { page, paused: z.boolean().optional() }, (sent, cloud, caller) =>
      publish(sent as { page: FindPage }, cloud, caller),
    ),
    forInstalls(install('rotate'), {}, rotate),
    forInstalls(install('takeOver'), { link: z.string() }, takeOver),
    forInstalls(install('pull'), {}, pull),
    forInstalls(install('ack'), { ids: list(z.string(), atOnce), updatedAt: z.record(z.string(), z.number()) }, ack),
    forAnyone(
      install('send'),
      { token: z.string(), words: cutTo(4000), profile: z.record(z.string(), z.unknown()), answers: z.record(z.string(), answer), contact },
      (sent, cloud) => take(sent as unknown as SentBuyer & { token: string }, cloud),
    ),
    forAnyone({ method: 'GET', path: `${base}/:token` }, { token: z.string() }, show),
  ] satisfies Endpoint[],
};
