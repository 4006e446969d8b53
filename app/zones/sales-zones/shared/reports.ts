// The reports of the newest closed deals, as plain text.
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { SalesRecord } from '#zones/hub/shared/work.ts';
import type { Record_ } from './review.ts';

export const MAX_LEN = 7000;
export const MAX_REPORTS = 10;
const shortest = 80;

function tidy(text: string): string {
  return text
    .replaceAll('\r', '')
    .replace(/[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
    .slice(0, MAX_LEN);
}

function fromMarkup(html: string): string {
  return html
    .replace(/<(script|style)\b[^>]*>[^]*?<\/\1\s*>/gi, '')
    .replace(/<br\b[^>]*>|<\/(?:p|div|li|h[1-6]|tr)\s*>/gi, '\n')
    .replace(/<[^>]*>/g, '')
    .replaceAll('&nbsp;', ' ')
    .replaceAll('&amp;', '&')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>');
}

export function textOf({ dealReport }: Pick<Partial<Opportunity>, 'dealReport'>): string {
  if (!dealReport || typeof dealReport !== 'object') return '';
  return tidy(dealReport.markdown?.trim() ? dealReport.markdown : fromMarkup(dealReport.html ?? ''));
}

/** Gives the newest closed deals the keys of their reports, and the record the reports. */
export function apply<Kept extends Pick<Record_, 'deals' | 'reports'>>(
  record: Kept,
  deals: readonly Pick<Opportunity, 'id' | 'dealReport'>[],
): Kept {
  if (!Array.isArray(record.deals)) return record;
  const byId = new Map(deals.map((deal) => [cut(deal.id, 60), deal]));
  const reports: NonNullable<SalesRecord['reports']> = {};
  for (const reviewed of record.deals.toSorted((a, b) => b.at.localeCompare(a.at))) {
    const key = `r${Object.keys(reports).length}`;
    if (Object.keys(reports).length === MAX_REPORTS) break;
    const deal = byId.get(reviewed.id);
    const md = deal ? textOf(deal) : '';
    if (md.length < shortest) continue;
    reviewed.rp = key;
    reports[key] = { md, at: cut(deal?.dealReport?.generatedAt || deal?.dealReport?.savedAt, 10) };
  }
  record.reports = reports;
  return record;
}

export const cleanKey = (key: unknown): string => (/^r\d{1,2}$/.test(cut(key, 10)) ? cut(key, 10) : '');

export function cleanReports(given: SalesRecord['reports']): NonNullable<SalesRecord['reports']> {
  const kept = Object.entries(Object(given) as NonNullable<SalesRecord['reports']>).filter(([key]) => cleanKey(key));
  return Object.fromEntries(
    kept.slice(0, MAX_REPORTS).flatMap(([key, report]) => {
      const md = tidy(cut(report?.md, 2 * MAX_LEN));
      const at = cut(report?.at, 10);
      return md ? [[key, { md, at: /^\d{4}-\d\d-\d\d$/.test(at) ? at : '' }]] : [];
    }),
  );
}
