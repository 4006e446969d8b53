import { route, type Route } from '#core/shared/route.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';

export interface Step {
  what: string;
  who: string;
  when: string;
}
export interface OurStep extends Step {
  /** A day, or empty. */
  due: string;
}
interface Change<Value> {
  to: Value;
  why: string;
}
/** What a read proposes to change of the deal. */
export interface DealChanges {
  stage?: Change<string>;
  nextStep?: Change<string>;
  closeDate?: Change<string>;
  amount?: Change<number>;
}
/** What came of a meeting. */
export interface Plan {
  recap: string;
  plan: string[];
  theirSteps: Step[];
  ourSteps: OurStep[];
  pricing: { mentioned: boolean; what: string; send: boolean };
  opp: DealChanges;
  /** The thank-you. */
  email: {
    subject: string;
    greeting: string;
    thanks: string;
    recap: string[];
    nextSteps: Step[];
    pricing: string;
    closing: string;
  };
  suggestions: { title: string; why: string; due: string }[];
}

export interface SavedRead {
  plan: Plan;
  via: 'ai' | 'transcript';
  /** Why the AI's read failed. */
  aiError: string;
  at: string;
  recorded: boolean;
}
declare module '#book/notes/shared/activity.ts' {
  interface Activity {
    afterPlan?: SavedRead;
  }
}

export interface HeldMeeting {
  id: string;
  subject: string;
  when: string;
  company: string;
  companyId: string;
  recorded: boolean;
  /** It has a saved read. */
  read: boolean;
  /** When its follow-up was done; empty before. */
  followedUp: string;
}
export interface Recipient {
  email: string;
  name: string;
  /** Why the app writes them nothing by itself, as when they opted out. */
  why?: string;
}
export const greetingTo = ([first]: readonly Recipient[]): string =>
  `${['Hi', first && firstNameOf(first.name)].filter(Boolean).join(' ')},`;

export interface AfterView {
  ok: true;
  meeting: Pick<HeldMeeting, 'id' | 'subject' | 'when' | 'recorded' | 'followedUp'> & { status: string; outcome: string };
  company: { id: string; name: string } | null;
  to: Recipient[];
  others: Recipient[];
  opps: { id: string; name: string; stage: string; amount: string | number; closeDate: string; nextStep: string }[];
  pricingDocs: { id: string; name: string }[];
  pricingLines: string[];
  /** The words of its notes. */
  noted: string[];
  stages: readonly string[];
  /** Null for a meeting that was not read yet. */
  plan: Plan | null;
  via: '' | SavedRead['via'];
  aiError: string;
  at: string;
  /** `priced` is the version with pricing for each open deal that may be chosen, by its id. */
  email: { subject: string; html: string; htmlPricing: string; priced: { [oppId: string]: string } } | null;
}

interface Of {
  activityId: string;
}
export interface Apply extends Of {
  tasks?: { subject: string; due?: string; assignee?: string }[];
  opp?: { oppId: string; updates: { [field: string]: unknown } } | null;
  /** The thank-you is being drafted. */
  email?: boolean;
}
export type TaskMade = { subject: string; ok: true; id: string } | { subject: string; ok: false; error: string };
export type DealUpdated = { ok: true; fields: string[] } | { ok: false; error: string };

export const heldMeetings: Route<object, { ok: true; meetings: HeldMeeting[] }> = route('GET', '/api/meetings/after/list');
/** `oppId` names the deal whose price goes into the mail; the meeting's own, or the newest that is open, when absent. */
export const afterMeeting: Route<Of & { oppId?: string }, AfterView> = route('GET', '/api/meetings/after');
/** Reads the meeting afresh and saves what was read. */
export const readMeeting: Route<Of, AfterView> = route('POST', '/api/meetings/after/plan');
export const followUp: Route<Apply, { ok: true; tasks: TaskMade[]; opp: DealUpdated | null }> = route('POST', '/api/meetings/after/apply');
