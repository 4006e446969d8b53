// The zone page at its token's address and at a name, and the names themselves.
import { z } from 'zod';
import { plainPage } from '#core/server/http/plain-page.ts';
import { Reply } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { closesAt } from '#zones/hub/shared/zone.ts';
import { linkKinds, nameOk } from '#zones/links/shared/named.ts';
import { forAnyone, forInstalls, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { ownPage, pageOrWord } from '../events/pages.ts';
import { previewTags } from '../preview-tags.ts';
import { ownRoom } from './owner.ts';
import { titleOf } from './notices.ts';
import { findRoom, functionPath, payloadOf } from './room.ts';

interface Named {
  kind: string;
  target: string;
  owner: string;
  isEarlier: 0 | 1;
}

// The address is the secret: it is in no referrer and no index.
const pageHeaders = {
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-cache',
  'referrer-policy': 'strict-origin',
  'x-robots-tag': 'noindex',
};

const pushWorker = `addEventListener('push', (event) => {
  const { title, body, url } = event.data.json();
  event.waitUntil(registration.showNotification(title, { body, data: url }));
});
addEventListener('notificationclick', (event) => {
  event.notification.close();
  event.waitUntil(clients.openWindow(event.notification.data));
});
`;

/** What a chat shows of a zone's link; nothing of one that takes more than its link to read. */
function previewOf(cloud: Cloud, token: string): string {
  const room = findRoom(cloud, token);
  if (!room || room.downAt || room.password || room.needsAccount || closesAt(room) < cloud.now()) return '';
  const payload = payloadOf(cloud, room);
  const { sharedBy, logoMine = '' } = payload;
  return previewTags({
    title: titleOf(payload),
    site_name: sharedBy?.company || sharedBy?.name,
    image: logoMine.startsWith('https:') ? logoMine : '',
  });
}

/** The page of this name, told in its head where to ask and, at a named address, what to show. */
function pageReply(cloud: Cloud, name: string, token: string, link?: string): Reply {
  const metas = Object.entries({ 'zv-fn': cloud.address + functionPath, 'zv-link': link })
    .flatMap(([key, content]) => (content ? `<meta name="${key}" content="${xmlText(content)}">` : []))
    .join('');
  return new Reply(
    200,
    pageHeaders,
    cloud.page(name).replace(/<head\b[^>]*>|(?=<meta\b)/i, (head) => head + metas + previewOf(cloud, token)),
  );
}

function findName({ db }: Cloud, name: string): Named | undefined {
  return db
    .prepare<[string], Named>('SELECT *, name IN (SELECT name FROM room_earlier_names) AS isEarlier FROM room_names WHERE name = ?')
    .get(name);
}

const zonePaths = ['', '/:room', '/:room/:slug'].map((rest) => cloudPaths.roomBaseUrl + rest);

export const pageEndpoints: Endpoint[] = [
  // Without a token it is the builder's preview.
  ...zonePaths.map((path) =>
    forAnyone({ method: 'GET', path }, { room: z.string().default('') }, ({ room }, cloud) => pageReply(cloud, 'zone', room)),
  ),
  forAnyone({ method: 'GET', path: `${cloudPaths.siteBaseUrl}/go/:name` }, { name: z.string() }, ({ name }, cloud) => {
    const named = findName(cloud, name.toLowerCase());
    if (named?.kind === 'event') return pageOrWord(cloud, named.target);
    if (named) return pageReply(cloud, named.kind, named.target, `${named.kind}:${named.target}`);
    return plainPage(404, 'This link leads nowhere', 'Ask the person who shared it for a fresh one.');
  }),
  forAnyone({ method: 'GET', path: '/zone-sw.js' }, {}, () => new Reply(200, { 'content-type': 'text/javascript' }, pushWorker)),

  forInstalls(
    { method: 'POST', path: `${cloudPaths.eventRoomsUrl}/nameClaim` },
    {
      name: z.string().refine(nameOk, 'A link name is 3 to 40 letters, numbers and dashes.'),
      kind: z.enum(linkKinds),
      target: z.string().regex(/^[\w-]{1,80}$/),
    },
    ({ name, kind, target }, cloud, caller) => {
      if (kind === 'zone') ownRoom(cloud, caller, target);
      else ownPage(cloud, caller, target);
      const named = findName(cloud, name);
      const isElsewhere = named && (named.kind !== kind || named.target !== target) && !named.isEarlier;
      // Nobody else gets an earlier name either: its links would lead their readers to a stranger's page.
      if (isElsewhere || (named && named.owner !== caller.email)) throw new Refusal(409, 'That name is taken.', { taken: true });
      cloud.db.transaction(() => {
        cloud.db
          .prepare('INSERT OR IGNORE INTO room_earlier_names SELECT name FROM room_names WHERE kind = ? AND target = ?')
          .run(kind, target);
        cloud.db.prepare('DELETE FROM room_earlier_names WHERE name = ?').run(name);
        cloud.db.prepare('INSERT OR REPLACE INTO room_names VALUES (?, ?, ?, ?)').run(name, kind, target, caller.email);
      })();
      return { ok: true };
    },
  ),
  forInstalls({ method: 'POST', path: `${cloudPaths.eventRoomsUrl}/nameRelease` }, { name: z.string() }, ({ name }, cloud, { email }) => {
    const named = findName(cloud, name);
    if (named?.owner !== email || named.isEarlier) throw new Refusal(404, 'That name is not held.');
    cloud.db.prepare('DELETE FROM room_names WHERE kind = ? AND target = ?').run(named.kind, named.target);
    return { ok: true };
  }),
];
