// The registration pages: what their owners publish, and what guests see of it.
import { createHash } from 'node:crypto';
import { z } from 'zod';
import type { Shape } from '#core/server/feature.ts';
import { imageReply } from '#core/server/image-reply.ts';
import { plainPage } from '#core/server/http/plain-page.ts';
import { Reply } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import type { EventOperation, EventOperations, GuestOperations, GuestPage, PublishedPage } from '#packs/events/shared/function.ts';
import { unmarked } from '#packs/events/shared/rich-text.ts';
import { whenLine } from '#packs/events/shared/when-line.ts';
import type { Caller } from '../callers.ts';
import { forAnyone, forInstalls, Refusal, type Cloud, type Endpoint, type Limits, type Place } from '../cloud.ts';
import { isHeirOf } from '../organization/index.ts';
import { previewTags } from '../preview-tags.ts';
import { isoNow, megabyte, randomHex } from '../rooms/room.ts';

export const pageTables = `CREATE TABLE IF NOT EXISTS event_pages (
    token TEXT PRIMARY KEY, owner TEXT NOT NULL, page TEXT NOT NULL, headerImage TEXT NOT NULL, background TEXT NOT NULL,
    held INTEGER NOT NULL, downAt TEXT NOT NULL, createdAt TEXT NOT NULL);
  CREATE INDEX IF NOT EXISTS event_pages_owner ON event_pages (owner);
  CREATE TABLE IF NOT EXISTS event_images (
    token TEXT NOT NULL, h TEXT NOT NULL, mime TEXT NOT NULL, bytes BLOB NOT NULL, PRIMARY KEY (token, h));
  -- The day holds an hour, as in 2030-03-10T21, for each host has a midnight of their own; the oldest rows hold a whole day.
  CREATE TABLE IF NOT EXISTS event_views (
    token TEXT NOT NULL, ref TEXT NOT NULL, day TEXT NOT NULL, count INTEGER NOT NULL, PRIMARY KEY (token, ref, day));`;

export interface Page {
  token: string;
  owner: string;
  /** As JSON. */
  page: string;
  headerImage: string;
  background: string;
  /** Seats of guests who are known to the host's app alone. */
  held: number;
  downAt: string;
}
const year = 31_536_000;
const base = cloudPaths.eventRoomsUrl;

const placeOf = (operation: string, limits?: Limits): Place => ({ method: 'POST', path: `${base}/${operation}`, ...limits });

/** An operation for the app. */
export function forHosts<Op extends EventOperation>(
  operation: Op,
  shape: Shape<EventOperations[Op][0]>,
  work: (sent: EventOperations[Op][0], cloud: Cloud, caller: Caller) => EventOperations[Op][1] | Promise<EventOperations[Op][1]>,
  limits?: Limits,
): Endpoint {
  return forInstalls(placeOf(operation, limits), shape, async (sent, cloud, caller) => ({
    ok: true,
    ...(await work(sent, cloud, caller)),
  }));
}

/** An operation for whoever has the page's address. */
export function forGuests<Op extends keyof GuestOperations>(
  operation: Op,
  shape: Shape<GuestOperations[Op][0]>,
  work: (sent: GuestOperations[Op][0], cloud: Cloud) => GuestOperations[Op][1] | Promise<GuestOperations[Op][1]>,
): Endpoint {
  return forAnyone(placeOf(operation), shape, async (sent, cloud) => ({ ok: true, ...(await work(sent, cloud)) }));
}

export function findPage({ db }: Cloud, token: string): Page | undefined {
  return db.prepare<[string], Page>('SELECT * FROM event_pages WHERE token = ?').get(token);
}

/** Somebody else's page is answered like one that is not there. */
export function ownPage(cloud: Cloud, { email }: Caller, token: string): Page {
  const page = findPage(cloud, token);
  if (page?.owner !== email) throw new Refusal(404, 'That event page is not there any more.');
  return page;
}

/** For guests: a page that takes nobody any more says so. */
export function openPage(cloud: Cloud, token: string): Page & { content: PublishedPage } {
  const page = findPage(cloud, token);
  if (!page) throw new Refusal(404, 'This event page is not there any more. Ask your host for a fresh link.');
  const content = contentOf(page);
  if (content.calledOff) throw new Refusal(410, 'This event was called off.');
  if (isClosed(cloud, page, content)) throw new Refusal(410, 'Registration for this event is closed.');
  return { ...page, content };
}

export function contentOf({ page }: Page): PublishedPage {
  return JSON.parse(page) as PublishedPage;
}

