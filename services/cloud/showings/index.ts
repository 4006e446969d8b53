// The pages on which the buyers of a showing day rate each home, and what they said there until the agent's app fetches it.
import { z } from 'zod';
import type { Shape } from '#core/server/feature.ts';
import { plainPage } from '#core/server/http/plain-page.ts';
import { Reply } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import {
  guestKey,
  isGuest,
  previewKey,
  type DayOperations,
  type FiledRating,
  type PublishedDay,
  type Rating,
  type RatingPage,
} from '#packs/showings/shared/rating-page.ts';
import type { Question } from '#packs/showings/shared/showing-day.ts';
import { ZEVIR_NAMED, ZEVIR_STATIC } from '#zones/links/shared/page-links.ts';
import type { Caller } from '../callers.ts';
import { forAnyone, forInstalls, movesWithAddress, Refusal, type Cloud, type CloudService, type Endpoint } from '../cloud.ts';
import { isHeirOf } from '../organization/index.ts';
import { previewTags } from '../preview-tags.ts';
import { isoNow, megabyte, randomHex } from '../rooms/room.ts';

const base = cloudPaths.zevirFnUrl;
const atOnce = 200;
const longestNote = 2000;
const mostGuests = 60;

interface Page {
  token: string;
  owner: string;
  dayId: string;
  agentKey: string;
  /** As JSON. */
  day: string;
  closedAt: string;
}

