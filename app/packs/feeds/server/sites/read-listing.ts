/** One listing's page as a card: from what it tells search engines, else from its words. */
import { DomUtils, parseDocument } from 'htmlparser2';
import { rawLines } from '#core/shared/raw-lines.ts';
import { text, type Fields } from '#book/records/shared/first-text.ts';
import { _toNumber } from '#book/records/shared/typed-number.ts';
import { stateCode, US_STATES } from '#insight/maps/shared/us-states.ts';
import { partsOf, streetOf } from '#packs/homes/shared/address-key.ts';
import type { ListingCard } from '../../shared/feeds.ts';
import { pageFacts } from './page-facts.ts';

type Nodes = ReturnType<typeof parseDocument>['children'];
const { findAll } = DomUtils;

/** A former price stands there crossed out, by its element or by its style. */
const isFormer = ({ name, attribs }: { name: string; attribs: { [name: string]: string } }): boolean =>
  /^(?:s|strike|del)$/.test(name) ||
  /\b(?:old|was|original|previous)[-_]?price\b|\bline-through\b/i.test(`${attribs['class'] ?? ''} ${attribs['style'] ?? ''}`);

/** All that the page shows, each element on a line of its own. */
const wordsOf = (nodes: Nodes): string =>
  nodes
    .map((node) =>
      node.type === 'text'
        ? node.data
        : node.type === 'tag' && !isFormer(node) && !/^(?:title|noscript|template|nav|footer|select|datalist)$/.test(node.name)
          ? `\n${wordsOf(node.children)}\n`
          : '',
    )
    .join('');

/** Every object in the page's structured data, the outer ones first. */
function structured(nodes: Nodes): Fields[] {
  const found: Fields[] = [];
  const gather = (value: unknown, depth: number): void => {
    if (!value || typeof value !== 'object' || depth > 8 || found.length > 500) return;
    if (!Array.isArray(value)) found.push(value as Fields);
    for (const inner of Object.values(value)) gather(inner, depth + 1);
  };
  for (const script of findAll(({ name, attribs }) => name === 'script' && /ld\+json/i.test(attribs['type'] ?? ''), nodes))
    try {
      gather(JSON.parse(DomUtils.textContent(script)), 0);
    } catch {
      // A site's own mistake; its words remain.
    }
  return found;
}

const isType = (entry: Fields, pattern: RegExp): boolean => [entry['@type']].flat().some((type) => pattern.test(text(type)));
const first = (entries: readonly Fields[], ...keys: string[]): string =>
  keys
    .map((key) => entries.map((entry) => text(entry[key]) || text((Object(entry[key]) as Fields)['value'])).find(Boolean))
    .find(Boolean) ?? '';
const matched = (words: string, ...patterns: RegExp[]): string =>
  patterns.map((pattern) => pattern.exec(words)?.[1]?.trim()).find(Boolean) ?? '';

const unit = String.raw`(?:,\s*(?:[Uu]nit|UNIT|[Aa]pt\.?|APT\.?|[Ss]uite|[Ss]te\.?|#)\s*#?\s*[\w-]{1,6}\b)?`;
const number = String.raw`(?:\b(?:Lot|LOT) )?(?:\b[NSEW])?\d+[\w-]*`;
const region = `([A-Z]{2}|${Object.values(US_STATES).join('|').replace('|Virginia', '|(?<!West )Virginia')})`;
const town = String.raw`([A-Za-z][A-Za-z .'’-]{1,40}),?\s+${region}\b(?:\s*,?\s*(\d{5}))?`;
const inOneLine = new RegExp(String.raw`(${number} [^,|–—\n]{3,60}${unit}),\s*${town}`);
/** A street alone, as a page is often called by it. */
const streetAlone = new RegExp(
  String.raw`^(${number} (?!(?:[\w.]+ )?(?:beds?|bedrooms?|baths?|homes?|listings?|acres?|sq)\b)[^,|–—\n]{3,60}?${unit})\s*(?:[,|–—]|$)`,
  'i',
);
const townLine = new RegExp(`^${town}`);
const labelled = (words: string, label: string, value: string): string =>
  new RegExp(String.raw`^(?:${label})\s*:?\s*(${value})$`, 'im').exec(words)?.[1] ?? '';

/** An address in a table of facts, a line for each of its parts. */
function inTable(words: string): string[] | undefined {
  const street = labelled(words, '(?:street |property |full )?address', String.raw`${number} [^,|\n]{3,60}`);
  const city = labelled(words, 'city|town', "[A-Za-z][A-Za-z .'’-]{1,40}");
  return street && city
    ? ['', street, city, labelled(words, 'state', '[A-Za-z ]{2,20}'), labelled(words, 'zip(?: ?code)?|postal code', String.raw`\d{5}`)]
    : undefined;
}

