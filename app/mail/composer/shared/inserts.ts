/** What the insert menu reads of other features. It offers each once that feature answers. */
import { route, type Route } from '#core/shared/route.ts';

export interface OpenDeal {
  id: string;
  companyId: string;
  company: string;
  /** The deal's fields as its grid shows them. */
  vals?: { [field: string]: string };
  closeDate?: string;
  /** The day of the newest thing on file about the account. */
  knownAt?: string;
  brief?: { summary?: string; priorities?: string[]; signals?: string[]; risks?: string[]; updatedAt?: string };
  meetingEval?: { at?: string; highlights?: string[]; nextSteps?: string[]; text?: string };
  /** One item a line; a next step begins with an arrow. */
  summary?: string;
  summaryAt?: string;
  [field: string]: unknown;
}
export interface OpenDeals {
  ok: true;
  rows: OpenDeal[];
  /** The columns of the deals' grid. */
  fields: { key: string; label?: string }[];
}
export const openDeals: Route<object, OpenDeals> = route('GET', '/api/opps/open-table');

export const areaOverview: Route<{ id: string }, { ok: true; html?: string }> = route('GET', '/api/area/html');
