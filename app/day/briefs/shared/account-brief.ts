import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';

/** One line of text, or what an AI gave in its place. */
export type Fact = string | object;
export interface Milestone {
  date?: string;
  what: string;
  /** The id of the deal that it belongs to. */
  deal?: string;
}
/** Where a fact came from. */
export interface Provenance {
  /** From before facts were dated. */
  legacy?: boolean;
  src?: { k: string }[];
  tag?: string;
  at?: string;
  by?: string[];
  /** A teammate shared its source. */
  shared?: boolean;
  deal?: string;
}
export const factLists = ['whatTheyDo', 'priorities', 'tech', 'signals', 'risks', 'ours'] as const;
export type FactList = (typeof factLists)[number];

/** What is known of an account, in lists that grow with every source. */
export interface AccountBrief extends BaseRecord, Partial<Record<FactList, Fact[]>> {
  /** The record it is about: an account, or one of another type. */
  companyId?: string;
  summary?: string;
  /** What an open pricing request put at the head of `summary`. */
  quoteLead?: string;
  /** `title` is empty where it is not known. */
  people?: { name: string; title: string }[];
  /** Every dated event; `timeline` holds the newest alone, the oldest of them first. */
  milestones?: Milestone[];
  timeline?: Milestone[];
  history?: unknown[];
  meta?: { [factKey: string]: Provenance };
  /** When each source was read, by its kind and id. */
  folded?: { [source: string]: string };
  /** Facts that the user marked obsolete: no rebuild brings them back. */
  suppressed?: string[];
  lastRunAt?: string;
  lastMode?: 'full' | 'update';
  lastFullAt?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    account_brief: AccountBrief;
  }
}
export const briefIdOf = (recordId: string): string => `brief_${recordId}`;
export const recordIdOf = ({ id, companyId }: AccountBrief): string => companyId || id.replace(/^brief_/, '');

/** How far a brief's background job is; it stays readable after its end. */
export interface BriefJob {
  running: boolean;
  done: number;
  total: number;
  error?: string;
  /** Left for a later Update. */
  remaining?: number;
}
export type BriefRefreshed =
  /** It goes on in the background. */
  | { ok: true; started: true; total: number }
  | { ok: true; brief: null; note?: string }
  | { ok: true; brief: AccountBrief; folded: number; remaining: number };

interface About {
  companyId: string;
}
export const accountBrief: Route<About, { ok: true; brief: AccountBrief | null }> = route('GET', '/api/account/brief');
/** Folds in what is new; with `full`, reads everything on the record again. */
export const refreshBrief: Route<About & { full?: boolean | undefined; entityType?: string | undefined }, BriefRefreshed> = route(
  'POST',
  '/api/account/brief/refresh',
);
export const briefStatus: Route<About, { ok: true; job: BriefJob | null }> = route('GET', '/api/account/brief/status');

/** Takes a fact out of the brief for good. */
export const pruneBrief: Route<About & { fact: string }, { ok: true }> = route('POST', '/api/account/brief/prune');
/** Lets a fact that was marked obsolete come back with the next source that tells it. */
export const allowFact: Route<About & { fact: string }, { ok: true }> = route('POST', '/api/account/brief/allow');

export function factText(fact: Fact): string {
  return typeof fact === 'string' ? fact : JSON.stringify(fact);
}

/** The fact without the source that stands in brackets at its end. */
export const untagged = (text: string): string => text.replace(/\s*\[[^\]]*\]\s*$/, '');

/** Two facts that say the same have the same key, wherever they came from. */
export function _briefFactKey(text: string): string {
  return untagged(text)
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

/** A fact as it is read: without the source in brackets at its end, and its lead apart where it has one. The colon of a time or a link ends none. */
export function readFact(text: string): { lead: string; rest: string } {
  const said = untagged(text);
  const colon = said.indexOf(':');
  const isWithin = /^\d:\d|^.:\/\//.test(said.slice(colon - 1, colon + 3));
  const hasLead = colon >= 1 && colon <= 60 && !isWithin;
  return hasLead ? { lead: said.slice(0, colon + 1), rest: said.slice(colon + 1) } : { lead: '', rest: said };
}

/** Where a fact came from, in words. */
export function sourceOf({ legacy, src = [], tag, at, by = [], shared }: Provenance = {}): string {
  if (legacy) return 'From before facts were dated';
  const kinds = [...new Set(src.map(({ k }) => k))].join(', ') || tag || 'a source';
  return `From ${kinds}${at ? `, ${_cfDayOf(at)}` : ''}${by.length ? `, by ${by.join(', ')}` : ''}${shared ? ' (shared by a teammate)' : ''}`;
}