const words = (most: number): z.ZodType<string> => z.string().max(most);
const question: z.ZodType<Question> = z.object({
  key: words(60),
  label: words(200),
  kind: z.enum(['chips', 'scale', 'text']),
  on: z.boolean().optional(),
  max: z.number().int().min(2).max(10).optional(),
  options: z
    .array(z.object({ v: words(60), l: words(100) }))
    .max(20)
    .optional(),
});
const picture = z.string().regex(/^(?:data:image\/(?:png|jpeg|gif|webp);base64,[\w+/=]+|https:\/\/[^\s"'<>]+)?$/, 'That is no picture.');
const card = {
  name: words(200),
  initials: words(4),
  title: words(200),
  firm: words(200),
  phone: words(60),
  email: words(200),
  photo: picture,
};
const text = words(2000);
const cardShape = z.object(card);
const dayShape: z.ZodType<PublishedDay> = z.object({
  name: text,
  date: words(10),
  agent: cardShape,
  listingAgent: cardShape.optional(),
  stops: z
    .array(
      z.object({
        id: words(80),
        mins: z.number(),
        at: words(5),
        address: text,
        town: text,
        headline: text,
        blurb: text,
        sub: text,
        price: text,
        facts: text,
        photo: picture,
      }),
    )
    .min(1)
    .max(40),
  people: z
    .array(z.object({ key: z.string().regex(/^[\w-]{8,80}$/), name: words(200), role: z.enum(['buyer', 'agent']) }))
    .min(1)
    .max(40),
  questions: z.array(question).max(40),
});

function forAgents<Op extends keyof DayOperations>(
  operation: Op,
  shape: Shape<DayOperations[Op][0]>,
  work: (sent: DayOperations[Op][0], cloud: Cloud, caller: Caller) => DayOperations[Op][1],
  maxBytes?: number,
): Endpoint {
  const place = { method: 'POST', path: `${base}/${operation}`, ...(maxBytes && { maxBytes }) } as const;
  return forInstalls(place, shape, (sent, cloud, caller) => ({ ok: true, ...work(sent, cloud, caller) }));
}

function findPage({ db }: Cloud, token: string): Page | undefined {
  return db.prepare<[string], Page>('SELECT * FROM showing_pages WHERE token = ?').get(token);
}

/** Somebody else's page is answered like one that is not there. */
function ownPage(cloud: Cloud, { email }: Caller, token: string): Page {
  const page = findPage(cloud, token);
  if (page?.owner !== email) throw new Refusal(404, 'That showing day’s page is not there any more.');
  return page;
}

function publish({ zevir, dayId, agentKey, day }: DayOperations['publish'][0], cloud: Cloud, caller: Caller): { zevir: string } {
  // An app that never heard of its day's page asks for a new one: it gets the one that is there.
  const unheard = cloud.db.prepare('SELECT token FROM showing_pages WHERE owner = ? AND dayId = ?').pluck();
  const known = zevir
    ? findPage(cloud, zevir) && ownPage(cloud, caller, zevir).token
    : (unheard.get(caller.email, dayId) as string | undefined);
  const token = known ?? randomHex(16);
  cloud.db
    .prepare(
      `INSERT INTO showing_pages VALUES (@token, @owner, @dayId, @agentKey, @day, '')
        ON CONFLICT DO UPDATE SET dayId = excluded.dayId, agentKey = excluded.agentKey, day = excluded.day, closedAt = ''`,
    )
    .run({ token, owner: caller.email, dayId, agentKey, day: JSON.stringify(day) });
  return { zevir: token };
}

function answersSince({ since }: { since: number }, { db }: Cloud, { email }: Caller): DayOperations['answers'][1] {
  const rows = db
    .prepare<[string, number, number], { seq: number; token: string; person: string; stop: string; said: string; at: string }>(
      `SELECT seq, a.token, person, stop, said, at FROM showing_answers a JOIN showing_pages p ON p.token = a.token
        WHERE p.owner = ? AND seq > ? ORDER BY seq LIMIT ?`,
    )
    .all(email, since, atOnce + 1);
  const first = rows.slice(0, atOnce);
  const answers = first.map(({ token: zevir, person, stop, said, at }): FiledRating => {
    const { answers, note, name } = JSON.parse(said) as Said;
    return { zevir, person, stop, at, answers, note, ...(name && { name }) };
  });
  return { answers, mark: first.at(-1)?.seq ?? since, more: rows.length > atOnce };
}

/** Only what the day asks, and only what can be answered there. */
function cleanAnswers(questions: readonly Question[], given: Rating['answers']): Rating['answers'] {
  const answers: Rating['answers'] = {};
  for (const { key, kind, options = [], max = 5 } of questions) {
    const said = Object.hasOwn(given, key) ? given[key] : undefined;
    if (kind === 'chips' && options.some(({ v }) => v === said)) answers[key] = said!;
    if (kind === 'scale' && Number.isInteger(Number(said)) && Number(said) >= 1 && Number(said) <= max) answers[key] = Number(said);
    if (kind === 'text' && typeof said === 'string' && said.trim()) answers[key] = said.trim().slice(0, longestNote);
  }
  return answers;
}

type Said = Omit<Rating, 'stop'> & { name?: string };
interface Sent extends Rating {
  zevir: string;
  person: string;
  /** Of a guest. */
  name?: string;
}

/** Whether somebody may rate: those of the day, and with a visiting agent's link as many guests as come along on one. */
function isInvited({ db }: Cloud, token: string, day: PublishedDay, person: string): boolean {
  if (day.people.some(({ key }) => key === person)) return true;
  if (!day.listingAgent || !isGuest(person)) return false;
  const others = db
    .prepare<[string, string], number>('SELECT count(DISTINCT person) FROM showing_answers WHERE token = ? AND person <> ?')
    .pluck()
    .get(token, person);
  return (others ?? 0) < mostGuests;
}

function rate({ zevir, person, stop, answers, note, name = '' }: Sent, cloud: Cloud): object {
  const page = findPage(cloud, zevir);
  const day = page && (JSON.parse(page.day) as PublishedDay);
  if (!page || !day || !isInvited(cloud, zevir, day, person))
    throw new Refusal(404, 'This link is not good any more. Ask your agent for a fresh one.');
  if (page.closedAt) throw new Refusal(410, 'This day is closed to new answers. What you said before is kept.');
  if (!day.stops.some(({ id }) => id === stop)) throw new Refusal(409, 'This home is not on the day any more. Load the page again.');
  const said = JSON.stringify({
    answers: cleanAnswers(day.questions, answers),
    note: note.trim().slice(0, longestNote),
    ...(isGuest(person) && { name: name.trim() }),
  });
  // A changed answer gets a new number, so that the agent's app hears of it.
  cloud.db
    .prepare('INSERT OR REPLACE INTO showing_answers (token, person, stop, said, at) VALUES (?, ?, ?, ?, ?)')
    .run(zevir, person, stop, said, isoNow(cloud));
  return { ok: true };
}

function pageOf(cloud: Cloud, token: string, person: string): RatingPage | undefined {
  const page = findPage(cloud, token);
  if (!page) return undefined;
  const { people, listingAgent, ...day } = JSON.parse(page.day) as PublishedDay;
  const known = people.find(({ key }) => key === person);
  const isOpen = person === previewKey || (listingAgent && (person === guestKey || isGuest(person)));
  if (!known && !isOpen) return undefined;
  // The visiting agent reads whom they have to do with; their buyers read of them.
  const own = known?.role === 'agent' && listingAgent ? { agent: listingAgent, hosts: true as const } : {};
  const rows = cloud.db
    .prepare<[string, string], { stop: string; said: string }>('SELECT stop, said FROM showing_answers WHERE token = ? AND person = ?')
    .all(token, person);
  const said = Object.fromEntries(rows.map((row) => [row.stop, JSON.parse(row.said) as Said]));
  const who = known?.name ?? Object.values(said)[0]?.name ?? '';
  return { ...day, ...own, zevir: token, person, who, closed: page.closedAt !== '', said };
}

/** The address is what lets somebody rate: it is in no referrer and no index. */
const pageHeaders = {
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  'referrer-policy': 'no-referrer',
  'x-robots-tag': 'noindex',
};

/** The page with the day in it. Without a good link it still names itself, by which the app knows that it is served here. */
function showPage({ r, p }: { r: string; p: string }, cloud: Cloud): Reply {
  const page = pageOf(cloud, r, p);
  const title = page ? `${page.name || 'Your showing day'}` : 'A showing day';
  const head = `<title>${xmlText(title)}</title>${previewTags({ title })}<meta name="zv-fn" content="${xmlText(cloud.address + base)}">`;
  if (!page) {
    const word = plainPage(404, 'This showing day is not there any more', 'Ask your agent for a fresh link.');
    return new Reply(
      404,
      word.headers,
      String(word.body).replace(/<title>.*?<\/title>/, () => head),
    );
  }
  const data = `<script type="application/json" id="showing-day">${JSON.stringify(page).replaceAll('<', String.raw`\u003C`)}</script>`;
  const text = cloud
    .page('zevir')
    .replace(/<title>.*?<\/title>/, () => head)
    .replace(/<body[^>]*>/, (body) => body + data);
  return new Reply(200, pageHeaders, text);
}

const token = z.string().max(80);

export const showings: CloudService = {
  tables: `CREATE TABLE IF NOT EXISTS showing_pages (
      token TEXT PRIMARY KEY, owner TEXT NOT NULL, dayId TEXT NOT NULL, agentKey TEXT NOT NULL, day TEXT NOT NULL, closedAt TEXT NOT NULL);
    CREATE INDEX IF NOT EXISTS showing_pages_owner ON showing_pages (owner);
    CREATE TABLE IF NOT EXISTS showing_answers (
      seq INTEGER PRIMARY KEY AUTOINCREMENT, token TEXT NOT NULL, person TEXT NOT NULL, stop TEXT NOT NULL, said TEXT NOT NULL,
      at TEXT NOT NULL, UNIQUE (token, person, stop));`,
  readdress: [movesWithAddress('showing_pages')],
  endpoints: [
    forAgents('publish', { zevir: token, dayId: words(80), agentKey: words(80), day: dayShape }, publish, 16 * megabyte),
    forAgents('close', { zevir: token }, ({ zevir }, cloud, caller) => {
      const page = ownPage(cloud, caller, zevir);
      const closedAt = page.closedAt || isoNow(cloud);
      cloud.db.prepare('UPDATE showing_pages SET closedAt = ? WHERE token = ?').run(closedAt, zevir);
      return { closedAt };
    }),
    forAgents('remove', { zevir: token }, ({ zevir }, cloud, caller) => {
      // One that is gone already is removed all the same.
      if (!findPage(cloud, zevir)) return {};
      ownPage(cloud, caller, zevir);
      cloud.db.prepare('DELETE FROM showing_answers WHERE token = ?').run(zevir);
      cloud.db.prepare('DELETE FROM showing_pages WHERE token = ?').run(zevir);
      return {};
    }),
    forAgents('forget', { zevir: token, person: token }, ({ zevir, person }, cloud, caller) => {
      if (!findPage(cloud, zevir)) return {};
      const day = JSON.parse(ownPage(cloud, caller, zevir).day) as PublishedDay;
      const without = JSON.stringify({ ...day, people: day.people.filter(({ key }) => key !== person) });
      cloud.db.prepare('UPDATE showing_pages SET day = ? WHERE token = ?').run(without, zevir);
      cloud.db.prepare('DELETE FROM showing_answers WHERE token = ? AND person = ?').run(zevir, person);
      return {};
    }),
    forAgents('answers', { since: z.number().int().min(0) }, answersSince),
    forAgents('takeover', { zevir: token }, ({ zevir }, cloud, caller) => {
      // Pages belong to an address: only a colleague who replaces a lost computer becomes their new owner.
      const left = findPage(cloud, zevir);
      if (left && left.owner !== caller.email && isHeirOf(cloud, caller, left.owner))
        cloud.db.prepare('UPDATE showing_pages SET owner = ? WHERE token = ?').run(caller.email, zevir);
      const { dayId, agentKey, closedAt, day } = ownPage(cloud, caller, zevir);
      return { dayId, agentKey, closedAt, payload: { people: (JSON.parse(day) as PublishedDay).people.map(({ key }) => key) } };
    }),
    forAnyone(
      { method: 'POST', path: `${base}/rate` },
      {
        zevir: token,
        person: token,
        stop: token,
        answers: z.record(z.string(), z.union([z.string(), z.number()])),
        note: z.string(),
        name: words(90).optional(),
      },
      rate,
    ),
    ...[ZEVIR_STATIC, ZEVIR_NAMED].map((path) =>
      forAnyone(
        { method: 'GET', path: cloudPaths.siteBaseUrl + path },
        { r: z.string().default('') as z.ZodType<string>, p: z.string().default('') as z.ZodType<string> },
        showPage,
      ),
    ),
  ],
};
