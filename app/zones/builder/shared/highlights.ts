// The banner of a customer's page: short lines on what the product does for them.
import { route, type Route } from '#core/shared/route.ts';
import { factText, readFact, type AccountBrief, type Fact } from '#day/briefs/shared/account-brief.ts';
import { openingOf } from '#zones/hub/shared/cut.ts';
import type { Highlight } from '#zones/hub/shared/extras.ts';

export type Line = Required<Highlight>;
export interface Banner {
  on: boolean;
  items: Line[];
}
declare module '#zones/hub/shared/zone.ts' {
  interface Zone {
    highlights?: Banner;
  }
}

export interface BannerState extends Banner {
  ok: true;
  eligible: boolean;
  /** The page does not show yet what is saved. */
  needsPublish: boolean;
}
export const highlightsStatus: Route<{ id: string }, BannerState> = route('GET', '/api/room/highlights/status');
export const writeHighlights: Route<
  { id: string },
  { ok: true; proposed: Line[]; from: { docs: number; needs: boolean; customer: string } }
> = route('POST', '/api/room/highlights/write');
export const saveHighlights: Route<{ id: string; items: Partial<Line>[]; on: boolean }, BannerState> = route(
  'POST',
  '/api/room/highlights/save',
);

export const mostLines = 10;
/** In characters. */
export const longest = { title: 60, line: 220, source: 70, point: 180 };
export const mostPoints = 4;
const most = { needs: 3000, entries: 8 };
const shortest = 12;
/**
 * What no customer is to read: a model's talk about itself, gaps left open, and what is marked as internal. Products may well work
 * as an AI assistant, or keep confidential files.
 */
const unfit = [
  /\bas an ai(?:,| (?:language )?model\b)|\bas a (?:large )?language model\b|lorem ipsum|\{\{|\[(?:insert|company|name)/i,
  /\binternal(?: use)? only\b|\b(?:company|private (?:and|&)) confidential\b|\bconfidential\s*(?:[:)\]]|[–—-]\s)/i,
];
const isUnfit = (text: string): boolean => unfit.some((pattern) => pattern.test(text));

const texts = (facts: unknown): string[] =>
  (Array.isArray(facts) ? (facts as Fact[]) : [])
    .map((fact) => readFact(factText(fact)))
    .map(({ lead, rest }) => `${lead}${rest}`.trim())
    .filter(Boolean);

/** What an account's brief says they are, use and want. */
export function needsOf(brief: Partial<AccountBrief> & { readonly [field: string]: unknown }): string {
  const deals = (Array.isArray(brief['deals']) ? brief['deals'] : []) as { priorities?: unknown }[];
  const tech = texts(brief['theirTech']);
  const sections: [string, string[]][] = [
    ['What they do', texts(brief['whatTheyDo'])],
    ['Their systems', tech.length ? tech : texts(brief['tech'])],
    ['What they are trying to do', [...deals.flatMap((deal) => texts(deal?.priorities)), ...texts(brief.priorities)]],
  ];
  return sections
    .filter(([, entries]) => entries.length)
    .map(([label, entries]) => [`${label}:`, ...entries.slice(0, most.entries).map((entry) => `- ${entry}`)].join('\n'))
    .join('\n\n')
    .slice(0, most.needs);
}

/** Each once, whatever its capitals. */
function once<Item>(list: readonly Item[], keyOf: (item: Item) => string): Item[] {
  const seen = new Set<string>();
  return list.filter((item) => !seen.has(keyOf(item).toLowerCase()) && seen.add(keyOf(item).toLowerCase()));
}

export function cleanMore(given: unknown): string[] {
  const list = typeof given === 'string' ? given.split('\n') : Array.isArray(given) ? given : [];
  const points = list.map((entry: unknown) => {
    const { text, point } = Object(entry) as { text?: unknown; point?: unknown };
    const said = typeof entry === 'string' ? entry : (text ?? point ?? '');
    return openingOf(String(said).trim(), longest.point).replace(/^(?:[-*•]\s*|\d{1,2}[.)]\s+)/, '');
  });
  return once(
    points.filter((point) => point.length >= shortest && !isUnfit(point)),
    (point) => point,
  ).slice(0, mostPoints);
}

/** `sources` are the names that a line may give as its source. */
export function cleanLines(given: unknown, sources?: readonly string[]): Line[] {
  const word = (value: unknown, length: number): string => (typeof value === 'string' ? openingOf(value.trim(), length) : '');
  const lines = (Array.isArray(given) ? given : []).map((entry: unknown): Line => {
    const { title, line, source, on, more } = Object(entry) as Record<keyof Line, unknown>;
    const named = word(source, longest.source);
    return {
      title: word(title, longest.title).replace(/[.!]+$/, ''),
      line: word(line, longest.line),
      source: !sources || sources.some((one) => word(one, longest.source).toLowerCase() === named.toLowerCase()) ? named : '',
      on: on !== false,
      more: cleanMore(more),
    };
  });
  return once(
    lines.filter(({ title, line }) => title && line.length >= shortest && !isUnfit(`${title} ${line}`)),
    ({ title }) => title,
  ).slice(0, mostLines);
}

/** The lines that the page rotates. */
export function shownLines({ on = false, items = [] }: Partial<Banner> = {}): Line[] {
  return on ? items.filter((item) => item.on) : [];
}
