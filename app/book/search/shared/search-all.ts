import { route, type Route } from '#core/shared/route.ts';

/** One note, mail, activity or document that holds the words searched for, or a coming meeting that is so called. */
export interface SearchHit {
  /** The record's table: `email`, `email_send`, `note`, `activity`, `document` or `meeting`. */
  type: string;
  id: string;
  title: string;
  snippet: string;
  /** The record it is filed on; empty when there is none. */
  entityType: string;
  entityId: string;
  /** What that record is called. */
  entityName?: string;
  /** Of a meeting, when it begins. */
  date: string;
  /** A draft, or a mail that waits, failed or was called off. */
  unsent?: true;
}

/** Titles that hold the words come first, then the rest; within both the newest lead. With a `mode` only what is on that side of the wall. */
export const searchAll: Route<{ q?: string; mode?: string }, { results: SearchHit[] }> = route('GET', '/api/search-all');
