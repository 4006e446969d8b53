// Serves a zone's page inside the app. It runs as a foreign origin, and its view key opens that one zone's operations alone.
import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { builtPage } from '#core/server/http/page.ts';
import { plainPage } from '#core/server/http/plain-page.ts';
import { tokenHash } from '#core/server/http/secret.ts';
import { Reply } from '#core/server/reply.ts';
import { FN_LINE } from '#zones/reader-page/shared/links.ts';
import { frameSandbox } from '../shared/net-zone.ts';
import { ID_RE } from './inbound.ts';

/** A key lives for this long after its page last asked. */
const idleMs = 12 * 3_600_000;
/** Nothing mails from here, so the page offers no mail, nor the sign-in that needs a mailed code. */
const IN_APP_CSS =
  '#subBtn, #emailBtn, #whoChip, #qaEmailBtn, .zp-card:has([onclick*="openSubscribe"]), .zp-foot { display: none !important }';

export interface Views {
  newKey(zoneId: string): string;
  viewOk(zoneId: string, key: string): boolean;
}
export const views: Service<Views> = service('the open pages of net zones');

export function makeViews({ now }: Pick<App, 'now'>): Views {
  const open = new Map<string, { zoneId: string; usedAt: number }>();
  return {
    newKey(zoneId) {
      for (const [hash, { usedAt }] of open) if (now() - usedAt > idleMs) open.delete(hash);
      const key = randomBytes(24).toString('hex');
      open.set(tokenHash(key), { zoneId, usedAt: now() });
      return key;
    },
    viewOk(zoneId, key) {
      const view = open.get(tokenHash(key));
      if (view?.zoneId !== zoneId || now() - view.usedAt > idleMs) return false;
      view.usedAt = now();
      return true;
    },
  };
}

export function door({ viewOk }: Views, { method = '', url = '' }: Pick<IncomingMessage, 'method' | 'url'>): boolean {
  const asked = URL.parse(url, 'http://127.0.0.1');
  const zoneId = /^\/api\/netzone\/fn\/([0-9a-f]{32})$/.exec(asked?.pathname ?? '')?.[1];
  return /^(?:POST|OPTIONS)$/i.test(method) && zoneId !== undefined && viewOk(zoneId, asked?.searchParams.get('k') ?? '');
}

/** Empty when the markup can't be bound to this zone and key. */
export function pageHtml(markup: string, zoneId: string, key: string): string {
  if (!ID_RE.test(zoneId) || !/^[0-9a-f]{48}$/.test(key) || !markup.includes(FN_LINE)) return '';
  const inHead = [`<meta name="zv-link" content="zone:${zoneId}">`, '<meta name="zv-netzone" content="1">', `<style>${IN_APP_CSS}</style>`];
  return markup
    .replace(FN_LINE, `var FN_URL = "/api/netzone/fn/${zoneId}?k=${key}";`)
    .replace(/<head\b[^>]*>/i, (head) => [head, ...inHead, ''].join('\n'));
}

export function servePage(app: App, id: string): Reply {
  if (app.store.text('net_zone', id) === null) return plainPage(404, 'This zone is not here', 'Open it again from Shares.');
  const page = pageHtml(String(app.use(builtPage)('/pages/zone')?.body ?? ''), id, app.use(views).newKey(id));
  if (!page) return plainPage(503, 'The zone page is not built yet', 'Run npm run build, then start the app again.');
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    'referrer-policy': 'no-referrer',
    // Somebody else wrote what it shows: also outside its frame it must not count as one of the app's own pages.
    'content-security-policy': `sandbox ${frameSandbox}; frame-ancestors 'self'`,
  };
  return new Reply(200, headers, page);
}
