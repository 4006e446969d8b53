import { route, type Route } from '#core/shared/route.ts';

export interface Colleague {
  email: string;
  name: string;
}
export interface InternalItem {
  id: string;
  /** A meeting's subject, or a note's first line. */
  title: string;
  at: string;
}
/** What the user's own side did about an account. */
export interface InternalActivity {
  ok: true;
  meetings: InternalItem[];
  notes: InternalItem[];
  /** Colleagues who were in those meetings. */
  teamEmails: Colleague[];
}
interface Account {
  companyId: string;
  name: string;
}
export const internalActivity: Route<Account, InternalActivity> = route('GET', '/api/internal-activity');

export interface InternalSummary {
  text: string;
  generatedAt: string;
}
/** A text that an outside assistant may write first. */
export interface WaitingJob {
  ok: true;
  waiting: true;
  jobId: string;
  kind: string;
  dueAt: string;
  waitMin: number;
}
export interface WrittenSummary {
  ok: true;
  summary: string;
  generatedAt: string;
}
/** Has an AI sum up the internal notes of an account, and keeps it there. */
export const internalSummary: Route<Account & { claudeFirst?: boolean }, WrittenSummary | WaitingJob> = route(
  'POST',
  '/api/internal-summary',
);
/** The same for all that people noted about it. */
export const notesSummary: Route<Account, WrittenSummary> = route('POST', '/api/notes-summary');

declare module '#book/companies/shared/company.ts' {
  interface Company {
    /** What the account's notes come to; written by an AI. */
    notesSummary?: InternalSummary;
    /** What the user's own side knows and plans; written by an AI. */
    internalSummary?: InternalSummary;
  }
}
