import { service, type Service } from '#core/server/feature.ts';
import type { Refused } from '#core/shared/route.ts';
import type { OrgMember } from './org-function.ts';

export { _orgFnCall, _tsCallOrgOp, OrgRefusal, type OrgAnswer, type OrgMember } from './org-function.ts';

export interface Teammates {
  /** The name of the person behind an install id; empty when nobody knows it. */
  _fcNameOf(installId: string): Promise<string>;
  /** The members of the user's organization, by install. */
  members(): Promise<Record<string, OrgMember>>;
  /** The same without a wait, as they were last read. */
  knownMembers(): Record<string, OrgMember>;
}
export const teammates: Service<Teammates> = service('teammates');

/** What a cycle did, why there was nothing that it may do, or what failed. */
export type Cycle<Done> = ({ ok: true } & Done) | { ok: false; skipped?: string; error?: string };

/** The team journal. Its timers do all of this by themselves; buttons ask for it at once. */
export interface TeamJournal {
  /** Sends the work-side events that have not left yet. */
  push(): Promise<Cycle<{ pushed: number }>>;
  /** Takes the organization's new events into the team feed, where this install is the hub. */
  pullAsHub(): Promise<Cycle<{ applied: number; undecryptable: number }>>;
  /** The same where it is a member's. */
  pullFeed(): Promise<Cycle<{ applied: number; undecryptable: number }>>;
}
export const teamJournal: Service<TeamJournal> = service('the team journal');

export interface OrgRecords {
  /** Erases what the organization shared with this install, and unpairs it; what was made here stays. */
  _rsPurgeOrgData(reason?: string): Promise<{ ok: true; records: number; org: string } | Refused>;
}
export const orgRecords: Service<OrgRecords> = service('the records shared in the organization');

/** Whether the organization keeps its data on this install for now, though it is no member any more. */
export const purgeHold: Service<{ holdPurge(): Promise<boolean> }> = service('the hold on erasing');
