import { rawLines } from '#core/shared/raw-lines.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { lineOf } from './address-key.ts';
import type { PooledFeedback } from './home-records.ts';

/** The most options that one question has. */
export const SD_OPT_MAX = 8;

export const listingStatus = (listing: object): string => firstText(listing, 'listingStatus', 'status');

/** Words of a status that take a home off the market, and the short forms that listing services export. */
export const BP_ACTIVE_RE: RegExp = new RegExp(
  rawLines`
    sold|expired|withdrawn|cancel|closed|leased|terminated|off[ -]?(?:the )?market|\bhold\b|\bdeleted?\b|
    inactive|archived|delisted|
    ^\W*(?:rented|sld|clsd?|exp|wdn|wth|can|tom|rnt)\W*$
  `,
  'i',
);
/** One that an AI put up for review is offered once the user has said yes. */
export const isOnMarket = (listing: object): boolean => !BP_ACTIVE_RE.test(listingStatus(listing)) && !isUnderReview(listing);

/** Whether a status says that a home was sold, in words or as listing services shorten them. */
export const isSoldStatus = (status: string): boolean => /\b(?:sold|closed)|^\W*(?:sld|clsd?)\W*$/i.test(status);

/** Words of a status that say that a buyer was found. */
export const spokenFor: RegExp = /pending|under (?:contract|agreement)|in escrow|contingent|^\W*(?:pnd|ctg|uag)\W*$/i;

const inFull: { readonly [short: string]: string } = {
  act: 'Active',
  pnd: 'Pending',
  ctg: 'Contingent',
  uag: 'Under agreement',
  sld: 'Sold',
  cls: 'Closed',
  clsd: 'Closed',
  exp: 'Expired',
  wdn: 'Withdrawn',
  wth: 'Withdrawn',
  can: 'Canceled',
  tom: 'Temporarily off market',
  rnt: 'Rented',
};
/** A status as buyers read it, who don't know the short forms of listing services. */
export const statusInWords = (status: string): string => inFull[status.toLowerCase()] ?? status;

/** Whether a status means that the home can be bought now. One without a status can. */
export function _siteLive(status: unknown): boolean {
  return ![BP_ACTIVE_RE, spokenFor, /coming soon|draft/i].some((words) => words.test(text(status)));
}

/** The address where a listing's home is on file, else what the listing itself says. */
export function homeLabel(listing: object, property: object | null = null): string {
  return (
    lineOf(firstText(property ?? {}, 'address'), property ?? {}) ||
    firstText(listing, 'property') ||
    firstText(listing, 'name').replace(/ — Listing$/, '')
  );
}
/** The id of a listing's home. */
export const propertyIdOf = (listing: object): string => firstText(listing, 'propertyRef').replace(/^property:/, '');
/** The id in a reference such as `on_market:l1`. */
export const idOf = (reference: unknown): string => text(reference).replace(/^\w+:/, '');
export const contactIdOf = (reference: unknown): string => /^contact:(.+)$/.exec(text(reference))?.[1] ?? '';

/** A question as its answer follows it in a line. */
export const asked = (question: string): string => (question.endsWith('?') ? question : `${question}:`);

/** What people said of a home, as it may be shown to others: counts by the words of the options, and no names. */
export interface PublicFeedback {
  /** How many showings it is from. */
  n: number;
  cells: {
    key: string;
    label: string;
    kind: string;
    options: string[];
    counts: { [option: string]: number };
    avg: number | undefined;
    max: number | undefined;
  }[];
  notes: string[];
}

export function _bzFeedbackPublic(feedback: unknown): PublicFeedback | undefined {
  const { structured, narrative } = Object(feedback) as PooledFeedback;
  const cells = Object.entries(Object(structured?.byField) as NonNullable<NonNullable<PooledFeedback['structured']>['byField']>).flatMap(
    ([key, cell]) => {
      if (!cell?.counts) return [];
      const options = cell.options?.length
        ? cell.options.map(({ v, l }) => ({ value: v, label: l || v }))
        : Object.keys(cell.counts).map((value) => ({ value, label: value }));
      const counts: { [option: string]: number } = {};
      for (const { value, label } of options) {
        const count = Number(cell.counts[value]) || 0;
        if (count) counts[label] = (counts[label] ?? 0) + count;
      }
      if (!Object.keys(counts).length) return [];
      const { label = '', kind = 'chips', avg, max } = cell;
      const shown = options.map((option) => option.label).slice(0, SD_OPT_MAX);
      return [{ key, label: (label || key).slice(0, 80), kind, options: shown, counts, avg, max }];
    },
  );
  if (!cells.length) return undefined;
  const notes = (Array.isArray(narrative) ? narrative : []).slice(0, 4).map((entry) => text((entry as Fields)?.['text']).slice(0, 300));
  return { n: Number(structured?.n) || 0, cells, notes: notes.filter(Boolean) };
}
