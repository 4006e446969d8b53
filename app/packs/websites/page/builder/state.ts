import type { CatalogEntry, Item, Page, Post, Starter, Value, Website } from '../../shared/website.ts';
import type { SiteStatus } from '../../shared/website-routes.ts';
import type { Walk } from '../launch/walk.ts';

export type Tab = 'pages' | 'news' | 'look' | 'publish';

export interface Builder {
  cat?: { groups: readonly string[]; blocks: CatalogEntry[]; starters: Starter[] } | undefined;
  sites: Website[];
  /** The working copy: while the user types, it is the truth. */
  site?: Website | undefined;
  status?: SiteStatus | undefined;
  /** The site that was open when another was begun. */
  before?: string;
  tab: Tab;
  /** The page that is being edited, the block and the post whose fields are open. */
  pageId: string;
  open: string;
  postId: string;
  /** Where the last save put each post, for a new one has no address of its own while its title is typed. */
  postSlugs: { [postId: string]: string };
  /** The title that is being typed for a new page. */
  newPage: string;
  /** The list of blocks to add is open. */
  adding: boolean;
  view: 'phone' | 'desktop';
  dirty: boolean;
  saving: boolean;
  saveT?: ReturnType<typeof setTimeout> | undefined;
  /** The walkthrough, while it is open in place of the builder. */
  wiz?: Walk | undefined;
}

export const S: Builder = {
  sites: [],
  tab: 'pages',
  pageId: '',
  open: '',
  postId: '',
  postSlugs: {},
  newPage: '',
  adding: false,
  view: 'desktop',
  dirty: false,
  saving: false,
};

export const byId = <Kind extends HTMLElement = HTMLElement>(id: string): Kind | null => document.getElementById(id) as Kind | null;
export const mount = (): HTMLElement | null => byId('wsMount');

/** The record takes only ids of this form. */
export const freshId = (prefix: 'pg' | 'b' | 'post'): string => `${prefix}-${crypto.randomUUID().replaceAll('-', '').slice(0, 12)}`;

export const pageNow = (): Page | undefined => S.site?.pages.find(({ id }) => id === S.pageId);
export const findBlock = (id: string): Page['blocks'][number] | undefined =>
  S.site?.pages.flatMap(({ blocks }) => blocks).find((block) => block.id === id);
export const kindOf = (kind: string): CatalogEntry | undefined => S.cat?.blocks.find((entry) => entry.kind === kind);

type Holder = { [key: string]: unknown };

/** Walks along a dotted key, making what is missing on the way, and sets its last part. */
function setDeep(into: Holder, key: string, value: unknown): void {
  const parts = key.split('.');
  const last = parts.pop()!;
  let holder = into;
  for (const part of parts) {
    if (typeof holder[part] !== 'object' || !holder[part]) holder[part] = {};
    holder = holder[part] as Holder;
  }
  holder[last] = value;
}

/** Where a path leads: `site|theme.accent`, `post|ID|title`, `BLOCK|heading` or `BLOCK|items|2|image`. */
export function setPath(path: string, value: Value): void {
  const [of = '', first = '', second, third] = path.split('|');
  if (!S.site) return;
  if (of === 'site') return setDeep(S.site as unknown as Holder, first, value);
  if (of === 'post') {
    const post = S.site.posts.find(({ id }) => id === first);
    if (post && second) Object.assign(post, { [second]: value });
    return;
  }
  const block = findBlock(of);
  if (!block) return;
  if (second === undefined || third === undefined) block[first] = value;
  else {
    const items = listOf(block, first);
    const item = items[Number(second)];
    if (item && !Array.isArray(value)) item[third] = value;
  }
}

/** One of a block's lists, made when it is missing. */
export function listOf(block: Page['blocks'][number], key: string): Item[] {
  const list = block[key];
  if (Array.isArray(list)) return list;
  const made: Item[] = [];
  block[key] = made;
  return made;
}

export function valueAt(path: string): unknown {
  const [of = '', first = '', second, third] = path.split('|');
  if (of === 'site') return first.split('.').reduce<unknown>((holder, key) => (Object(holder) as Holder)[key], S.site);
  if (of === 'post') return S.site?.posts.find(({ id }) => id === first)?.[second as keyof Post];
  const value = findBlock(of)?.[first];
  return third === undefined ? value : Array.isArray(value) ? value[Number(second)]?.[third] : undefined;
}
