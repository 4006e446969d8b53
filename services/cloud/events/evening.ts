// The evening itself and the days after it: the page with which the hosts check guests in, and the guests' feedback.
import { createHash } from 'node:crypto';
import { z } from 'zod';
import { Reply } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { areOthers } from '#book/contacts/shared/same-person.ts';
import { clean, type FeedbackAnswer } from '#packs/events/shared/evening/feedback.ts';
import type { CheckinPerson, EveningPage } from '#packs/events/shared/evening/hosted.ts';
import { ratingValues } from '#packs/events/shared/evening/ratings.ts';
import { whenLine } from '#packs/events/shared/when-line.ts';
import type { EventOperations } from '#packs/events/shared/function.ts';
import type { Caller } from '../callers.ts';
import { forAnyone, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { cutTo, hour, mailAddress, randomHex, spend } from '../rooms/room.ts';
import { contentOf, findPage, forGuests, forHosts, ownPage, token } from './pages.ts';

/** Each person and each answer is kept as JSON. */
export const eveningTables = `CREATE TABLE IF NOT EXISTS event_hosts (
    token TEXT NOT NULL, id TEXT NOT NULL, name TEXT NOT NULL, email TEXT NOT NULL, key TEXT NOT NULL, PRIMARY KEY (token, id));
  CREATE TABLE IF NOT EXISTS event_checkins (
    token TEXT NOT NULL, id TEXT NOT NULL, person TEXT NOT NULL, changedAt INTEGER NOT NULL, PRIMARY KEY (token, id));
  CREATE TABLE IF NOT EXISTS event_feedback (
    token TEXT NOT NULL, id TEXT NOT NULL, answer TEXT NOT NULL, changedAt INTEGER NOT NULL, PRIMARY KEY (token, id));`;

const noLink = 'This link is not valid. Ask your host for a fresh one.';
const functionPath = cloudPaths.eventRoomsUrl;
const mostWalkIns = { most: 300, perMs: hour };

interface Host {
  id: string;
  name: string;
  email: string;
}
type Kept = { id: string; person: string; changedAt: number };
type Signed = { id: string; name: string; email: string; company: string };

/** When something changed last on a page. */
function lastChange({ db }: Cloud, page: string): number {
  const sql = `SELECT max(coalesce((SELECT max(changedAt) FROM event_checkins WHERE token = @page), 0),
    coalesce((SELECT max(changedAt) FROM event_feedback WHERE token = @page), 0))`;
  return db.prepare(sql).pluck().get({ page }) as number;
}
/** Later than every change before, even when the clock goes back. */
const nextChange = (cloud: Cloud, page: string): number => Math.max(cloud.now(), lastChange(cloud, page) + 1);

const unmarked = ({ id, name, email, company }: Signed): CheckinPerson => ({
  id,
  name,
  email,
  company,
  walkIn: false,
  attended: null,
  markedBy: '',
  ratings: [],
  notes: [],
});

const keptOf = ({ db }: Cloud, page: string): Kept[] =>
  db.prepare<[string], Kept>('SELECT id, person, changedAt FROM event_checkins WHERE token = ?').all(page);

const signedUp = ({ db }: Cloud, page: string): Signed[] =>
  db
    .prepare<[string], Signed>("SELECT id, name, email, company FROM event_registrations WHERE token = ? AND status = 'registered'")
    .all(page);

/** All who are expected, and all who came without. */
function peopleOf(cloud: Cloud, page: string): CheckinPerson[] {
  const all = new Map(signedUp(cloud, page).map((guest) => [guest.id, unmarked(guest)]));
  for (const { id, person } of keptOf(cloud, page)) all.set(id, JSON.parse(person) as CheckinPerson);
  return [...all.values()].toSorted((a, b) => (a.name || a.email).localeCompare(b.name || b.email));
}

function keep(cloud: Cloud, page: string, person: CheckinPerson): void {
  cloud.db
    .prepare('INSERT OR REPLACE INTO event_checkins VALUES (?, ?, ?, ?)')
    .run(page, person.id, JSON.stringify(person), nextChange(cloud, page));
}

function hostOf({ db }: Cloud, page: string, key: string): Host {
  const host = db.prepare<[string, string], Host>('SELECT id, name, email FROM event_hosts WHERE token = ? AND key = ?').get(page, key);
  if (!host) throw new Refusal(403, noLink);
  return host;
}

function giveLinks(
  { eventToken, hosts, guests }: EventOperations['hostLinks'][0],
  cloud: Cloud,
  caller: Caller,
): EventOperations['hostLinks'][1] {
  const { db, address } = cloud;
  ownPage(cloud, caller, eventToken);
  return db.transaction(() => {
    const before = db.prepare<[string], Host>('SELECT id, name, email FROM event_hosts WHERE token = ?').all(eventToken);
    for (const { id } of before)
      if (!hosts.some((host) => host.id === id)) db.prepare('DELETE FROM event_hosts WHERE token = ? AND id = ?').run(eventToken, id);
    // Of those whom only the app knows, who cancelled since is expected no more.
    db.prepare('DELETE FROM event_checkins WHERE token = ? AND changedAt = 0').run(eventToken);
    for (const guest of guests)
      db.prepare('INSERT OR IGNORE INTO event_checkins VALUES (?, ?, ?, 0)').run(eventToken, guest.id, JSON.stringify(unmarked(guest)));
    const save = db.prepare(
      `INSERT INTO event_hosts VALUES (?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET name = excluded.name, email = excluded.email RETURNING key`,
    );
    const links = hosts.map(({ id, name, email }) => {
      const key = save.pluck().get(eventToken, id, name, email, randomHex(16)) as string;
      return [id, `${address}${cloudPaths.siteBaseUrl}/checkin/${eventToken}?key=${key}`];
    });
    return { links: Object.fromEntries(links) as { [personId: string]: string } };
  })();
}

/** One host's entry takes the place of their earlier one. */
function entered<Entry extends { byEmail: string; byName: string }>(list: readonly Entry[], own: Entry): Entry[] {
  return [...list.filter(({ byEmail, byName }) => byEmail !== own.byEmail || byName !== own.byName), own];
}

/** Whoever is met again, as at a stand that goes from fair to fair, keeps what the host wrote the first time. */
function addedTo({ notes }: CheckinPerson, { id }: Host, said: string): string {
  const before = notes.find(({ by }) => by === id)?.text ?? '';
  return `\n${before}\n`.includes(`\n${said}\n`) ? before : [before, said].filter(Boolean).join('\n');
}

interface Marks {
  attended?: boolean | null | undefined;
  rating?: string | undefined;
  note?: string | undefined;
}
/** A guest with what a host says of them now; what is absent stays. */
function marked(person: CheckinPerson, host: Host, { attended, rating: rated, note: said }: Marks): CheckinPerson {
  const by = { byEmail: host.email, byName: host.name };
  return {
    ...person,
    ...(attended !== undefined && { attended, markedBy: attended === null ? '' : host.name }),
    ...(rated !== undefined && { ratings: entered(person.ratings, { ...by, rating: rated }).filter((one) => one.rating) }),
    ...(said !== undefined && { notes: entered(person.notes, { ...by, by: host.id, text: said.trim() }) }),
  };
}

const rating = z.enum(['', ...ratingValues]);
const note = z.string().max(2000);
const place = z.string().regex(/^[\w-]{1,100}$/);
const key = z.string().max(100);
const name = cutTo(140);

function sinceCursor(cloud: Cloud, eventToken: string, since: number): EveningPage[] {
  const cursor = lastChange(cloud, eventToken);
  if (cursor <= since) return [];
  const answers = cloud.db
    .prepare<[string, number], string>('SELECT answer FROM event_feedback WHERE token = ? AND changedAt > ?')
    .pluck()
    .all(eventToken, since) as unknown as string[];
  const people = keptOf(cloud, eventToken).flatMap(({ person, changedAt }) => (changedAt ? [JSON.parse(person) as CheckinPerson] : []));
  return [{ eventToken, people, answers: answers.map((one) => JSON.parse(one) as FeedbackAnswer), cursor }];
}

/** Who is asked for feedback: whoever signed up on the page, for who waited or had cancelled may have come, or walked in. */
function askedGuest(cloud: Cloud, page: string, id: string): Signed {
  const walkedIn = (): Signed | undefined =>
    keptOf(cloud, page)
      .filter((kept) => kept.id === id)
      .map(({ person }) => JSON.parse(person) as CheckinPerson)[0];
  const signed = cloud.db.prepare<[string, string], Signed>(
    'SELECT id, name, email, company FROM event_registrations WHERE token = ? AND id = ?',
  );
  const guest = findPage(cloud, page) && (signed.get(page, id) ?? walkedIn());
  if (!guest) throw new Refusal(404, noLink);
  return guest;
}

const answerOf = ({ db }: Cloud, page: string, id: string): FeedbackAnswer | undefined => {
  const found = db.prepare('SELECT answer FROM event_feedback WHERE token = ? AND id = ?').pluck().get(page, id) as string | undefined;
  return found ? (JSON.parse(found) as FeedbackAnswer) : undefined;
};

/** A page for people outside, which learns from its head where to ask. */
function document(cloud: Cloud, page: string, metas: { [name: string]: string }): Reply {
  const head = Object.entries(metas).map(([meta, content]) => `<meta name="${meta}" content="${xmlText(content)}">`);
  const text = cloud.page(page).replace('</title>', () => `</title>${head.join('')}`);
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-cache',
    'x-robots-tag': 'noindex',
    // The address holds the key.
    'referrer-policy': 'no-referrer',
  };
  return new Reply(200, headers, text);
}

