/** Which open deals a mail's table takes, how its cells read, and which of its blocks are behind what is on file. */
import { capital } from '#core/shared/capital.ts';
import { type FiscalStart, of as fiscalQuarter } from '#book/deals/shared/fiscal-quarters.ts';
import { _cfDayOf, _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import type { OpenDeal } from './inserts.ts';

export const scopes = { qtr: 'Closing this quarter', month: 'Closing this month', all: 'All open deals' };
export const blockLabels = {
  brief: 'Account brief',
  highlights: 'Meeting highlights',
  nextSteps: 'Next steps',
  evalText: 'Meeting evaluation',
  summary: 'AI summary',
};
export const defaultFields: string[] = ['company', 'amount', 'closeDate', 'stage'];

export interface DealInsert {
  scope: string;
  fields: string[];
  blocks: { [Block in keyof typeof blockLabels]?: boolean };
}

/** The settings as they are stored; the defaults, whole, for what names no field. */
export function dealInsertOf(stored: string | null): DealInsert {
  try {
    const { scope, fields, blocks } = JSON.parse(stored ?? '') as Partial<DealInsert>;
    if (Array.isArray(fields) && fields.length)
      return { scope: scope || 'qtr', fields, blocks: (typeof blocks === 'object' && blocks) || {} };
  } catch {
    // Nothing is stored yet.
  }
  return { scope: 'qtr', fields: defaultFields, blocks: { brief: true } };
}

/** The deals that close within the quarter or the month of `today`, the soonest first. A quarter is one of the user's fiscal year. */
export function dealsIn(
  rows: readonly OpenDeal[],
  scope: string,
  yearStart?: Partial<FiscalStart>,
  today: string = _zvTodayLocal(),
): OpenDeal[] {
  const quarterOf = (day: string): string => day && fiscalQuarter(`${day}T12:00`, yearStart).key;
  const periodOf = scope === 'month' ? (day: string): string => day.slice(0, 7) : quarterOf;
  const within = rows.filter(({ closeDate = '' }) => scope === 'all' || periodOf(closeDate) === periodOf(today));
  return within.toSorted((a, b) => (a.closeDate || '9').localeCompare(b.closeDate || '9'));
}

const labels: { [key: string]: string } = {
  name: 'Deal name',
  closeDate: 'Close date',
  dealGrade: 'Deal grade',
  dealScore: 'Deal score',
  contactName: 'Contact',
  contactEmail: 'Contact email',
  url: 'URL',
};

export function _oppFieldLabel(key: string): string {
  return Object.hasOwn(labels, key) ? (labels[key] ?? '') : capital(key.replaceAll('_', ' ').replace(/([a-z\d])([A-Z])/g, '$1 $2'));
}

export function dayText(day: string): string {
  const date = new Date(`${day.slice(0, 10)}T12:00`);
  return Number.isNaN(date.getTime()) ? day : date.toLocaleDateString('en-US', { dateStyle: 'medium' });
}

export function cellOf(deal: OpenDeal, key: string): string {
  const value = String((key === 'company' ? deal.company : deal.vals?.[key] || deal[key]) ?? '');
  const amount = /amount|price|acv|arr|value/i.test(key) && readAmount(value);
  if (amount) return fullMoney(amount);
  return dayText(_cfDayOf(value)) || value;
}

/** By how many whole days a block trails what is known; -1 for one that is missing. */
export function _oppInsLagDays(at: string, knownAt: string): number {
  if (!at) return -1;
  return Math.max(0, Math.round((Date.parse(knownAt.slice(0, 10)) - Date.parse(at.slice(0, 10))) / 86_400_000) || 0);
}

interface Lag extends Pick<OpenDeal, 'id' | 'companyId' | 'company'> {
  days: number;
  at: string;
}

export function _oppInsStale(
  rows: readonly OpenDeal[],
  { blocks }: DealInsert,
): { brief: Lag[]; evalb: Lag[]; summary: Lag[]; worst: number } {
  const behind = (isWanted: boolean | undefined, dateOf: (deal: OpenDeal) => string | undefined): Lag[] =>
    rows.flatMap((deal) => {
      const { id, companyId, company, knownAt } = deal;
      const at = dateOf(deal)?.slice(0, 10) ?? '';
      const days = isWanted && knownAt ? _oppInsLagDays(at, knownAt) : 0;
      return days ? [{ id, companyId, company, days, at }] : [];
    });
  const brief = behind(blocks.brief, (deal) => deal.brief?.updatedAt);
  const evalb = behind(blocks.highlights || blocks.nextSteps || blocks.evalText, (deal) => deal.meetingEval?.at);
  const summary = behind(blocks.summary, (deal) => deal.summaryAt);
  return { brief, evalb, summary, worst: [...brief, ...evalb, ...summary].reduce((most, { days }) => Math.max(most, days), 0) };
}