function isClosed({ now }: Cloud, { downAt }: Page, { endsAt, calledOff = false }: PublishedPage): boolean {
  return calledOff || downAt !== '' || (endsAt > 0 && now() > endsAt);
}

export function takenSeats({ db }: Cloud, token: string): number {
  const own = db.prepare("SELECT count(*) FROM event_registrations WHERE token = ? AND status = 'registered'").pluck();
  return (own.get(token) as number) + (db.prepare('SELECT held FROM event_pages WHERE token = ?').pluck().get(token) as number);
}

export function waitingGuests({ db }: Cloud, token: string): number {
  return db.prepare("SELECT count(*) FROM event_registrations WHERE token = ? AND status = 'waitlist'").pluck().get(token) as number;
}

export function isFull(cloud: Cloud, token: string, { capacity }: PublishedPage): boolean {
  return capacity > 0 && takenSeats(cloud, token) >= capacity;
}

/** Whoever registers now has to wait: a seat that comes free is for those who wait already, and their host gives it out. */
export function isSpokenFor(cloud: Cloud, token: string, { capacity }: PublishedPage): boolean {
  return capacity > 0 && takenSeats(cloud, token) + waitingGuests(cloud, token) >= capacity;
}

export function pageAddress({ address }: Cloud, token: string): string {
  return `${address}${cloudPaths.siteBaseUrl}/e/${token}`;
}

const pictureForm = /^data:(image\/(?:png|jpeg|gif|webp));base64,([\w+/=]+)$/;

interface Picture {
  mime: string;
  bytes: Buffer;
}

function sentPicture(given: string): Picture | undefined {
  const [, mime, b64 = ''] = pictureForm.exec(given) ?? [];
  return mime ? { mime, bytes: Buffer.from(b64, 'base64') } : undefined;
}

/** That of another page of the same host: the next event wears the picture of the last, which may be deleted. */
function pictureOfOther({ db }: Cloud, owner: string, at: string): Picture | undefined {
  const sql = 'SELECT mime, bytes FROM event_images JOIN event_pages USING (token) WHERE token = ? AND h = ? AND owner = ?';
  const [token = '', h = ''] = at.split('/');
  return db.prepare<[string, string, string], Picture>(sql).get(token, h, owner);
}

