import { route, type Route } from '#core/shared/route.ts';

export interface ThinCompany {
  id: string;
  name: string;
  url: string;
  count: number;
}
export interface PendingContact {
  email: string;
  /** Whole; some people have no other. */
  name?: string;
  firstName?: string;
  lastName?: string;
  company?: string;
  /** The mail that is due. */
  emlType?: string;
  /** The account manager. */
  nam?: string;
}
export interface SequenceSummary {
  name: string;
  total: number;
  /** By the step that comes next: `initial`, `followup1` and so on. */
  stages: { step: string; count: number }[];
}
export interface BookSummary {
  ok: true;
  /** Contacts in all, and by account manager. */
  total: number;
  byNam: { [manager: string]: number };
  /** Those with fewer than five contacts. */
  companies: ThinCompany[];
  pendingToday: PendingContact[];
  sequences: SequenceSummary[];
}
export const bookSummary: Route<object, BookSummary> = route('GET', '/api/dashboard/summary');