/** Where the service can't be reached, the browser shows the check-in page that it kept. */
const checkinWorker = `addEventListener('fetch', (event) => {
  const { mode, url } = event.request;
  if (mode !== 'navigate') return;
  const asKept = async (fault) => (await caches.match(url, { ignoreSearch: true })) ?? Promise.reject(fault);
  event.respondWith(fetch(url, { redirect: 'manual', signal: AbortSignal.timeout(4000) }).catch(asKept));
});
`;

export const eveningEndpoints: Endpoint[] = [
  forHosts(
    'hostLinks',
    {
      eventToken: token,
      hosts: z.array(z.object({ id: place, name, email: cutTo(200) })).max(100),
      guests: z.array(z.object({ id: place, name, email: cutTo(200), company: name })).max(5000),
    },
    giveLinks,
  ),
  forHosts('eveningPull', { pages: z.record(token, z.number()) }, ({ pages }, cloud, { email }) => ({
    pages: Object.entries(pages).flatMap(([page, since]) =>
      findPage(cloud, page)?.owner === email ? sinceCursor(cloud, page, since) : [],
    ),
  })),
  forGuests('checkinGet', { eventToken: token, key, known: key.optional() }, ({ eventToken, key: secret, known }, cloud) => {
    const { id, name: who } = hostOf(cloud, eventToken, secret);
    const page = findPage(cloud, eventToken);
    if (!page) throw new Refusal(404, noLink);
    const { title, when, brand } = contentOf(page);
    const people = peopleOf(cloud, eventToken);
    const version = createHash('sha256').update(JSON.stringify(people)).digest('hex').slice(0, 16);
    const head = { title, when: whenLine(when), accent: brand.accent, host: { id, name: who }, version };
    // Phones at the door ask every few seconds.
    return version === known ? head : { ...head, people };
  }),
  forGuests(
    'checkinSave',
    {
      eventToken: token,
      key,
      id: place,
      attended: z.boolean().nullish(),
      rating: rating.optional(),
      note: note.optional(),
    },
    ({ eventToken, key: secret, id, ...given }, cloud) => {
      const host = hostOf(cloud, eventToken, secret);
      return cloud.db.transaction(() => {
        const before = peopleOf(cloud, eventToken).find((one) => one.id === id);
        if (!before) throw new Refusal(404, 'This guest is not on the list any more.');
        const person = marked(before, host, given);
        keep(cloud, eventToken, person);
        return { person };
      })();
    },
  ),
  forGuests(
    'checkinWalkIn',
    {
      eventToken: token,
      key,
      entry: place.optional(),
      name,
      email: z.union([z.literal(''), mailAddress]),
      company: name,
      rating: rating.default(''),
      note: note.default(''),
    },
    ({ eventToken, key: secret, entry, rating: rated, note: said, ...given }, cloud) => {
      const host = hostOf(cloud, eventToken, secret);
      if (!given.name && !given.email) throw new Refusal(400, 'Enter a name.');
      spend(cloud, `walk-ins of ${eventToken}`, mostWalkIns);
      // Who registered after all is checked in, and no second guest; but for the other one of a couple.
      const all = peopleOf(cloud, eventToken);
      const known = given.email ? all.find((one) => one.email.toLowerCase() === given.email && !areOthers(one, given)) : undefined;
      const id = `walk-${entry ?? randomHex(8)}`;
      const before = all.find((one) => one.id === id) ?? unmarked({ id, ...given });
      const person = marked(known ?? { ...before, ...given, walkIn: true }, host, {
        attended: true,
        ...(rated && { rating: rated }),
        ...(said.trim() && { note: known && known.id !== id ? addedTo(known, host, said.trim()) : said }),
      });
      keep(cloud, eventToken, person);
      return { person };
    },
  ),
  forAnyone({ method: 'GET', path: `${cloudPaths.siteBaseUrl}/checkin/:token` }, { token: z.string() }, (_, cloud) =>
    document(cloud, 'checkin', { 'zv-fn': cloud.address + functionPath }),
  ),
  forAnyone(
    { method: 'GET', path: `${cloudPaths.siteBaseUrl}/checkin-sw.js` },
    {},
    () => new Reply(200, { 'content-type': 'text/javascript', 'cache-control': 'no-cache' }, checkinWorker),
  ),
  forAnyone({ method: 'GET', path: `${cloudPaths.siteBaseUrl}/feedback` }, {}, (_, cloud) =>
    document(cloud, 'feedback', {
      'zv-get': `${cloud.address}${functionPath}/feedbackGet`,
      'zv-submit': `${cloud.address}${functionPath}/feedbackSubmit`,
    }),
  ),
  forAnyone({ method: 'GET', path: `${functionPath}/feedbackGet` }, { e: z.string(), r: z.string() }, ({ e, r }, cloud) => {
    const [guest, page] = [askedGuest(cloud, e, r), findPage(cloud, e)!];
    const { title, when, brand } = contentOf(page);
    const { rating = 0, again = '', question = '', comment = '' } = answerOf(cloud, e, r) ?? {};
    return { ok: true, title, when: whenLine(when), accent: brand.accent, name: guest.name, rating, again, question, comment };
  }),
  forGuests(
    'feedbackSubmit',
    {
      e: z.string(),
      r: z.string(),
      rating: z.number().default(0),
      again: z.enum(['', 'yes', 'maybe', 'no']).default(''),
      question: cutTo(1500),
      comment: cutTo(1500),
    },
    ({ e, r, ...said }, cloud) => {
      const { name: who, email } = askedGuest(cloud, e, r);
      const [before, now] = [answerOf(cloud, e, r), cloud.now()];
      const answer = clean({ ...said, token: e, rid: r, name: who, email, at: before?.at ?? now, updatedAt: now });
      if (!answer) throw new Refusal(400, 'Answer at least one of the questions.');
      cloud.db.prepare('INSERT OR REPLACE INTO event_feedback VALUES (?, ?, ?, ?)').run(e, r, JSON.stringify(answer), nextChange(cloud, e));
      return {};
    },
  ),
];
