import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { daysBetween } from '#ai/agents/shared/days.ts';
import { dayKey, num, str } from '#packs/registry/shared/fields.ts';
import type { Deadline } from './deadlines.ts';

/** A number, which older records and forms hold as text. */
type Figure = string | number;
export interface CreatorChannel extends BaseRecord {
  name?: string;
  platform?: string;
  handle?: string;
  url?: string;
  niche?: string;
  followers?: Figure;
  avgViews?: Figure;
  avgEngagement?: Figure;
  postingCadence?: string;
  audienceAge?: string;
  audienceSplit?: string;
  topCountries?: string;
  rateShort?: Figure;
  rateLong?: Figure;
  ratePost?: Figure;
  rateUsage?: Figure;
  statsAsOf?: string;
}
export interface ContentPiece extends BaseRecord {
  name?: string;
  channel?: string;
  channelRef?: string;
  series?: string;
  seriesRef?: string;
  platform?: string;
  format?: string;
  status?: string;
  publishDate?: string;
  publishTime?: string;
  sponsored?: string;
  deal?: string;
  dealRef?: string;
  views?: Figure;
  likes?: Figure;
  url?: string;
  hook?: string;
  repurposedFrom?: string;
  repurposedFromRef?: string;
  vertical?: string;
}
export interface BrandDeal extends BaseRecord {
  name?: string;
  brand?: string;
  channel?: string;
  status?: string;
  rate?: Figure;
  paidSoFar?: Figure;
  /** One a line. */
  deliverables?: string;
  /** The lines that are done, from 0; a list, or the same as JSON text. */
  deliverablesDone?: number[] | string;
  invoiceNumber?: string;
  invoiceDate?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    creator_channel: CreatorChannel;
    content_series: BaseRecord & { name?: string };
    content_piece: ContentPiece;
    brand_deal: BrandDeal;
  }
}

const dates = {
  draftDue: 'Draft to brand',
  publishBy: 'Publish by',
  deliverableDue: 'All deliverables',
  paymentDue: 'Payment due',
  exclusivityUntil: 'Exclusivity ends',
};
export interface DealMoney {
  rate: number;
  paid: number;
  balance: number;
  paidUp: boolean;
  invoiced: boolean;
  status: string;
  deliverables: { i: number; text: string; done: boolean }[];
  /** All that the brand is to get was ticked off. */
  delivered: boolean;
  dates: { key: string; label: string; date: string; days: number | null }[];
}

function doneLines({ deliverablesDone = [] }: BrandDeal): unknown[] {
  if (Array.isArray(deliverablesDone)) return deliverablesDone;
  try {
    const read: unknown = JSON.parse(deliverablesDone || '[]');
    return Array.isArray(read) ? read : [];
  } catch {
    return [];
  }
}

/** "Unpaid" is no paid, and of "Deposit paid" or "50% paid" the rest is still to come. */
export const saysPaid = (status: string): boolean =>
  /\bpaid/i.test(status) && !/\b(?:part(?:ly|ial(?:ly)?)?|half|deposit|advance|(?!100)\d+ ?%)(?!\w)/i.test(status);

/** By its status, or once the fee is in. */
export const isPaidUp = ({ status, rate, paidSoFar }: Pick<BrandDeal, 'status' | 'rate' | 'paidSoFar'>): boolean =>
  saysPaid(str(status)) || (num(rate) > 0 && num(paidSoFar) >= num(rate));

export function deliverablesOf(deal: BrandDeal): DealMoney['deliverables'] {
  const done = new Set(doneLines(deal).map(Number));
  const lines = str(deal.deliverables).split('\n').map(str).filter(Boolean);
  return lines.map((text, i) => ({ i, text, done: done.has(i) }));
}

export function isDelivered(deal: BrandDeal): boolean {
  const deliverables = deliverablesOf(deal);
  return deliverables.length > 0 && deliverables.every(({ done }) => done);
}

export function dealMoneyOf(deal: BrandDeal, today: string): DealMoney {
  const [rate, paid, status] = [num(deal.rate), num(deal.paidSoFar), str(deal.status)];
  const fields = deal as unknown as { [field: string]: unknown };
  return {
    rate,
    paid,
    balance: Math.max(0, rate - paid),
    paidUp: isPaidUp(deal),
    invoiced: /\binvoiced/i.test(status) || Boolean(str(deal.invoiceNumber)),
    status,
    deliverables: deliverablesOf(deal),
    delivered: isDelivered(deal),
    dates: Object.entries(dates).flatMap(([key, label]) => {
      const date = str(fields[key]);
      return date ? [{ key, label, date, days: dayKey(date) ? daysBetween(today, dayKey(date)) : null }] : [];
    }),
  };
}

export interface LightPiece {
  id: string;
  name: string;
  platform: string;
  format: string;
  status: string;
  publishDate: string;
  publishTime: string;
  sponsored: boolean;
  deal: string;
  views: number;
  url: string;
  hook: string;
}
export interface ContentCalendar {
  ok: true;
  anchor: { id: string; name: string; type: string };
  /** By the Monday that each begins with. */
  weeks: { week: string; pieces: LightPiece[] }[];
  backlog: LightPiece[];
  counts: { total: number; published: number; scheduled: number; late: number };
}
export type Anchor = 'creator_channel' | 'content_series';
export const contentCalendar: Route<{ type: Anchor; id: string }, ContentCalendar> = route('GET', '/api/creators/calendar');

export const dealMoney: Route<{ id: string }, { ok: true; money: DealMoney }> = route('GET', '/api/creators/deal');
export const changeDeal: Route<{ id: string; patch: { [field: string]: unknown } }, { ok: true; id: string; money: DealMoney }> = route(
  'POST',
  '/api/creators/deal',
);

export interface MediaKit {
  ok: true;
  channel: { id: string } & { [field: string]: string | number };
  top: { id: string; name: string; platform: string; views: number; likes: number; publishDate: string; url: string }[];
  brands: string[];
  totals: { pieces: number; views: number };
  you: { name: string; email: string };
}
export const mediaKit: Route<{ id: string }, MediaKit> = route('GET', '/api/creators/kit');
export const dueList: Route<{ within?: string }, { ok: true; due: (Deadline & { money?: DealMoney })[] }> = route(
  'GET',
  '/api/creators/due',
);

export type Cut = Pick<LightPiece, 'id' | 'name' | 'platform' | 'format'> & { status?: string; publishDate?: string; views?: number };
export const repurpose: Route<{ id: string }, { ok: true; made: Cut[]; existing: Cut[] }> = route('POST', '/api/creators/repurpose');
export const cutsOf: Route<{ id: string }, { ok: true; cuts: Cut[]; parent: { id: string; name: string } | null }> = route(
  'GET',
  '/api/creators/cuts',
);

/** What one piece can be cut into. */
export const CUTS: readonly [label: string, platform: string, format: string][] = [
  ['Short: the best 45 seconds', 'YouTube Shorts', 'Short'],
  ['Short: the one-line takeaway', 'TikTok', 'Short'],
  ['Carousel: the steps, one per slide', 'Instagram', 'Carousel'],
  ['Newsletter: the story behind it', 'Newsletter', 'Issue'],
  ['Post: the quote and the link', 'LinkedIn', 'Post'],
];
