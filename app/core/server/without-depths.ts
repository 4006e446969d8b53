/** Browsers nest a quarter as deep. Texts whose tags are never closed look deeper than they are. */
const farTooDeep = 2000;
/** What ends by itself where one of these begins. */
const endedBy: { readonly [tag: string]: readonly string[] } = {
  p: ['p'],
  li: ['li'],
  td: ['td', 'th'],
  th: ['td', 'th'],
  tr: ['td', 'th', 'tr'],
};
const hasNoEnd = /^(?:area|br|col|embed|hr|img|input|link|meta|source|track|wbr)$/;

/**
 * HTML from outside without the tags that stand far too deep, for any parser. For each tag these move all that are open around it:
 * a mail of nothing but lists within lists would hold the app for ten seconds.
 */
export function withoutDepths(html: string): string {
  if (html.length < farTooDeep * '<b>'.length) return html;
  const open: string[] = [];
  const counts = new Map<string, number>();
  const count = (tag: string, more: number): unknown => counts.set(tag, (counts.get(tag) ?? 0) + more);
  return html.replace(/<(\/?)([a-z][\w:-]*)[^<>]*>/gi, (written, slash: string, name: string) => {
    const tag = name.toLowerCase();
    if (hasNoEnd.test(tag) || (slash && !counts.get(tag))) return written;
    const ended = Object.hasOwn(endedBy, tag) ? endedBy[tag]! : [];
    for (let last = open.at(-1); last && (slash ? counts.get(tag) : ended.includes(last)); last = open.at(-1)) {
      count(last, -1);
      open.pop();
      if (slash && last === tag) break;
    }
    const isDeep = open.length > farTooDeep;
    if (!slash) {
      open.push(tag);
      count(tag, 1);
    }
    return isDeep ? '' : written;
  });
}