/** A site may write its descriptions as HTML. */
export const plainWords = (said: string): string =>
  /<\w|&#?\w+;/.test(said)
    ? wordsOf(parseDocument(said).children)
        .replaceAll(/\s*\n\s*/g, '\n')
        .trim()
    : said;

/** Some services count the half baths behind the point: "2.1" has two whole ones and a half. */
const wholeBaths = (said: string): string =>
  said.replace(/^(\d+)\.([1-4])$/, (_, whole: string, half: string) => String(Number(whole) + Number(half) / 2));

const parts: { readonly [sign: string]: string } = { '¼': '0.25', '½': '0.5', '¾': '0.75' };
function acresIn(words: string): string {
  const [, size = '', above, below] = /(?<![\d.,/])((\d+)\/(\d+)|[¼½¾]|\d[\d,]*(?:\.\d+)?|\.\d+)[ -]?acres?\b/i.exec(words) ?? [];
  if (!size) return '';
  const acres = above ? String(Math.round((Number(above) / Number(below)) * 100) / 100) : (parts[size] ?? size.replace(/^\./, '0.'));
  return `${acres} ${acres === '1' ? 'acre' : 'acres'}`;
}

/** Where a picture's address stands; until it comes into view, its `src` may hold a blank one. */
const lateSources = ['data-src', 'data-lazy-src', 'data-lazy', 'data-original', 'src'];

function pictures(nodes: Nodes, entries: readonly Fields[], meta: (name: string) => string[], pageUrl: string): string[] {
  const told = entries
    .filter((entry) => !isType(entry, /organization|person|agent|logo|website/i))
    .flatMap(({ image, photo }) => [image, photo].flat());
  const urlOf = (value: unknown): string =>
    text(value) || text((Object(value) as Fields)['url']) || text((Object(value) as Fields)['contentUrl']);
  const named = [...told.map(urlOf), ...meta('og:image'), ...meta('og:image:secure_url')];
  const cover = URL.parse(named.find(Boolean) ?? '', pageUrl);
  const shown = findAll(({ name }) => name === 'img', nodes).map(
    ({ attribs }) => lateSources.map((one) => attribs[one]).find(Boolean) ?? '',
  );
  // The other pictures of a page are logos and faces: a home's come from where its first one does.
  const alike = shown.filter((src) => {
    const url = URL.parse(src, pageUrl);
    return (
      url &&
      cover &&
      url.host === cover.host &&
      url.pathname.split('/').slice(0, -1).join('/') === cover.pathname.split('/').slice(0, -1).join('/')
    );
  });
  const found = new Map<string, string>();
  for (const src of [...named, ...alike]) {
    const url = src ? URL.parse(src, pageUrl) : null;
    if (url && /^https?:$/.test(url.protocol) && !found.has(url.pathname)) found.set(url.pathname, url.href);
  }
  return [...found.values()];
}

/** As on an envelope, without a comma before the town: "12 Main St Astoria, OR 97103". */
function onEnvelope(titles: readonly string[]): string[] | undefined {
  for (const line of titles) {
    const { street, city, state, zip } = partsOf(/^\d[^|–—\n]{5,80}?\b[A-Z]{2},? \d{5}\b/.exec(line)?.[0] ?? '');
    if (street && city && state) return ['', street, city, state, zip];
  }
  return undefined;
}

/** A street that the page is called by, with the town that stands below it: an office's own address is on each of its pages. */
function inParts(titles: readonly string[], words: string): string[] | undefined {
  const street = titles.map((line) => streetAlone.exec(line.trim())?.[1]).find(Boolean);
  if (!street) return undefined;
  const lines = words.split('\n');
  const at = lines.findIndex((line) => line.startsWith(street));
  const town = at < 0 ? undefined : lines.slice(at + 1, at + 5).flatMap((line) => townLine.exec(line)?.slice(1) ?? []);
  return ['', street, ...(town ?? [])];
}

/** "2 full, 1 half", "2F/1H baths", "3 baths (2 full, 1 half)". */
const countedApart = new RegExp(
  rawLines`
    (?:(?:\b\d+ )?\bbath(?:room)?s?\b\s*:?\s*\(?)?\b(\d+) ?f(?:ull)?\b(?: bath(?:room)?s?\b)?[\s,/&+]*(?:and )?(\d+) ?
    (?:h(?:alf)?|partial)\b(?: bath(?:room)?s?\b)?\)?
  `,
  'gi',
);

/** All that a page says, with its baths in one figure each. */
const saidOn = (nodes: Nodes): string =>
  wordsOf(nodes)
    .replaceAll(/[^\S\n]+/g, ' ')
    .replaceAll(/\s*\n\s*/g, '\n')
    .replaceAll(/(\d) ?(?:½|1\/2)(?=[ -]?ba)/gi, '$1.5')
    .replaceAll(countedApart, (_, full: string, half: string) => `${Number(full) + Number(half) / 2} baths`)
    // "Baths: 2/1" has two whole ones and a half.
    .replaceAll(/(\bbaths?\s*:?\s*\d)\/1\b(?!\/)/gi, '$1.5');