/** The address of a picture: a new one is kept here, and one of another site stays there. */
function keepPicture(
  cloud: Cloud,
  { token, owner }: Pick<Page, 'token' | 'owner'>,
  given: string | null | undefined,
  before: string,
): string {
  if (given === undefined) return before;
  const [address, here] = [given ?? '', `${cloud.address}${base}/img/`];
  if (address.startsWith(`${here}${token}/`)) return address;
  const picture = address.startsWith(here) ? pictureOfOther(cloud, owner, address.slice(here.length)) : sentPicture(address);
  if (!picture) return /^https:\/\/[^\s"'<>]+$/.test(address) ? address : '';
  const { mime, bytes } = picture;
  const h = createHash('sha256').update(bytes).digest('hex');
  cloud.db.prepare('INSERT OR REPLACE INTO event_images VALUES (?, ?, ?, ?)').run(token, h, mime, bytes);
  return `${cloud.address}${base}/img/${token}/${h}`;
}

/** The page that an app published first and heard no answer of: it asks for a new one, for the same event. */
function unheardPage({ db }: Cloud, { email }: Caller, eventId: string): Page | undefined {
  const sql = "SELECT * FROM event_pages WHERE owner = ? AND page ->> 'eventId' = ?";
  return eventId ? db.prepare<[string, string], Page>(sql).get(email, eventId) : undefined;
}

function publish(
  { eventToken, page, held, headerImage, background, mailImage }: EventOperations['publish'][0],
  cloud: Cloud,
  caller: Caller,
): EventOperations['publish'][1] {
  const { db } = cloud;
  return db.transaction(() => {
    // A page that was deleted comes back under a new address: its old one may have been handed on.
    const before = eventToken
      ? findPage(cloud, eventToken) && ownPage(cloud, caller, eventToken)
      : unheardPage(cloud, caller, page.eventId);
    const token = before?.token ?? randomHex(16);
    const own = { token, owner: caller.email };
    const pictures = {
      headerImage: keepPicture(cloud, own, headerImage, before?.headerImage ?? ''),
      background: keepPicture(cloud, own, background, before?.background ?? ''),
    };
    db.prepare(
      `INSERT INTO event_pages VALUES (@token, @owner, @page, @headerImage, @background, @held, '', @now) ON CONFLICT DO UPDATE
        SET page = excluded.page, headerImage = excluded.headerImage, background = excluded.background, held = excluded.held, downAt = ''`,
    ).run({ ...own, page: JSON.stringify(page), held, ...pictures, now: isoNow(cloud) });
    const all = { ...pictures, mailImage: keepPicture(cloud, own, mailImage ?? '', '') };
    const wanted = Object.values(all).map((url) => url.split('/').at(-1) ?? '');
    db.prepare('DELETE FROM event_images WHERE token = ? AND h NOT IN (?, ?, ?)').run(token, ...wanted);
    return { eventToken: token, url: pageAddress(cloud, token), ...all };
  })();
}

const ofPage = ['registrations', 'cancellations', 'images', 'views', 'hosts', 'checkins', 'feedback'];

/** Asked until it is confirmed, so a page that is gone already is no failure. */
function remove({ eventToken }: EventOperations['delete'][0], cloud: Cloud, caller: Caller): object {
  if (!findPage(cloud, eventToken)) return {};
  const { token } = ownPage(cloud, caller, eventToken);
  cloud.db.transaction(() => {
    for (const table of ofPage) cloud.db.prepare(`DELETE FROM event_${table} WHERE token = ?`).run(token);
    cloud.db.prepare("DELETE FROM room_names WHERE kind = 'event' AND target = ?").run(token);
    cloud.db.prepare('DELETE FROM event_pages WHERE token = ?').run(token);
  })();
  return {};
}

/** How a guest's mail names them in its link to cancel. */
export interface OwnLink {
  cancel?: string | undefined;
  key?: string | undefined;
}
function isGuests({ db }: Cloud, token: string, { cancel, key }: OwnLink): boolean {
  if (!cancel || !key) return false;
  return db.prepare('SELECT 1 FROM event_registrations WHERE token = ? AND id = ? AND key = ?').get(token, cancel, key) !== undefined;
}

/** What everybody may know: the link to an online event comes with the seat. A page that is down still lets its guests cancel. */
export function guestPage(cloud: Cloud, token: string, link: OwnLink = {}): GuestPage {
  const page = findPage(cloud, token);
  if (!page || (page.downAt && !isGuests(cloud, token, link)))
    throw new Refusal(404, 'This event page is not there any more. Ask your host for a fresh link.');
  const content = contentOf(page);
  const {
    title,
    when,
    location,
    locationUrl,
    address,
    description,
    hosts,
    startsAt,
    blocks,
    form,
    replyTo,
    brand,
    walkIn = false,
    calledOff = false,
  } = content;
  const virtual = brand.page?.virtual;
  return {
    eventToken: token,
    title,
    when,
    location,
    locationUrl,
    address,
    description,
    hosts,
    startsAt,
    walkIn,
    blocks,
    form,
    contactEmail: content.contactEmail || (replyTo.split(',')[0] ?? ''),
    brand: { ...brand, ...(brand.page && { page: { ...brand.page, virtual: virtual ? { ...virtual, joinUrl: '' } : null } }) },
    headerImage: page.headerImage,
    background: page.background,
    full: isSpokenFor(cloud, token, content),
    closed: isClosed(cloud, page, content),
    ...(calledOff && { calledOff }),
  };
}

/** Found by the page's address alone. */
export const token: z.ZodType<string> = z.string().regex(/^[0-9a-f]{32}$/, 'This link is not whole.');
export const ref: z.ZodType<string> = z
  .string()
  .default('')
  .transform((given) => (/^[\w-]{1,80}$/.test(given) ? given : ''));
const number = z.number().min(0);
const picture = z
  .string()
  .max(2 * megabyte)
  .nullish();
const text = z.string().max(20_000);

const published: z.ZodType<PublishedPage> = z.looseObject({
  eventId: z.string().max(100).default(''),
  title: text,
  when: text,
  location: text,
  locationUrl: text,
  address: text,
  description: text,
  contactEmail: text,
  hosts: z.array(z.looseObject({ name: text })).max(100),
  startsAt: number,
  endsAt: number,
  meetMins: number,
  days: z.object({ first: z.iso.date(), last: z.iso.date() }).optional(),
  capacity: number,
  fromName: text,
  replyTo: text,
  organizer: text.optional(),
  calendarDomain: text,
  brand: z.looseObject({ primary: text, accent: text, font: text, logo: z.string(), footer: text }),
  blocks: z.array(z.looseObject({ id: text, kind: text, on: z.boolean() })).max(40),
  form: z.array(z.looseObject({ key: text, label: text, type: text, required: z.boolean() })).max(20),
}) as unknown as z.ZodType<PublishedPage>;

export const pageEndpoints: Endpoint[] = [
  forHosts(
    'publish',
    {
      eventToken: z.union([token, z.literal('')]),
      page: published,
      held: number,
      headerImage: picture,
      background: picture,
      mailImage: z.string().max(megabyte).optional(),
    },
    publish,
    {
      maxBytes: 12 * megabyte,
    },
  ),
  forHosts('takeDown', { eventToken: token }, ({ eventToken }, cloud, caller) => {
    if (findPage(cloud, eventToken))
      cloud.db.prepare('UPDATE event_pages SET downAt = ? WHERE token = ?').run(isoNow(cloud), ownPage(cloud, caller, eventToken).token);
    return {};
  }),
  forHosts(
    'callOff',
    { eventToken: token, calledOff: z.boolean(), calendarSequence: number },
    ({ eventToken, ...change }, cloud, caller) => {
      const page = findPage(cloud, eventToken) && ownPage(cloud, caller, eventToken);
      if (page)
        cloud.db
          .prepare('UPDATE event_pages SET page = ? WHERE token = ?')
          .run(JSON.stringify({ ...contentOf(page), ...change }), eventToken);
      return {};
    },
  ),
  forHosts('delete', { eventToken: token }, remove),
  forHosts('takeOver', { eventToken: token }, ({ eventToken }, cloud, caller) => {
    const left = findPage(cloud, eventToken);
    if (left && left.owner !== caller.email && isHeirOf(cloud, caller, left.owner)) {
      cloud.db.prepare('UPDATE event_pages SET owner = ? WHERE token = ?').run(caller.email, eventToken);
      cloud.db.prepare("UPDATE room_names SET owner = ? WHERE kind = 'event' AND target = ?").run(caller.email, eventToken);
    }
    ownPage(cloud, caller, eventToken);
    return {};
  }),
  forGuests('get', { eventToken: token }, ({ eventToken }, cloud) => guestPage(cloud, eventToken)),
  forGuests('view', { eventToken: token, ref }, (sent, cloud) => {
    if (findPage(cloud, sent.eventToken))
      cloud.db
        .prepare('INSERT INTO event_views VALUES (?, ?, ?, 1) ON CONFLICT DO UPDATE SET count = count + 1')
        .run(sent.eventToken, sent.ref, isoNow(cloud).slice(0, 13));
    return {};
  }),
  forAnyone(
    { method: 'GET', path: `${cloudPaths.siteBaseUrl}/e/:token` },
    { token: z.string(), cancel: z.string().optional(), key: z.string().optional() },
    (sent, cloud) => pageOrWord(cloud, sent.token, sent),
  ),
  forAnyone({ method: 'GET', path: `${base}/img/:token/:h` }, { token, h: z.string() }, (sent, { db }): Reply => {
    const found = db
      .prepare<[string, string], { mime: string; bytes: Buffer }>('SELECT mime, bytes FROM event_images WHERE token = ? AND h = ?')
      .get(sent.token, sent.h);
    if (!found) throw new Refusal(404, 'There is no such picture.');
    return imageReply(found.mime, found.bytes, year);
  }),
];

/** The page as a document with the event in it, so that it stands without another request and a shared link shows what it is. */
export function pageDocument(cloud: Cloud, eventToken: string, link?: OwnLink): Reply {
  const page = guestPage(cloud, eventToken, link);
  const { title, when, description, headerImage } = page;
  const words = [whenLine(when), unmarked(description)].filter(Boolean).join(' · ').slice(0, 300);
  const preview = previewTags({ title, description: words, image: headerImage });
  const head = `<meta name="zv-fn" content="${xmlText(cloud.address + base)}">${preview}`;
  const data = `<script type="application/json" id="event-page">${JSON.stringify(page).replaceAll('<', String.raw`\u003C`)}</script>`;
  const text = cloud
    .page('event')
    .replace(/<title>.*?<\/title>/, () => `<title>${xmlText(title)}</title>${head}`)
    .replace(/<body[^>]*>/, (body) => body + data);
  return new Reply(200, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-cache', 'x-robots-tag': 'noindex' }, text);
}

/** For a browser, which shows a page in place of an answer. */
export function pageOrWord(cloud: Cloud, eventToken: string, link?: OwnLink): Reply {
  try {
    return pageDocument(cloud, eventToken, link);
  } catch (error) {
    if (error instanceof Refusal)
      return plainPage(error.status, 'This event page is not there any more', 'Ask your host for a fresh link.');
    throw error;
  }
}
