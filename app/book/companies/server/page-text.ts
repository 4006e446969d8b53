import type { App } from '#core/server/app.ts';
import { pageUpTo } from '#core/server/outbound/body-up-to.ts';
import { pageText } from '../shared/page-text.ts';

const patienceMs = 9000;
const mostBytes = 4 * 1024 * 1024;

/** A web page as plain text of at most `cap` characters, its title and description first; empty when it can't be read. */
export async function grab(app: App, pageUrl: string, cap: number): Promise<string> {
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(), patienceMs);
  try {
    const headers = { 'user-agent': 'Mozilla/5.0 (compatible; zovira-enrich/1.0)' };
    const page = await app.fetch('website', pageUrl, { outside: true, headers, signal: late.signal }).finally(() => clearTimeout(timer));
    const isText = /text|html|xml/i.test(page.headers.get('content-type') ?? 'html');
    return page.ok && isText ? pageText(await pageUpTo(page, mostBytes)).slice(0, cap) : '';
  } catch {
    return '';
  }
}