/** Where a home stands: as the page tells programs, else as it tells people. */
function addressOf(homes: readonly Fields[], titles: string[], all: string): Pick<ListingCard, 'address' | 'city' | 'state' | 'zip'> {
  const place = homes.map(({ address }) => Object(address) as Fields).find((address) => text(address['streetAddress']));
  if (place) {
    const told = (part: string): string => plainWords(text(place[part]));
    const where = { city: told('addressLocality'), state: told('addressRegion'), zip: told('postalCode').slice(0, 5) };
    return { address: streetOf(told('streetAddress'), where), ...where };
  }
  const [, street = '', city = '', state = '', zip = ''] =
    titles.map((line) => inOneLine.exec(line)).find(Boolean) ??
    onEnvelope(titles) ??
    inParts(titles, all) ??
    inTable(all) ??
    inOneLine.exec(all) ??
    [];
  return { address: street.trim(), city: city.trim(), state, zip: zip.slice(0, 5) };
}

export function readListing(html: string, pageUrl: string): ListingCard {
  const nodes = parseDocument(html).children;
  const entries = structured(nodes);
  const metas = findAll(({ name }) => name === 'meta', nodes);
  const meta = (name: string): string[] =>
    metas.flatMap(({ attribs }) =>
      (attribs['property'] ?? attribs['name']) === name && attribs['content'] ? [attribs['content'].trim()] : [],
    );
  const all = saidOn(nodes);
  const titles = [
    ...meta('og:title'),
    ...findAll(({ name }) => /^(?:h1|title)$/.test(name), nodes).map((node) =>
      wordsOf(node.children)
        .trim()
        .replaceAll(/\s*\n\s*/g, ', '),
    ),
  ];

  const homes = entries.filter((entry) => !isType(entry, /organization|person|agent|localbusiness/i));
  const { address: written, ...where } = addressOf(homes, titles, all);
  const { words, ...said } = pageFacts(all, written);
  const offers = homes.flatMap(({ offers: offered }) => [offered].flat().map((one) => Object(one) as Fields));
  const price = first([...offers, ...homes], 'price', 'lowPrice') || meta('product:price:amount')[0];
  const isGone = offers.some((offer) => /soldout|outofstock|discontinued/i.test(text(offer['availability'])));
  return {
    address: written.replace(/,\s*/, ' '),
    ...where,
    state: stateCode(where.state) ?? where.state,
    price: _toNumber(price) || said.price,
    beds: first(homes, 'numberOfBedrooms') || said.beds,
    baths: wholeBaths(first(homes, 'numberOfBathroomsTotal') || said.baths),
    sqft: _toNumber(first(homes, 'floorSize')) || said.sqft,
    lotSize: acresIn(words) || matched(words, /\blot(?: size| area)?\s*:?\s*(\d[\d,]* ?(?:sq(?:uare)?\.? ?(?:ft|feet)|sf)\b)/i),
    yearBuilt: first(homes, 'yearBuilt') || matched(words, /\b(?:year built|built in)\s*:?\s*((?:18|19|20)\d\d)\b/i),
    propertyType: matched(
      words,
      /\b(?:property type|type)\s*:?\s*(single[- ]family|condo(?:minium)?|town ?(?:house|home)|multi[- ]family|land|manufactured)/i,
    ),
    status: said.status || (isGone ? 'Sold' : 'Active'),
    mls: matched(
      [...titles, words].join('\n'),
      /\bMLS\s*(?:®|™|\(r\))?\s*(?:(?:listing )?(?:id|number|no\.?))?\s*[#:]*\s*#?\s*([A-Z]{0,5}-?\d[\w-]{3,18})\b/i,
    ),
    dom: matched(words, /(\d+) days? on (?:the )?market/i, /\bdays on (?:the )?market\s*:?\s*(\d+)/i),
    listedBy: matched(all, /\b(?:[Ll]isted [Bb]y|[Ll]isting [Aa]gent|[Pp]resented [Bb]y)\s*:?\s*([A-Z][\w.'’-]+(?: [A-Z][\w.'’-]*){1,2})/),
    listedOffice: '',
    url: pageUrl,
    description: plainWords(first(homes, 'description') || (meta('og:description')[0] ?? meta('description')[0] ?? '')),
    photos: pictures(nodes, homes, meta, pageUrl),
    closePrice: 0,
    closeDate: '',
    listDate: first(homes, 'datePosted').slice(0, 10),
    agentMlsId: '',
    modified: '',
  };
}
