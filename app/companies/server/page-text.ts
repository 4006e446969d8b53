import type { App } from '#core/server/app.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';

const patienceMs = 9000;
const mostBytes = 4 * 1024 * 1024;

/** A web page as plain text of at most `cap` characters, its title and description first; empty when it can't be read. */
export async function grab(app: App, pageUrl: string, cap: number): Promise<string> {
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(), patienceMs);
  try {
    const headers = { 'user-agent': 'Mozilla/5.0 (compatible; zovira-enrich/1.0)' };
    const page = await app.fetch('website', pageUrl, { outside: true, headers, signal: late.signal }).finally(() => clearTimeout(timer));
    return page.ok ? pageText((await bodyUpTo(page, mostBytes)).toString('utf8')).slice(0, cap) : '';
  } catch {
    return '';
  }
}

/** Each pattern also takes what is never closed, so that a page can't make the search go over its end again and again. */
const unseen = /<(script|style)\b[^]*?(?:<\/\1\b[^>]*(?:>|$)|$)|<!--[^]*?(?:-->|$)|<[^>]*(?:>|$)|&[a-z]+;/gi;

export function pageText(html: string): string {
  const title = /<title\b[^>]*(?:>|$)([^<]*)/i.exec(html)?.[1] ?? '';
  const about = descriptionIn(html);
  const text = html.replace(unseen, ' ').replace(/\s+/g, ' ').trim();
  return `Title: ${title}${about ? `\nMeta: ${about}` : ''}\n${text}`;
}

function descriptionIn(html: string): string {
  for (const [tag] of html.matchAll(/<meta\b[^>]*(?:>|$)/gi)) {
    const [, after] = tag.split(/\sname\s*=\s*["']description["']/i);
    const [, double, single] = /\scontent\s*=\s*(?:"([^"]*)"|'([^']*)')/i.exec(after ?? '') ?? [];
    if (double || single) return double || single || '';
  }
  return '';
}
