import { route, type Refused, type Route } from '#core/shared/route.ts';
import type { Outcome, Proposal } from './proposal.ts';

export interface Queue {
  ok: true;
  pending: Proposal[];
  /** Approved, and failed as their mail was to leave: it is still a draft. */
  unsent: Proposal[];
  /** What was settled last, the newest first. */
  resolved: Proposal[];
}
export const proposalQueue: Route<object, Queue> = route('GET', '/api/qvl/queue');

/** `edit` and `eml` tell that the proposal's mail has left from the composer, or went to the user's mail app. */
export type Verb = 'approve' | 'skip' | 'edit' | 'eml';
export type Acted = Outcome | Refused;
export interface Act {
  verb: Verb | 'bulk';
  id?: string;
  /** Of `bulk`, which approves each in turn. */
  ids?: string[];
}
export interface BulkActed {
  ok: true;
  /** `review` says why the user must look at a mail first that was handed off; `isSettled` is one that waited no more when its turn came. */
  results: { id: string; ok: boolean; handoff: boolean; isSettled?: true; review?: string; error?: string }[];
}
// One address takes both; the verb tells them apart.
export const actOnProposal: Route<{ verb: Verb; id: string }, Outcome> = route('POST', '/api/qvl/act');
export const approveProposals: Route<{ verb: 'bulk'; ids: string[] }, BulkActed> = route('POST', '/api/qvl/act');

export interface OutsideDraft {
  /** Addresses and contact ids. */
  to?: string | string[];
  subject?: string;
  body?: string;
  entity_type?: string;
  entity_id?: string;
  entityType?: string;
  entityId?: string;
  why?: string;
}
export interface Drafted {
  ok: true;
  draft: { id: string; to: string; subject: string };
  proposal: Proposal;
  /** How many recipients were left out because they must not be mailed. */
  skipped: number;
}
/** A mail that an outside assistant wrote: it waits until the user sends it. */
export const draftFromOutside: Route<OutsideDraft, Drafted> = route('POST', '/api/qvl/claude-draft');
