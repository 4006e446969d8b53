import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { AnswerKey } from './questions.ts';
import type { BuyerProfile } from './buyer-profile.ts';

type Done<More = object> = { ok: true } & More;

/** The agent as buyers see them. */
export interface FindAgent {
  name: string;
  firm: string;
  phone: string;
  email: string;
  photo: string;
}
export interface ServedArea {
  name: string;
  city: string;
  state: string;
  zips: string;
}
/** What the agent's link leads to. */
export interface FindPage {
  agent: FindAgent;
  areas: ServedArea[];
  budgetSteps?: number[];
  examples?: string[];
}
export interface FindLink {
  token: string;
  url: string;
  paused: boolean;
  /** Equal for equal pages. */
  sig?: string;
  publishedAt?: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    findLink: FindLink;
    findBudgetSteps: number[];
    findExamples: string[];
  }
}

export interface FindContact {
  first: string;
  last: string;
  email: string;
  phone: string;
  textConsent: boolean;
  /** `yes` for who works with an agent already. */
  hasAgent: string;
}
/** What one buyer sent, as the service hands it over. */
export interface BuyerAnswer {
  id: string;
  token: string;
  at: string;
  /** Grows with each change. */
  updatedAt: number;
  count: number;
  words: string;
  profile: Partial<BuyerProfile>;
  answers: { [key in AnswerKey]?: string | number | string[] };
  contact: FindContact;
}
export type SentBuyer = Pick<BuyerAnswer, 'words' | 'profile' | 'answers' | 'contact'>;

/** What was filed of one buyer's answer. */
export interface FindInbox extends BaseRecord {
  token: string;
  at: string;
  /** The answer's own version: the store stamps `updatedAt`. */
  version: number;
  count: number;
  contactId: string;
  contactMade: boolean;
  matchedBy: 'email' | 'phone' | 'new';
  needId: string;
  needMade: boolean;
  zoneId: string;
  zoneMade: boolean;
  zoneLive: boolean;
  /** Homes that fit, at the latest filing. */
  matches: number;
  words: string;
  earlierWords: string[];
  noteId: string;
  textOk: boolean;
  filed: string[];
  filedAt: string;
  proposalId: string;
  sentAt?: string | undefined;
  draftId?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    find_inbox: FindInbox;
  }
}

export interface FindRow extends Pick<
  FindInbox,
  'id' | 'contactId' | 'needId' | 'zoneId' | 'matches' | 'at' | 'textOk' | 'count' | 'words'
> {
  name: string;
  sentAt: string;
  /** They said that they work with another agent. */
  hasAgent: boolean;
}
export const findLink: Route<object, { link?: FindLink; agent: FindAgent; month?: number }> = route('GET', '/api/find/link');
export const publishFind: Route<{ paused?: boolean }, Done<{ link: FindLink }>> = route('POST', '/api/find/publish');
export const findRows: Route<{ days?: number }, { rows: FindRow[]; month?: number }> = route('GET', '/api/find/rows');
export const rotateFind: Route<object, Done> = route('POST', '/api/find/rotate');
export const sendFind: Route<
  { id: string },
  Done<{ note?: string; handoff?: boolean; draftId?: string; proposalId?: string; reason?: string }>
> = route('POST', '/api/find/send');
