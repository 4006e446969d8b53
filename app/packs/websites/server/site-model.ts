import { newId as randomId } from '#core/shared/records.ts';
import { searched } from '#core/shared/searched.ts';
import { siteNameFrom } from '../shared/firebase.ts';
import {
  mostOf,
  networks,
  TABLE,
  type Block,
  type Field,
  type Item,
  type Option,
  type PlainField,
  type Value,
  type Website,
} from '../shared/website.ts';
import { BLOCKS } from './blocks/index.ts';
import { FONTS } from './look.ts';
import { fileOf, isSitePath, slugify } from './text.ts';

export { slugify, TABLE };

export const newId = (prefix: string): string => randomId(`${prefix}-`, 5);
const isId = (id: unknown): id is string => typeof id === 'string' && /^[a-z]{1,8}-[a-z0-9]{4,20}$/i.test(id);

/** Names of the published site's own folders and files. */
const reserved: ReadonlySet<string> = new Set(['assets', '404', 'index', 'img', 'api']);

type Given = { readonly [field: string]: unknown };
const given = (value: unknown): Given => (typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Given) : {});
const listOf = (value: unknown): Given[] => (Array.isArray(value) ? value.map(given) : []);
const line = (value: unknown, most = 300): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim().slice(0, most) : '';
const long = (value: unknown, most = 12_000): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).replaceAll('\r', '').slice(0, most) : '';
const yes = (value: unknown): boolean => value === true || value === 'true' || value === 1;

