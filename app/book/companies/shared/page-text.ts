/** Each pattern also takes what is never closed, so that a page can't make the search go over its end again and again. */
const unseen = /<(script|style)\b[^]*?(?:<\/\1\b[^>]*(?:>|$)|$)|<!--[^]*?(?:-->|$)|<[^>]*(?:>|$)|&[a-z]+;/gi;

/** The words of a web page, its title and description first. */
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
