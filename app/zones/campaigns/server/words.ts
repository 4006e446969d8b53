// The pieces of text that a series is made of: what the account said it needs, and its pain points with their answers.
import { createHash } from 'node:crypto';
import { phrase } from '#core/shared/phrase.ts';
import { answerList } from '#ai/models/shared/answer-object.ts';
import { leftBlank, unannounced } from '#ai/models/shared/own-words.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { factText, untagged, type AccountBrief, type Fact } from '#day/briefs/shared/account-brief.ts';
import { shownLines, type Banner } from '#zones/builder/shared/highlights.ts';
import type { AccountCall } from '#zones/hub/shared/material.ts';
import type { Pair, StepKey } from '../shared/campaign.ts';

export const SOURCE_MAX = 6000;
export const PAIRS_MAX = 10;
export const PARA_MAX = 420;
/** How many pairs a step wants; one that is missing takes none. */
export const WANT: Readonly<Partial<Record<StepKey, number>>> = { fit: 3, ready: 3, examples: 2, unseen: 1, pricing: 1 };
const dealOrder: readonly StepKey[] = ['fit', 'ready', 'examples', 'unseen', 'pricing'];

export function keyOf(text: string): string {
  return createHash('sha256').update(text).digest('base64url').slice(0, 16);
}

/** What only the seller's notes hold. */
export interface AccountNotes {
  brief: Partial<AccountBrief> | null;
  calls: readonly Pick<AccountCall, 'summary' | 'at'>[];
}

function entryText(entry: Fact | null | undefined): string {
  const { text, what } = Object(entry) as { text?: unknown; what?: unknown };
  return untagged(typeof entry === 'string' ? entry : String(text ?? what ?? (entry ? factText(entry) : ''))).trim();
}

export function sourceOf({ brief, calls }: AccountNotes): string {
  const section = (title: string, entries: readonly Fact[] | undefined, most: number): string[] => {
    const rows = (Array.isArray(entries) ? entries : []).map(entryText).filter(Boolean).slice(0, most);
    return rows.length ? [`${title}:`, ...rows.map((row) => `- ${row}`)] : [];
  };
  const told = calls
    .filter(({ summary }) => summary?.trim())
    .toSorted((a, b) => (b.at ?? '').localeCompare(a.at ?? ''))
    .slice(0, 2)
    .flatMap(({ summary, at }) => [
      `FROM A MEETING${phrase(' ON ', localDayOf(at))}:`,
      summary
        .replaceAll('\r', '')
        .replace(/[ \t]+/g, ' ')
        .trim()
        .slice(0, 1800),
    ]);
  return [
    ...section('THEIR PRIORITIES', brief?.priorities, 8),
    ...section('WHAT THEY DO', brief?.whatTheyDo, 4),
    ...section('WHAT THEY RUN TODAY', brief?.tech, 6),
    ...told,
  ]
    .join('\n')
    .slice(0, SOURCE_MAX);
}