export function imageRef(value: unknown): string {
  const text = line(value, 1000);
  return /^(?:img\/[\w.-]{4,80}|https:\/\/[^\s"'<>]{4,600})$/i.test(text) ? text : '';
}
function linkTo(value: unknown): string {
  const text = line(value, 600);
  const isLink = text.startsWith('page:')
    ? isId(text.slice(5))
    : /^(?:https?:\/\/|mailto:|tel:)[^\s"'<>]+$/i.test(text) || isSitePath(text);
  return isLink ? text : '';
}
/** Empty for what is no web address. */
const webAddress = (value: unknown): string => {
  const text = line(value, 400);
  return /^https?:\/\/[^\s"'<>]+$/i.test(text) ? text : '';
};
const colour = (value: unknown): string => (/^#[\da-f]{6}$/i.test(String(value)) ? String(value).toLowerCase() : '');
const day = (value: unknown): string => /^\d{4}-\d\d-\d\d/.exec(line(value))?.[0] ?? '';
const valueOf = (option: Option): string => (typeof option === 'string' ? option : option[0]);

function cleanNumber(value: unknown, min = 0, max = 1_000_000): number | undefined {
  const text = line(value);
  const number = Number(text);
  return text && Number.isFinite(number) ? Math.min(max, Math.max(min, Math.round(number))) : undefined;
}

/** One value as the field allows it; undefined leaves the field out. */
export function cleanVal(field: PlainField, value: unknown): Item[string] | undefined;
export function cleanVal(field: Field, value: unknown): Value | undefined;
export function cleanVal(field: Field, value: unknown): Value | undefined {
  switch (field.type) {
    case 'text':
      return line(value, field.max);
    case 'longtext':
      return long(value, field.max);
    case 'number':
      return cleanNumber(value, field.min, field.max);
    case 'select':
      return field.options.map(valueOf).find((option) => option === value) ?? valueOf(field.options[0]!);
    case 'toggle':
      return yes(value);
    case 'image':
      return imageRef(value);
    case 'link':
      return linkTo(value);
    case 'items':
      return listOf(value)
        .slice(0, mostOf(field))
        .map((entry) => cleanItem(field.item, entry))
        .filter((item) => Object.keys(item).length);
    default:
      return undefined;
  }
}

function cleanItem(fields: readonly PlainField[], entry: Given): Item {
  const cleaned = fields.map((field) => [field.key, cleanVal(field, entry[field.key])] as const);
  return Object.fromEntries(cleaned.filter((pair): pair is [string, Item[string]] => pair[1] !== undefined && pair[1] !== ''));
}

/** The block with what its kind allows; nothing for a kind that isn't there. */
export function cleanBlock(sent: unknown): Block | undefined {
  const block = given(sent);
  const kind = String(block['kind']);
  const known = BLOCKS.get(kind);
  if (!known) return undefined;
  const cleaned: Block = { id: isId(block['id']) ? block['id'] : newId('b'), kind };
  for (const field of known.fields) {
    const value = cleanVal(field, Object.hasOwn(block, field.key) ? block[field.key] : known.defaults?.[field.key]);
    if (value !== undefined) cleaned[field.key] = value;
  }
  const anchor = slugify(block['anchor']);
  return anchor ? { ...cleaned, anchor } : cleaned;
}

/** Gives each its own: a text that is taken or reserved gets a number. */
function ownSlugs(): (text: string, fallback: string) => string {
  const taken = new Set(reserved);
  return (text, fallback) => {
    const wanted = slugify(text) || slugify(fallback);
    let slug = wanted;
    for (let count = 2; taken.has(slug); count++) slug = `${wanted.slice(0, 46)}-${count}`;
    taken.add(slug);
    return slug;
  };
}

/** The same id twice would let one page or post stand for another. */
function ownIds(): (id: unknown, prefix: string) => string {
  const taken = new Set<string>();
  return (sent, prefix) => {
    const id = isId(sent) && !taken.has(sent) ? sent : newId(prefix);
    taken.add(id);
    return id;
  };
}

/** An address that was only typed, and never online, leads nobody here. */
function formerSlugs(id: string, slug: string, { pages, publish }: Website): string[] {
  const { formerSlugs: known = [], slug: before = '' } = pages.find((page) => page.id === id) ?? {};
  const wasOnline = before && publish.lastPages?.[fileOf(before)];
  return [...new Set([...known, ...(wasOnline ? [before] : [])])].filter((former) => former !== slug);
}

function cleanPages(sent: unknown, stored?: Website): Website['pages'] {
  const [slugFor, idFor, blockId] = [ownSlugs(), ownIds(), ownIds()];
  return listOf(sent).map((page, at) => {
    const title = line(page['title'], 120) || (at ? 'Untitled' : 'Home');
    const blocks = Array.isArray(page['blocks']) ? page['blocks'].flatMap((block) => cleanBlock(block) ?? []) : [];
    const id = idFor(page['id'], 'p');
    const slug = at ? slugFor(line(page['slug']) || title, 'page') : '';
    const former = stored ? formerSlugs(id, slug, stored) : [];
    return {
      id,
      slug,
      title,
      nav: page['nav'] === undefined || yes(page['nav']),
      description: line(page['description']),
      blocks: blocks.map((block) => ({ ...block, id: blockId(block.id, 'b') })),
      ...(former.length > 0 && { formerSlugs: former }),
    };
  });
}

function cleanPosts(sent: unknown): Website['posts'] {
  const [slugFor, idFor] = [ownSlugs(), ownIds()];
  return listOf(sent).map((post) => {
    const title = line(post['title'], 160);
    const published = post['published'] === undefined || yes(post['published']);
    const known = line(post['slug']);
    return {
      id: idFor(post['id'], 'n'),
      // In the letters that everybody can type, as the builder names a new page. A draft may still get another title.
      slug: known || (published && title) ? slugFor(known || searched(title), 'post') : '',
      title,
      date: day(post['date']),
      image: imageRef(post['image']),
      summary: line(post['summary'], 400),
      body: long(post['body'], 40_000),
      published,
    };
  });
}

const projectName = (value: unknown): string => /^[a-z\d][a-z\d-]{0,62}$/.exec(line(value).toLowerCase())?.[0] ?? '';

/**
 * The site as it may be stored, from what the builder sent. What wasn't sent stays as it is; of the publish history the
 * builder changes nothing.
 */
export function cleanSite(sent: unknown, stored?: Website): Website {
  const site: Given = { ...stored, ...given(sent) };
  const [theme, contact, social] = [given(site['theme']), given(site['contact']), given(site['social'])];
  const { firebaseSite, project, autoPublish } = { ...stored?.publish, ...given(given(sent)['publish']) } as Given;
  const font = String(theme['font']);
  return {
    ...stored,
    id: stored?.id ?? (isId(site['id']) ? site['id'] : newId('site')),
    name: line(site['name'], 120) || 'My website',
    tagline: line(site['tagline'], 200),
    theme: { accent: colour(theme['accent']), font: isFont(font) ? font : 'modern' },
    contact: { email: line(contact['email'], 200), phone: line(contact['phone'], 60), address: line(contact['address']) },
    social: Object.fromEntries(Object.keys(networks).map((network) => [network, webAddress(social[network])])),
    domain: webAddress(site['domain']),
    pages: cleanPages(site['pages'], stored),
    posts: cleanPosts(site['posts']),
    publish: {
      ...stored?.publish,
      firebaseSite: siteNameFrom(line(firebaseSite)),
      project: projectName(project),
      autoPublish: yes(autoPublish),
    },
  };
}
const isFont = (font: string): font is Website['theme']['font'] => Object.hasOwn(FONTS, font);
