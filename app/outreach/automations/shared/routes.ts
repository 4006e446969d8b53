import { route, type Route } from '#core/shared/route.ts';
import type { Approval } from '#ai/agents/shared/proposal.ts';
import type { EngagementSignal } from '#outreach/tracking/shared/track.ts';
import type { ActionResult, Rule, Run } from './rule.ts';

const path = '/api/automations';

export interface Named {
  id: string;
  name: string;
}
/** Something that the app does by itself, and that is no rule of the user's. */
export interface Behaviour {
  icon?: string;
  name: string;
  when: string;
  then: string;
  cadence: string;
  /** Begins with `always`, `on`, `off` or `manual`. */
  status: string;
  /** Where its controls are. */
  where: string;
}
export interface Automations {
  ok: true;
  rules: Rule[];
  sequences: Named[];
  lists: Named[];
  followups: Named[];
  events: Named[];
  /** Those a task can be given to. */
  people: Named[];
  /** The types of action that this install can carry out. */
  actionTypes: string[];
  /** The record types that a rule can be about. */
  kinds: { type: string; label: string; labelSingular: string }[];
  pending: Approval[];
  runs: Run[];
  builtIn: Behaviour[];
}
export const automations: Route<object, Automations> = route('GET', path);

/** What a sweep for duplicates did, or would do. */
export interface Swept {
  merged?: { keepId: string; keptName?: string; mergedNames?: string[] }[];
  queued?: { names?: string[]; reason?: string }[];
  skipped?: { why?: string }[];
}
export interface DryRun {
  ok: true;
  sample?: { who: string; type: string };
  wouldRun?: boolean;
  actions?: string[];
  gates?: { pass: boolean; label: string }[];
  sampleNote?: string;
  /** There is no record to try it on. */
  note?: string;
  sweep?: true;
  count?: number;
  wouldMerge?: Swept['merged'];
  wouldAsk?: Swept['queued'];
  askFirst?: boolean;
}
export interface Settled {
  ok: true;
  results?: ActionResult[];
  merged?: { type?: string; keepId?: string; keptName?: string; mergedNames?: string[]; count: number };
  said?: string;
  open?: { type: string; id: string; label?: string };
  /** The mail was not sent: it waits in this draft, and `said` tells why. */
  draftId?: string;
}
export interface Settling {
  id: string;
  dismiss?: boolean | undefined;
  reason?: string | undefined;
  dismissReason?: string | undefined;
  reasonNote?: string | undefined;
}
export interface RanNow extends Swept {
  ok: true;
  applied?: number;
  proposed?: number;
}
export function ranWords({ applied, merged = [], proposed, queued = [] }: RanNow): string {
  return `${applied ?? merged.length} done, ${proposed ?? queued.length} waiting for your approval`;
}
export interface Simulation {
  /** The recipient, by either. */
  contactId?: string | undefined;
  email?: string | undefined;
  opens?: number | undefined;
  clicks?: number | undefined;
  reply?: boolean | undefined;
}
export type UnsavedRule = Omit<Rule, 'id'> & { id?: string };

// One address takes these; `op` tells them apart.
export const saveRule: Route<{ op: 'save'; rule: UnsavedRule }, { ok: true; rule: Rule }> = route('POST', path);
/** Without `enabled`, to the other state than it has. */
export const toggleRule: Route<{ op: 'toggle'; id: string; enabled?: boolean }, { ok: true; enabled: boolean }> = route('POST', path);
export const deleteRule: Route<{ op: 'delete'; id: string }, { ok: true }> = route('POST', path);
/** Changes nothing. */
export const testRule: Route<{ op: 'test'; id: string }, DryRun> = route('POST', path);
/** Runs a scheduled rule ahead of its clock. */
export const runRule: Route<{ op: 'run'; id: string }, RanNow> = route('POST', path);
export const settleApproval: Route<{ op: 'pending' } & Settling, Settled> = route('POST', path);
/** One answer for many that wait, each settled in turn; `failed` says why of those that were not, and `idle` of those that had nothing to be done. */
export interface SettledAll {
  ok: true;
  done: number;
  failed: string[];
  idle?: string[];
}
export const settleApprovals: Route<{ op: 'pendingAll'; ids: string[] } & Omit<Settling, 'id'>, SettledAll> = route('POST', path);
/** Fires the engagement rules for a mail that was never sent; `fired` are their ids. */
export const simulateEngagement: Route<{ op: 'engsim' } & Simulation, { ok: true; fired: string[] }> = route('POST', path);

export const waitingCount: Route<object, { ok: true; pending: number }> = route('GET', '/api/automations/signals');

export const _DISMISS_REASONS: readonly { key: string; label: string; hint: string }[] = [
  { key: 'wrong_record', label: 'Wrong person or record', hint: 'The rule should not have matched this one.' },
  { key: 'wrong_action', label: 'Wrong thing to do', hint: 'It matched rightly, but this is not what I would do.' },
  { key: 'bad_timing', label: 'Not now', hint: 'Too early, or too late.' },
  { key: 'already_done', label: 'Already handled', hint: 'I did it myself.' },
];

export const engagementSignals: Route<object, { ok: true; signals: EngagementSignal[] }> = route('GET', '/api/engagement-signals');
export const dismissSignal: Route<{ id: string }, { ok: true }> = route('POST', '/api/engagement-signals/dismiss');

export interface HotPerson {
  type: 'contact' | 'lead';
  id: string;
  name: string;
  email: string;
  company: string;
  hotAt: string;
  hotReason: string;
}
/** The latest first. */
export const hotList: Route<object, { ok: true; hot: HotPerson[] }> = route('GET', '/api/hot-list');
export const clearHot: Route<Pick<HotPerson, 'type' | 'id'>, { ok: true }> = route('POST', '/api/hot-list/clear');

export const editDraft: Route<{ id: string; body: string }, { ok: true }> = route('POST', '/api/auto-drafts/:id/edit');
/** The draft went to the user's mail program as a file. */
export const handOffDraft: Route<{ id: string }, { ok: true }> = route('POST', '/api/auto-drafts/:id/handed-off');
export const discardOwnDraft: Route<{ id: string }, { ok: true; cancelledFollowups: number }> = route(
  'POST',
  '/api/auto-drafts/:id/discard',
);
export const discardDrafts: Route<{ ids: string[] }, { ok: true; updated: number; missing: number }> = route(
  'POST',
  '/api/auto-drafts/bulk-discard',
);
export const switchAutoRespond: Route<
  { contactId?: string | undefined; email?: string | undefined; enabled: boolean },
  { ok: true; autoRespond: boolean; contactId: string }
> = route('POST', '/api/contact/auto-respond-toggle');
