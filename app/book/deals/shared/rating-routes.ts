import { route, type Route } from '#core/shared/route.ts';
import type { DealSummary } from './summary-fields.ts';

export interface RatingFactor {
  key: 'relationship' | 'power' | 'qual' | 'stage' | 'meetings' | 'icp';
  label: string;
  /** From 0 to 100. */
  score: number;
  /** Its share of 100. */
  weight: number;
  /** False when nothing on file tells it; it has no say then. */
  known: boolean;
}
export interface OppRating {
  grade: string;
  score: number;
  factors: RatingFactor[];
  /** Points taken off for the risk that the seller sees. */
  riskPenalty: number;
  note: string;
}
export const dealRating: Route<{ oppId: string }, OppRating & { ok: true }> = route('GET', '/api/opportunity-rating');
/** Keeps what the seller knows of a deal, and rates it anew. */
export const saveSummary: Route<{ oppId: string; summary: DealSummary }, OppRating & { ok: true }> = route(
  'POST',
  '/api/opportunity-summary',
);

export interface Extracted {
  /** A few words on each choice. */
  why: DealSummary;
  /** The day of the newest of what was read, or empty. */
  asOf: string;
  [field: string]: string | DealSummary;
}
export interface ExtractedAnswer {
  ok: true;
  extracted: Extracted;
  counts: { notes: number; activities: number; documents: number };
}
/** Has an AI read a deal's notes, activities and documents for its summary; stores nothing. */
export const extractSummary: Route<{ oppId: string }, ExtractedAnswer> = route('POST', '/api/opp-extract-summary');
