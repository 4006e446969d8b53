// Counts the opens and clicks of tracked mail, and shows the pages that its readers land on. An install's tracking id is
// the hash of a secret of its own, so tracking needs no account, and only the secret reads the figures or sets the key.
import { timingSafeEqual } from 'node:crypto';
import { z } from 'zod';
import { plainPage } from '#core/server/http/plain-page.ts';
import { Reply, type Asked } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { linkSignature, _trackPid } from '#outreach/tracking/server/signing.ts';
import { unsubscribePage, type PulledFigures, type TrackingPull } from '#outreach/tracking/shared/hosted.ts';
import type { Figures } from '#outreach/tracking/shared/track.ts';
import { forAnyone, type Cloud, type CloudService } from '../cloud.ts';

const pixel = Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64');
const fresh = { 'cache-control': 'no-store, max-age=0' };
const atOnce = 200;
const mostLinks = 100;
const none: Figures = {
  openCount: 0,
  firstOpenAt: null,
  lastOpenAt: null,
  clickCount: 0,
  firstClickAt: null,
  lastClickAt: null,
  clickedLinks: [],
  lastUa: '',
};

/** The tracking id and the token of a mail. */
interface Mail {
  p: string;
  t: string;
}

const keyOf = ({ db }: Cloud, pid: string): string | undefined =>
  db.prepare('SELECT key FROM tracking_keys WHERE pid = ?').pluck().get(pid) as string | undefined;

/** A HEAD request is a machine's look at an address, and counts for nothing. */
function count(cloud: Cloud, { p, t }: Mail, { req }: Asked, change: (figures: Figures, at: string) => Partial<Figures>): void {
  const { db } = cloud;
  if (req.method === 'HEAD' || !/^[0-9a-f]{24}$/.test(t) || !keyOf(cloud, p)) return;
  const stored = db.prepare('SELECT figures FROM tracking_mails WHERE pid = ? AND token = ?').pluck().get(p, t) as string | undefined;
  const before = stored ? (JSON.parse(stored) as Figures) : none;
  const figures = {
    ...before,
    ...change(before, new Date(cloud.now()).toISOString()),
    lastUa: (req.headers['user-agent'] ?? '').slice(0, 300),
  };
  // Rises with each change and never falls behind the clock, so an install's cursor outlives even a lost database.
  const changed = 'max(@now, (SELECT coalesce(max(changed), 0) + 1 FROM tracking_mails WHERE pid = @p))';
  db.prepare(`INSERT OR REPLACE INTO tracking_mails VALUES (@p, @t, ${changed}, @figures)`).run({
    p,
    t,
    now: cloud.now(),
    figures: JSON.stringify(figures),
  });
}

function withClick({ clickCount, firstClickAt, clickedLinks }: Figures, url: string, at: string): Partial<Figures> {
  const isNew = !clickedLinks.some((link) => link.url === url) && clickedLinks.length < mostLinks;
  const links = [...clickedLinks, ...(isNew ? [{ url, count: 0, firstAt: at, lastAt: at }] : [])];
  return {
    clickCount: clickCount + 1,
    firstClickAt: firstClickAt ?? at,
    lastClickAt: at,
    clickedLinks: links.map((link) => (link.url === url ? { ...link, count: link.count + 1, lastAt: at } : link)),
  };
}

function isSigned(cloud: Cloud, { p, t }: Mail, url: string, signature: string): boolean {
  const key = keyOf(cloud, p);
  const [given, wanted] = [Buffer.from(signature), Buffer.from(key ? linkSignature(key, p, t, url) : '')];
  return Boolean(key) && given.length === wanted.length && timingSafeEqual(given, wanted);
}

/** Only a signed link is followed unasked: any other would make this a redirect for anybody's use. */
function follow({ u, s, ...mail }: Mail & { u: string; s: string }, cloud: Cloud, asked: Asked): Reply {
  const url = /^https?:\/\//i.test(u) ? URL.parse(u) : null;
  if (!url) return plainPage(400, 'This link is broken', 'Ask the sender of the email for it again.');
  count(cloud, mail, asked, (figures, at) => withClick(figures, u.slice(0, 2000), at));
  if (isSigned(cloud, mail, u, s)) return new Reply(302, { ...fresh, location: url.href, 'referrer-policy': 'no-referrer' }, '');
  const link = `<a href="${xmlText(url.href)}" rel="noreferrer nofollow" style="overflow-wrap:anywhere">${xmlText(url.href)}</a>`;
  return plainPage(
    200,
    `You are leaving for ${url.host}`,
    'We can’t confirm who made this link. Go on only if you expected it to lead here:',
    link,
  );
}

function pull({ secret, key, since }: TrackingPull, { db }: Cloud): PulledFigures {
  const pid = _trackPid(secret);
  db.prepare('INSERT OR REPLACE INTO tracking_keys VALUES (?, ?)').run(pid, key);
  const rows = db
    .prepare<[string, number, number], { token: string; changed: number; figures: string }>(
      'SELECT token, changed, figures FROM tracking_mails WHERE pid = ? AND changed > ? ORDER BY changed LIMIT ?',
    )
    .all(pid, since, atOnce);
  const figures = Object.fromEntries(rows.map((row) => [row.token, JSON.parse(row.figures) as Figures]));
  return { ok: true, figures, cursor: rows.at(-1)?.changed ?? since, more: rows.length === atOnce };
}

const text = z.string().default('');
const hex = z.string().regex(/^[0-9a-f]{64}$/);

export const tracking: CloudService = {
  tables: `CREATE TABLE IF NOT EXISTS tracking_keys (pid TEXT PRIMARY KEY, key TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS tracking_mails (
      pid TEXT NOT NULL, token TEXT NOT NULL, changed INTEGER NOT NULL, figures TEXT NOT NULL, PRIMARY KEY (pid, token));
    CREATE INDEX IF NOT EXISTS tracking_changes ON tracking_mails (pid, changed)`,
  endpoints: [
    forAnyone<Mail>({ method: 'GET', path: cloudPaths.trackPixelBase }, { p: text, t: text }, (mail, cloud, asked) => {
      count(cloud, mail, asked, ({ openCount, firstOpenAt }, at) => ({
        openCount: openCount + 1,
        firstOpenAt: firstOpenAt ?? at,
        lastOpenAt: at,
      }));
      return new Reply(200, { ...fresh, 'content-type': 'image/gif' }, pixel);
    }),
    forAnyone({ method: 'GET', path: cloudPaths.trackClickBase }, { p: text, t: text, u: text, s: text }, follow),
    forAnyone({ method: 'POST', path: cloudPaths.trackClickBase }, { secret: hex, key: hex, since: z.number() }, pull),
    forAnyone({ method: 'GET', path: cloudPaths.siteBaseUrl + unsubscribePage }, {}, () =>
      plainPage(
        200,
        'You’re unsubscribed',
        'The sender’s app is told of it, and sends you no more of these emails. There is nothing else to do.',
      ),
    ),
  ],
};
