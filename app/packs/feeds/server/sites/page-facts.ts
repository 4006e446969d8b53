/** What the words of a home's page say of it, each element of the page on a line of its own. */
import { capital } from '#core/shared/capital.ts';
import { rawLines } from '#core/shared/raw-lines.ts';

interface Fact {
  label: string;
  least: number;
  most: number;
}
const known: readonly Fact[] = [
  { label: 'bed(?:room)?s?|bds?|br', least: 0, most: 40 },
  { label: 'bath(?:room)?s?|ba', least: 0, most: 40 },
  { label: String.raw`sq(?:uare)?\.? ?\/?(?:ft|feet|foot)|sqft|sf|living area`, least: 100, most: 99_999 },
  { label: 'full bath(?:room)?s?', least: 0, most: 20 },
  { label: 'half bath(?:room)?s?', least: 0, most: 20 },
  // These are only read to tell on which side of their labels a page has its numbers.
  { label: 'garages?|parking|car garage|stories|levels', least: 0, most: 20 },
];
type Known = 0 | 1 | 2 | 3 | 4;
const [bed, bath, area, fullBath, halfBath] = [0, 1, 2, 3, 4] as const;
const total = String.raw`(?:(?:total|approx\.?|living|interior|finished) )?`;
const number = String.raw`(?<![\d,.$/+-])(\d[\d,]*(?:\.\d+)?)`;
const patterns = known.map(({ label, ...range }) => ({
  ...range,
  alone: new RegExp(String.raw`^${total}(?:${label})\.?\s?:?$`, 'i'),
  before: new RegExp(String.raw`${number}[ -]?(?:full )?(?:${label})\b`, 'gi'),
  behind: new RegExp(String.raw`\b(?:${label})\.?(?: \(full\))? ?:? ?${number}`, 'gi'),
}));
const beginsWithLabel = new RegExp(String.raw`^${total}(?:${known.map(({ label }) => label).join('|')})\b`, 'i');
const ofLand = /\b(?:lot|land|parcel)\b[^|·•,;]*$/i;

const valueIn = (words: string | undefined, { least, most }: Pick<Fact, 'least' | 'most'>): string => {
  const plain = (words ?? '').replaceAll(',', '');
  return /^\d+(?:\.\d+)?$/.test(plain) && Number(plain) >= least && Number(plain) <= most ? plain : '';
};

/** Facts whose labels stand on lines of their own: "3, Beds, 2, Baths" or "Beds, 3, Baths, 2". */
function inTable(lines: readonly string[], wanted: Known): { at: number; value: string } | undefined {
  const labels = lines.flatMap((line, at) => {
    const fact = patterns.find(({ alone }) => alone.test(line));
    return fact ? [{ at, fact }] : [];
  });
  const found = labels.findIndex(({ fact }) => fact === patterns[wanted]);
  if (found < 0) return undefined;
  let [from, to] = [found, found];
  while (from > 0 && labels[from]!.at - labels[from - 1]!.at <= 4) from -= 1;
  while (to < labels.length - 1 && labels[to + 1]!.at - labels[to]!.at <= 4) to += 1;
  const count = (side: -1 | 1): number => labels.slice(from, to + 1).filter(({ at, fact }) => valueIn(lines[at + side], fact)).length;
  const { at, fact } = labels[found]!;
  const value = valueIn(lines[at + (lines[at]!.endsWith(':') || count(1) >= count(-1) ? 1 : -1)], fact);
  return value ? { at, value } : undefined;
}

/** Facts that share a line with their label. */
function inLine(lines: readonly string[], wanted: Known): { at: number; value: string } | undefined {
  const fact = patterns[wanted]!;
  for (const [at, line] of lines.entries()) {
    const side = beginsWithLabel.test(line) || /[a-z]\s?:\s?\d/i.test(line) ? fact.behind : fact.before;
    for (const match of line.matchAll(side)) {
      const isLand =
        wanted === area &&
        (ofLand.test(match.index ? line.slice(0, match.index) : (lines[at - 1] ?? '')) ||
          /^ ?lot\b/i.test(line.slice(match.index + match[0].length)));
      const value = isLand ? '' : valueIn(match[1], fact);
      if (value) return { at, value };
    }
  }
  return undefined;
}

function factOf(lines: readonly string[], wanted: Known): string {
  const [one, other] = [inLine(lines, wanted), inTable(lines, wanted)];
  return (one && other ? (other.at < one.at ? other : one) : (one ?? other))?.value ?? '';
}

