import '#team/sync/shared/config.ts';
import type { OrgPerson } from './organization.ts';

/** A join of this install that waits for an administrator. */
export interface PendingJoin {
  /** What was pasted or typed, so that the same join can run again. It may carry the organization's key. */
  invite: string;
  orgId: string;
  orgName: string;
  at: string;
}

/** A teammate without the app, as this install keeps them. */
export interface LocalPerson extends OrgPerson {
  key: string;
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    tsPendingJoin: PendingJoin;
    localOrgRoster: LocalPerson[];
    /** The question whether the user's company sent a code has been answered or passed over. */
    firstOrgAsked: boolean;
  }
}