const unmarked = (text: unknown, most: number): string =>
  (typeof text === 'string' ? text : '')
    .replace(/[*_#>`]/g, '')
    .trim()
    .slice(0, most);

export function parsePairs(text: string): Pair[] {
  if (/^\s*none\b/i.test(text)) return [];
  const pairs = new Map<string, Pair>();
  for (const entry of answerList(text) ?? []) {
    const given = Object(entry) as { pain?: unknown; answer?: unknown };
    const [pain, answer] = [unmarked(given.pain, 120), unmarked(given.answer, 260)];
    if (pain.length >= 8 && answer.length >= 15 && !pairs.has(pain.toLowerCase())) pairs.set(pain.toLowerCase(), { pain, answer });
  }
  const rows = [...pairs.values()].slice(0, PAIRS_MAX);
  return rows.length < 2 ? [] : rows;
}

/** Deals the pairs out over the steps that go out; each gets a run of them, in the order of the series. */
export function deal(rows: readonly Pair[], live: readonly StepKey[]): Partial<Record<StepKey, Pair[]>> {
  const takers = live.filter((key) => WANT[key]);
  const counts = new Map<StepKey, number>();
  let left = rows.length;
  const give = (key: StepKey): void => {
    counts.set(key, (counts.get(key) ?? 0) + 1);
    left -= 1;
  };
  for (const key of takers) if (left) give(key);
  const canTake = (key: StepKey): boolean => (counts.get(key) ?? 0) > 0 && (counts.get(key) ?? 0) < (WANT[key] ?? 0);
  while (left && takers.some(canTake)) for (const key of dealOrder) if (left && takers.includes(key) && canTake(key)) give(key);
  let at = 0;
  return Object.fromEntries(takers.flatMap((key) => (counts.get(key) ? [[key, rows.slice(at, (at += counts.get(key) ?? 0))]] : [])));
}

/** A model's paragraph made fit to print, or an empty text. */
export function tidy(text: string, most: number = PARA_MAX): string {
  const said = unannounced(text.replaceAll('\r', ''))
    .replace(/^[\s"“”']+|[\s"“”']+$/g, '')
    .replace(/^[ \t]*[-•] /gm, '')
    .replace(/[*_#>`]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  if (said.length < 60 || /^none\b/i.test(said) || leftBlank(said).length) return '';
  const words = said.replace(/^(?:hi|hello|dear)\b[^.]{0,40}?,\s*/i, '');
  if (words.length <= most) return words;
  const cut = words.slice(0, most);
  const end = cut.lastIndexOf('. ');
  return end > 200 ? cut.slice(0, end + 1) : `${cut.replace(/\s+\S*$/, '')}…`;
}

/** The banner of the customer's page was written for them, and answers what they want to do. */
export function highlightRows(banner: Partial<Banner> | undefined): Pair[] {
  return shownLines(banner).map(({ title, line }) => ({ pain: title, answer: line }));
}

export interface Asked {
  seller: string;
  reader: string;
  their: string;
  product: string;
  productInfo: string;
  page: string;
  source: string;
  highlights?: readonly Pair[];
}
export interface Prompt {
  system: string;
  prompt: string;
  maxTokens: number;
}

const facts = ({ product, productInfo, page, source }: Asked): string[] => [
  '',
  `PRODUCT: ${product}`,
  ...(productInfo ? [`ABOUT IT: ${productInfo.slice(0, 1500)}`] : []),
  `ON THE PAGE: ${page.slice(0, 1500)}`,
  'NOTES ABOUT THEM (from the seller’s own files):',
  source,
];
const discretion =
  'Use the notes only for what they themselves want to change or achieve in their business. Never repeat or hint at names of people, prices, budgets, deal terms, other vendors, internal politics, doubts about them or how the notes came about. Claim of the product only what the facts say.';

export function promptFor(asked: Asked): Prompt {
  const { seller, reader, their } = asked;
  return {
    system: 'You write short, specific, factual sales copy for business buyers.',
    maxTokens: 260,
    prompt: [
      `Write two or three sentences (at most 70 words) from ${seller || 'the seller'} to ${reader} at ${their || 'the customer'}: what they said they need, and how the product meets it.`,
      discretion,
      'No greeting, no sign-off, no exclamation marks. Write as "I" / "we", the seller. If the notes hold no need that the product meets, answer with the one word NONE.',
      ...facts(asked),
    ].join('\n'),
  };
}

export function pairsPrompt(asked: Asked): Prompt {
  const { seller, their, highlights = [] } = asked;
  return {
    system: 'You match what a business struggles with to what a product does, for a business buyer. You answer with JSON alone.',
    maxTokens: 700,
    prompt: [
      `List up to ${PAIRS_MAX} things that ${their || 'the customer'} wants to change, each with how the product of ${seller || 'the seller'} answers it, the most important first: [{"pain": at most 12 words, "answer": one sentence of at most 35 words}].`,
      discretion,
      'If the notes hold nothing that the product answers, answer with the one word NONE.',
      ...(highlights.length ? ['Say nothing that stands here already:', ...highlights.map(({ pain }) => `- ${pain}`)] : []),
      ...facts(asked),
    ].join('\n'),
  };
}
