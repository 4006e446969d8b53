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
/** What is known of an account, in lists that grow with every source. */
export interface AccountBrief extends BaseRecord {
  summary?: string;
  priorities?: Fact[];
  signals?: Fact[];
  risks?: Fact[];
  /** Every dated event; `timeline` holds the newest alone. */
  milestones?: Milestone[];
  timeline?: Milestone[];
  meta?: { [factKey: string]: Provenance };
  /** Facts that the user marked obsolete: no rebuild brings them back. */
  suppressed?: string[];
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    account_brief: AccountBrief;
  }
}

export const accountBrief: Route<{ companyId: string }, { ok: true; brief: AccountBrief | null }> = route('GET', '/api/account/brief');

/** Takes a fact out of the brief for good. */
export const pruneBrief: Route<{ companyId: string; fact: string }, { ok: true }> = route('POST', '/api/account/brief/prune');

export function factText(fact: Fact): string {
  return typeof fact === 'string' ? fact : JSON.stringify(fact);
}

/** Two facts that say the same have the same key. */
export function _briefFactKey(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

/** A fact as it is read: without the source in brackets at its end, and its lead apart where it has one. */
export function readFact(text: string): { lead: string; rest: string } {
  const said = text.replace(/\s*\[[^\]]*\]$/, '');
  const colon = said.indexOf(':');
  const hasLead = colon >= 1 && colon <= 60 && said.slice(colon + 1, colon + 3) !== '//';
  return hasLead ? { lead: said.slice(0, colon + 1), rest: said.slice(colon + 1) } : { lead: '', rest: said };
}

/** Where a fact came from, in words. */
export function sourceOf({ legacy, src = [], tag, at, by = [], shared }: Provenance = {}): string {
  if (legacy) return 'From before facts were dated';
  const kinds = [...new Set(src.map(({ k }) => k))].join(', ') || tag || 'a source';
  return `From ${kinds}${at ? `, ${_cfDayOf(at)}` : ''}${by.length ? `, by ${by.join(', ')}` : ''}${shared ? ' (shared by a teammate)' : ''}`;
}
