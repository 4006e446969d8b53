// How many of a document's pages travel inside a zone, and how large.
import { zoneBudget } from '#zones/hub/shared/payload.ts';

export const _RB_ZONE_BUDGET_KB: number = zoneBudget / 1024;
/** The most characters of one picture. */
export const longestPicture = 400_000;
export const _RB_SLIDES_MAX = 40;
const target = Math.floor(_RB_ZONE_BUDGET_KB * 1024 * 0.7);

/** Widths in pixels with their JPEG quality, the best first. */
const tiers = [
  [1080, 0.72],
  [900, 0.65],
  [720, 0.6],
  [560, 0.55],
  [440, 0.5],
] as const;

export interface Deck {
  pages: string[];
  docTotal: number;
  /** In characters. */
  sum: number;
  kb: number;
  shrunk: boolean;
  trimmed: boolean;
}
export type DrawPages = (most: number, width: number, quality: number) => Promise<{ pages: string[]; total: number }>;

const kilobytes = (characters: number): number => Math.round(characters / 1024);
const sumOf = (pages: readonly string[]): number => pages.reduce((sum, page) => sum + page.length, 0);

/** Draws smaller until every page fits, and drops the last pages only where the smallest are too many; nothing without a page. */
export async function fitDeck(draw: DrawPages): Promise<Deck | undefined> {
  let [pages, docTotal, tier]: [string[], number, number] = [[], 0, 0];
  for (const [at, [width, quality]] of tiers.entries()) {
    const drawn = await draw(_RB_SLIDES_MAX, width, quality);
    pages = drawn.pages.filter((page) => page && page.length <= longestPicture);
    [docTotal, tier] = [drawn.total, at];
    if (pages.length === drawn.pages.length && sumOf(pages) <= target) break;
  }
  if (!pages.length) return undefined;
  const whole = pages.length;
  while (pages.length > 1 && sumOf(pages) > target) pages.pop();
  const sum = sumOf(pages);
  return { pages, docTotal, sum, kb: kilobytes(sum), shrunk: tier > 0, trimmed: pages.length < whole };
}

/** What the seller is told of a deck. */
export function deckNotice({ pages, docTotal, kb, shrunk, trimmed }: Deck): { title: string; msg: string } {
  const count = pages.length < docTotal ? `${pages.length} of ${docTotal}` : pages.length;
  const share = Math.round((kb / _RB_ZONE_BUDGET_KB) * 100);
  const more = trimmed
    ? ' The whole deck did not fit even rendered small — shorten the PDF to carry every page.'
    : shrunk
      ? ' Pages were rendered smaller to fit.'
      : '';
  return {
    title: `${count} pages ready · ${kb} KB`,
    msg: `About ${share}% of the zone budget. The zone shows a page-through viewer on this document.${more}`,
  };
}