/** A half bath is half of one, where the page counts them apart. */
function bathsIn(lines: readonly string[]): string {
  const [full, half] = [factOf(lines, fullBath), factOf(lines, halfBath)];
  return full && half ? String(Number(full) + Number(half) / 2) : factOf(lines, bath) || full;
}

const money = /\$\s?(\d[\d,]*(?:\.\d+)?)(?:\s?(million|mil|[mk])\b)?/gi;
const ofOtherSums =
  /\b(?:tax(?:es)?|assess\w*|hoa|dues|fees?|payments?|mortgage|down|deposit|insurance|utilities|loan|income|reduced by|was|save)\b[^$]*$/i;
const often = /^\s*(?:\/|per|a|each)\s*(?:mo|month|sq|sf|yr|year|week|night)/i;
const [leastPrice, leastRent] = [10_000, 300];

/** What is asked for the home: not its taxes, nor, unless it is for rent, what a month would cost. */
function priceIn(lines: readonly string[], isRent = false): { at: number; price: number } | undefined {
  for (const [at, line] of lines.entries())
    for (const { 0: whole, 1: digits = '', 2: unit = '', index } of line.matchAll(money)) {
      const [before, behind] = [line.slice(0, index), line.slice(index + whole.length) || (lines[at + 1] ?? '')];
      const price = Math.round(Number(digits.replaceAll(',', '')) * (/^m/i.test(unit) ? 1_000_000 : unit ? 1000 : 1));
      if (
        price < (isRent ? leastRent : leastPrice) ||
        ofOtherSums.test(before.trim() ? before : (lines[at - 1] ?? '')) ||
        (!isRent && often.test(behind)) ||
        /^\s*off\b/i.test(behind)
      )
        continue;
      return { at, price };
    }
  return undefined;
}

const others = new RegExp(
  rawLines`
    ^(?:
      (?:similar|nearby|related|recommended|comparable|other|more|recently sold|featured)\b.{0,30}\b
      (?:homes|listings|properties|sales)\b|
      (?:homes|listings|properties) (?:near|like|you)\b|you (?:may|might) (?:also )?like\b
    )
  `,
  'i',
);
const statusWords = new RegExp(
  rawLines`
    \b(?:status|listing status)\s*:?\s*
    (active under contract|active|pending|sold|closed|coming soon|contingent|under contract|off market|withdrawn|expired)\b
  `,
  'i',
);
const badges = [
  /\b(SOLD|PENDING|UNDER CONTRACT|COMING SOON)\b(?! (?:LISTINGS|PROPERTIES|HOMES))/,
  /^(?:just |sale )?(sold|pending|under contract|coming soon|contingent)(?: sale)?!?$/im,
  /\b(sold) (?:for|on|price|date)\b/i,
];

export interface PageFacts {
  /** The page up to where it goes on to other homes. */
  words: string;
  price: number;
  beds: string;
  baths: string;
  sqft: number;
  /** Empty where the page says nothing. */
  status: string;
}

export function pageFacts(all: string, street: string): PageFacts {
  const every = all.split('\n');
  const named = street ? every.findIndex((line) => line.toLowerCase().includes(street.toLowerCase())) : -1;
  const end = named < 0 ? -1 : every.findIndex((line, at) => at > named && others.test(line));
  const lines = end < 0 ? every : every.slice(0, end);
  const priced = priceIn(lines) ?? (/\bfor (?:rent|lease)\b/i.test(all) ? priceIn(lines, true) : undefined);
  const words = lines.join('\n');
  // A menu leads to homes that were sold, and a history tells of earlier sales.
  const near = [
    ...(named < 0 ? [] : [lines.slice(Math.max(0, named - 1), named + 7)]),
    ...(priced ? [lines.slice(Math.max(0, priced.at - 6, named < priced.at ? named : 0), priced.at + 7)] : []),
  ].map((part) => part.join('\n'));
  const badge = near.flatMap((part) => badges.flatMap((pattern) => pattern.exec(part)?.[1] ?? []))[0];
  return {
    words,
    price: priced?.price ?? 0,
    beds: factOf(lines, bed),
    baths: bathsIn(lines),
    sqft: Math.round(Number(factOf(lines, area))),
    status: capital((statusWords.exec(words)?.[1] ?? badge ?? '').toLowerCase()),
  };
}
