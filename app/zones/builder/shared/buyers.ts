// What the page of a home buyer's household is made from, as the pack for homes answers it.
import { route, type Route } from '#core/shared/route.ts';
import type { InspectionRow } from '#zones/hub/shared/blocks.ts';

interface Home {
  id: string;
  label: string;
}
export const buyerDraft: Route<{ recordId: string }, { ok: true; listings?: Home[]; fits?: Home[]; inspections?: InspectionRow[] }> = route(
  'GET',
  '/api/buyer-zone/draft',
);

/** Which contact the agent is. */
export interface Agent {
  ok: true;
  candidates: { id: string; name: string; email?: string; why: string }[];
  picked?: string;
  me?: { name: string };
}
export const readAgent: Route<object, Agent> = route('GET', '/api/buyer-zone/me');
/** An empty `contactId` leads back to the contact with the agent's own address. */
export const setAgent: Route<{ contactId: string }, Agent> = route('POST', '/api/buyer-zone/me');

/** What tells one inspection from another: its home, what was inspected, and the day. */
export function inspectionKey({ home = '', item = '', when = '' }: InspectionRow): string {
  return [home, (item || generalHome).toLowerCase(), when].join('|');
}
export const generalHome = 'General home';

/** The reports that no row holds yet, as rows. */
export function newInspections(known: readonly InspectionRow[], reports: readonly InspectionRow[]): InspectionRow[] {
  const keys = new Set(known.map(inspectionKey));
  return reports.flatMap((report) => {
    const { home, homeLabel, item, when, who, result, note, items, label, url, inspId, pagesOnFile } = report;
    const row = { home, homeLabel, item: item || generalHome, when, who, result, note, label, url, inspId };
    if (keys.has(inspectionKey(row))) return [];
    keys.add(inspectionKey(row));
    return { ...row, items: Array.isArray(items) ? items : [], pagesOnFile: pagesOnFile ?? 0 };
  });
}

/** How many best fits each reader sees. */
export function fitsCount(count: unknown): number {
  const whole = Number.parseInt(String(count), 10);
  return Number.isNaN(whole) ? 3 : Math.max(1, Math.min(6, whole));
}
