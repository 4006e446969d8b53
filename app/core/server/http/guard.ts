import type { App } from '../app.ts';
import type { Answered, Guest } from '../feature.ts';
import { refuse, type Asked, type Reply } from '../reply.ts';
import type { BrowserDoor } from './browser.ts';
import { plainPage } from './plain-page.ts';
import { isPackaged } from '../version.ts';
import { sameSecret } from './secret.ts';

/** Tells why a request may not enter; nothing when it may. Decided from memory, before anything waits. */
export type Guard = (asked: Asked, entry: Answered | undefined, guest?: Guest) => Reply | undefined;

/**
 * Lets in the app's own windows and processes. A re-bound name fails at the host, another site's page at the origin,
 * and whoever is left must hold the launch key or the browser's cookie, or satisfy the route's own `admits`.
 */
export function makeGuard(app: App, key: string, browser: BrowserDoor, lan: Guard): Guard {
  const hosts = new Set<string>();
  const isOwn = (host: string): boolean => {
    if (!hosts.size && app.port) for (const name of ['127.0.0.1', 'localhost', '[::1]']) hosts.add(`${name}:${app.port}`);
    return hosts.has(host);
  };
  return (asked, entry, guest) => {
    if (asked.fromLan) return lan(asked, entry);
    const { host = '', origin } = asked.req.headers;
    if (!isOwn(host)) return refuse(403, 'This server answers only to its own address.');
    if (guest) return asGuest(guest, entry);
    if (asked.req.method === 'OPTIONS' && entry?.anyOrigin) return undefined;
    const own = origin === undefined || isOwn(origin.replace('http://', ''));
    if (own && isFromOwnPage(asked) && (sameSecret(String(asked.req.headers['x-zv-key'] ?? ''), key) || browser.admits(asked.req)))
      return undefined;
    if (entry?.admits?.(asked, app)) return undefined;
    if (!own) return refuse(403, 'Another site can’t ask the app.');
    // Whoever waits for the server to start asks for "/" too, without a browser to show a page.
    if (asked.url.pathname !== '/' || !asked.req.headers.accept?.includes('text/html'))
      return refuse(403, 'This request does not come from the app.');
    browser.invite();
    const where = isPackaged ? 'Use the windows of the zovira app.' : 'Open the address that the server shows where it was started.';
    return plainPage(403, 'zovira does not know this window yet', where);
  };
}

/**
 * Whether a browser sends this for a page of the app, or for the person at it. The shell and the cookie jar prove who has
 * the window, not who chose the address: a picture from elsewhere may redirect to one of the app's. Another program's page
 * on this computer counts as the same site, whatever its port.
 */
function isFromOwnPage({ req }: Asked): boolean {
  const from = req.headers['sec-fetch-site'] ?? 'same-origin';
  return from === 'same-origin' || from === 'none';
}

function asGuest({ routes }: Guest, entry: Answered | undefined): Reply | undefined {
  if (!entry) return refuse(404, 'There is nothing at this address.');
  const isOpen = routes.some(({ method, path }) => method === entry.method && path === entry.path);
  return isOpen ? undefined : refuse(403, 'This can be done only in zovira itself.');
}
