import type { Config } from '#core/shared/config.ts';
import type { RecSync } from './record-sync.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The organization this install belongs to. */
    claimedOrgId: string;
    /** An older name of `claimedOrgId`. */
    orgId: string;
    /** The organization's key, 32 bytes in base64. With `orgSyncOrgId` it makes this install a paired one. */
    orgSyncKey: string;
    /** The organization whose key this install holds. */
    orgSyncOrgId: string;
    orgSyncKeyAt: string;
    /** Work-side events are sent to the organization. */
    orgSyncEnabled: boolean;
    /** This install gathers the journal of the whole organization. */
    orgSyncHub: boolean;
    /** Whose notes stand among the user's own, by install. */
    tsSubs: Record<string, boolean>;
    recSync: Partial<RecSync>;
  }
}

/** The organization that this install is in, or empty. Whoever joined by a short code holds no key of it. */
export const ownOrganization = ({ orgSyncOrgId, claimedOrgId, orgId }: Config): string =>
  (orgSyncOrgId || claimedOrgId || orgId || '').trim();
