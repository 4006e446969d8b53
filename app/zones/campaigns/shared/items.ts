// A zone's sections as texts that can be weighed, quoted and answered from.
import { nearDay } from '#book/records/shared/near-day.ts';
import { isShownToday, isUnwritten, type Block, type BlockRow } from '#zones/hub/shared/blocks.ts';
import type { PublishedComponent } from '#zones/hub/shared/component.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { tabOf, titleOf } from '#zones/hub/shared/tabs.ts';
import { wordsOnly } from '#zones/reader-page/shared/markdown.ts';

export interface ZoneItem {
  /** Stays the same from publish to publish. */
  key: string;
  /** Of the block that it is. */
  kind: string;
  title: string;
  tab: string;
  source: string;
  /** The names of its documents, media and steps. */
  parts: string[];
  /** The customer examples of `cases`. */
  rows?: BlockRow[];
}
export interface ZonePage {
  title?: string;
  content?: ZonePayload;
}
export interface Product {
  id?: string;
  name?: string;
  /** Other names, between commas, semicolons or line ends. */
  aliases?: string;
}

const join = (parts: readonly unknown[], between: string): string =>
  parts
    .filter((part): part is string => typeof part === 'string')
    .map((part) => part.trim())
    .filter(Boolean)
    .join(between);

function rowText({ q, a, label, headline, item, price, due, done, blurb, note }: BlockRow): string {
  return join([q, a, label, headline, item, price, done ? 'done' : due && `by ${due}`, blurb, note], ' — ');
}

export function componentText({ title, summary, data }: Partial<PublishedComponent>): string {
  const { text, groups = [], columns = [], rows = [], items = [] } = data ?? {};
  const scores = groups.map((group) => `${group.label}: ${group.metrics.map((one) => `${one.label} ${one.value}`).join(', ')}`);
  const table = [columns, ...rows].map((row) => row.join(', '));
  const listed = items.map((one) => join([one.title, one.subtitle, ...one.meta], ' — '));
  return join([title, summary, text === summary ? '' : text, ...scores, ...table, ...listed], '\n');
}

function textOf({ kind, body, text, note, tagline, blurb, rows = [], items = [], calls = [], threads = [] }: Block): string {
  const ofCalls = calls.map(({ title, at, summary }) => join([title, at?.slice(0, 10), summary], ' — '));
  const ofThreads = threads.map(({ subject, msgs }) => join([subject, ...msgs.map((mail) => `${mail.from}: ${mail.body}`)], '\n'));
  const ofItems = items.map((one) => (kind === 'component' ? componentText(one as PublishedComponent) : rowText(one as BlockRow)));
  return join([body ?? text, tagline, blurb, note, ...rows.map(rowText), ...ofItems, ...ofCalls, ...ofThreads], '\n');
}

/** The sections in the page's order, without those that the page leaves out as they hold nothing. */
export function items({ content = {} }: ZonePage): ZoneItem[] {
  const shown = (content.blocks ?? []).filter((block) => isShownToday(block) && !isUnwritten(block));
  return shown.map((block, at) => ({
    key: block.id || `${block.kind}-${at}`,
    kind: block.kind,
    title: titleOf(block),
    tab: tabOf(block) ?? '',
    source: textOf(block),
    parts: (block.rows ?? []).flatMap(({ label }) => label?.trim() || []),
    ...(block.kind === 'cases' && { rows: block.rows ?? [] }),
  }));
}

/** The beginning of a text, without its list marks; cut at the end of a sentence where one ends late enough. */
export function lead(text: string, most: number): string {
  const plain = text.replace(/(^|[\n.;:]\s*)[-*•]\s+/g, '$1').slice(0, 2000);
  if (plain.length <= most) return plain;
  const head = plain.slice(0, most);
  const end = Math.max(head.lastIndexOf('. '), head.lastIndexOf('; '));
  if (end > most / 2) return head.slice(0, end + 1);
  const blank = head.lastIndexOf(' ');
  return `${head.slice(0, blank < 0 ? most : blank).replace(/[,;:\s]+$/, '')}...`;
}

/** The beginning of a section's text as a mail or a paper shows it, which knows none of the page's formatting. */
export function plainLead(source: string, most: number): string {
  return lead(
    wordsOnly(source).replace(/\b\d{4}-\d{2}-\d{2}\b/g, (day) => nearDay(day) || day),
    most,
  );
}

const words = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]{3,}/gu) ?? [];

const inMostIndustries = new Set(
  'and the for with other general service services industry industries product products company companies'.split(' '),
);
/** The words that tell an industry from others: "Food and beverage" and "Oil and gas" have none in common. */
export function industryWords(industry: string): string[] {
  const all = industry.toLowerCase().match(/[\p{L}\p{N}]{2,}/gu) ?? [];
  const telling = all.filter((word) => word !== 'of' && !inMostIndustries.has(word));
  return telling.length ? telling : all;
}

export type PickedExample = BlockRow & { industry: string; matched: boolean };

/** The examples closest to an industry; what an example says of itself counts less than its account's industry. */
export function pickExamples(
  rows: readonly BlockRow[],
  industry: string,
  industryOf: (companyId: string) => string = () => '',
  most = 2,
): PickedExample[] {
  const wanted = new Set(industryWords(industry));
  const scored = rows.map((row) => {
    const told = words([row.label, row.headline, row.blurb].join(' '));
    const own = industryOf(String(row['companyId'] ?? '')).slice(0, 80);
    const said = [...wanted].filter((word) => told.includes(word)).length;
    const isSame = own !== '' && own.toLowerCase() === industry.toLowerCase();
    const score = isSame ? 6 : words(own).filter((word) => wanted.has(word)).length * 2 + Math.min(said, 2);
    return { score, picked: { ...row, industry: own, matched: score > 0 } };
  });
  return scored
    .sort((a, b) => b.score - a.score)
    .slice(0, most)
    .map(({ picked }) => picked);
}

function timesIn(text: string, name: string): number {
  let count = 0;
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) count += 1;
  return count;
}

/** The id, or else the name, of the product that a page speaks of most; empty when that can't be told. */
export function guessProduct(page: ZonePage, products: readonly Product[]): string {
  const told = items(page).filter(({ kind }) => ['pricing', 'overview', 'component'].includes(kind));
  const text = [...told.flatMap(({ title, source }) => [title, source]), page.title].join(' ').toLowerCase();
  const named = products.filter(({ name }) => name);
  let [best, most]: [Product | undefined, number] = [named.length === 1 ? named[0] : undefined, 0];
  for (const product of named) {
    const names = [product.name ?? '', ...(product.aliases ?? '').split(/[,;\n]/)].map((name) => name.trim().toLowerCase());
    const count = names.reduce((sum, name) => sum + (name.length > 2 ? timesIn(text, name) : 0), 0);
    if (count > most) [best, most] = [product, count];
  }
  return best?.id || best?.name || '';
}
