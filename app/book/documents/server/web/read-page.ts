import { DomUtils, parseDocument } from 'htmlparser2';

type Parent = ReturnType<typeof parseDocument>;
type Node = Parent['children'][number];
const { findAll, findOne, textContent } = DomUtils;

const neverRead = 'head title script style noscript svg template iframe form button select dialog'.split(' ');
const endsLine = new Set(
  'p div tr li blockquote table ul ol dl dd dt section article header footer figure figcaption pre details summary'.split(' '),
);
const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim();
/** Soft hyphens and their like stand within words, which no search would find then. */
const withoutHints = (text: string): string => text.replace(/[\u00ad\u200b\u2060\ufeff]/g, '');

/** Links and the like that touch in the source mostly stand apart on the page; marks within a word are part of it. */
const withinWords = new Set('b strong i em u s small sub sup mark font wbr abbr'.split(' '));
const [opens, closes] = ['\ue000', '\ue001'];
const apart = (text: string): string => text.replace(/\ue001\ue000/g, ' ').replace(/[\ue000\ue001]/g, '');

/** Some servers put a whole page into one form. */
const isPageItself = (form: Node): boolean =>
  'children' in form && Boolean(findOne(({ name }) => /^(?:h1|main|article|nav|footer)$/.test(name), form.children));

/** A node as Markdown, as far as headings and lists go. */
function written(node: Node, skipped: ReadonlySet<string>): string {
  if (!('attribs' in node)) return node.type === 'text' ? node.data.replace(/\s+/g, ' ') : '';
  if (skipped.has(node.name) && !(node.name === 'form' && isPageItself(node))) return ' ';
  const inner = node.children.map((child) => written(child, skipped)).join('');
  const level = Number(/^h([1-6])$/.exec(node.name)?.[1]);
  const heading = level ? oneLine(apart(inner)) : '';
  if (level) return heading ? `\n\n${'#'.repeat(level)} ${heading}\n\n` : '\n';
  if (node.name === 'br') return '\n';
  if (node.name === 'li') return `\n- ${inner.trimStart()}\n`;
  if (endsLine.has(node.name)) return ` ${inner}\n`;
  if (/^t[dh]$/.test(node.name)) return `${inner}  `;
  return withinWords.has(node.name) ? inner : `${opens}${inner}${closes}`;
}

function textOf(nodes: Node[], skipped: string[]): string {
  const lines = apart(nodes.map((node) => written(node, new Set(skipped))).join(''))
    .split('\n')
    .map(oneLine);
  return withoutHints(lines.filter((line) => line !== '-').join('\n'))
    .replace(/\n{3,}/g, '\n\n')
    .replace(/^(- .*)\n\n(?=- )/gm, '$1\n')
    .trim();
}

/** All that a page says. */
export function plainText(html: string): string {
  return textOf(parseDocument(html).children, neverRead);
}

export interface PageText {
  title: string;
  text: string;
}

/** What a page is about, without its menus and its frame. */
export function readPage(html: string): PageText {
  const { children } = parseDocument(html);
  const named = (name: string, within: Node[] = children) => findAll((element) => element.name === name, within);
  const articles = named('article').filter(
    (one, _, all) => !all.some((other) => other !== one && findOne((inner) => inner === one, other.children)),
  );
  const content = named('main').length ? named('main').slice(0, 1) : articles;
  const text = textOf(content.length ? content : children, [...neverRead, 'nav', 'aside', ...(content.length ? [] : ['header', 'footer'])]);
  const own = oneLine(withoutHints(textContent(named('title').slice(0, 1))));
  const title = /^# (.+)/m.exec(text)?.[1] || own.split(/\s[^\p{L}\p{N}_\s]\s/u)[0] || own;
  return { title: title.slice(0, 140), text };
}

/** The pages that belong with an address: those on its host, in its folder or below. */
export interface Scope {
  host: string;
  prefix: string;
}
const siteOf = (host: string): string => host.replace(/^www\./, '');

export function scopeOf(address: string): Scope {
  const { host, pathname } = new URL(address);
  // `/docs` leads to `/docs/…`, while `/docs/start` leads to what stands beside it.
  const folder = pathname.replace(/[^/]*$/, '');
  return { host, prefix: folder === '/' && !pathname.includes('.') ? pathname : folder };
}
export function isInScope(address: string, { host, prefix }: Scope): boolean {
  const url = new URL(address);
  return siteOf(url.host) === siteOf(host) && `${url.pathname}/`.startsWith(prefix.replace(/\/?$/, '/'));
}

/** The same for two ways of writing one page's address. */
export function addressKey(address: string): string {
  const { host, pathname, search } = new URL(address);
  return siteOf(host) + pathname.replace(/\/$/, '') + search;
}

/** What the last part of a path says, if anything. */
export function lastSegment({ pathname }: URL): string {
  const segment = pathname.split('/').findLast(Boolean) ?? '';
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

const NOT_PAGE = /\.(pdf|docx?|xlsx?|pptx?|csv|zip|gz|dmg|exe|png|jpe?g|gif|webp|svg|ico|mp[34]|mov|webm|css|js|json|xml|rss|woff2?)$/i;

export function linksOf(html: string, baseUrl: string, scope: Scope): { url: string; title: string }[] {
  const seen = new Set([addressKey(baseUrl)]);
  const { children } = parseDocument(html);
  for (const unread of findAll(({ name }) => name === 'noscript' || name === 'template', children)) DomUtils.removeElement(unread);
  // A page may say what its links are to be read from.
  const from = URL.parse(findOne(({ name, attribs }) => name === 'base' && 'href' in attribs, children)?.attribs['href'] ?? '', baseUrl);
  return findAll(({ name }) => name === 'a', children).flatMap((anchor) => {
    const url = URL.parse(anchor.attribs['href']?.trim() ?? '', from?.href ?? baseUrl);
    if (
      !url ||
      !/^https?:$/.test(url.protocol) ||
      NOT_PAGE.test(url.pathname) ||
      !isInScope(url.href, scope) ||
      seen.has(addressKey(url.href))
    )
      return [];
    url.hash = '';
    seen.add(addressKey(url.href));
    return { url: url.href, title: (oneLine(withoutHints(textContent(anchor))) || lastSegment(url).replace(/[-_]+/g, ' ')).slice(0, 120) };
  });
}
