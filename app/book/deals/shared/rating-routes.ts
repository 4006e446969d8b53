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
  letter: string;
  score: number;
  factors: RatingFactor[];
  /** Points taken off for the risk that the seller sees. */
  riskPenalty: number;
  note: string;
}

export interface MeetingEvidence {
  at: string;
  kind: 'logged' | 'note' | 'transcript' | 'detected' | 'document';
  label: string;
}
/** Where it is known from that a deal's meetings were held; each counts once. */
export interface MeetingSources {
  logged: number;
  fromNotes: number;
  fromTranscripts: number;
  fromDetected: number;
  fromDocuments: number;
  /** The newest first. */
  evidence: MeetingEvidence[];
  companyId: string;
}
/** The meetings of an account that nobody logged, each by its day. */
export const unloggedMeetings: Route<{ companyId: string }, { ok: true; meetings: MeetingEvidence[] }> = route(
  'GET',
  '/api/meetings/unlogged',
);
/** Puts those of the given times on the account's timeline. */
export const logMeetings: Route<{ companyId: string; at: string[] }, { ok: true; logged: number }> = route(
  'POST',
  '/api/meetings/log-found',
);

/** Steps towards a decision that are on file. */
export type Milestones = Record<'nda' | 'discovery' | 'discoveryBooked' | 'demoHeld' | 'demoBooked', boolean>;

export interface RatedDeal extends OppRating {
  ok: true;
  grade: string;
  ms: Milestones;
  sg: MeetingSources;
}
export const dealRating: Route<{ oppId: string }, RatedDeal> = route('GET', '/api/opportunity-rating');
/** Keeps what the seller knows of a deal, and rates it anew. */
export const saveSummary: Route<{ oppId: string; summary: DealSummary }, RatedDeal> = route('POST', '/api/opportunity-summary');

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
