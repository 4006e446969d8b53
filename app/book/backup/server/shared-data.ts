import type { Config } from '#core/shared/config.ts';
import type { SyncedInBackup } from '../shared/routes.ts';

/** What the organization's features keep in the configuration, as far as backups look at it. */
export interface OrgSettings {
  orgSyncKey?: string;
  orgSyncOrgId?: string;
  orgSyncHub?: boolean;
  recSync?: { backupPolicy?: string };
  orgVault?: { publicKey?: string; localBackups?: string };
}

/** Whether snapshots carry what the organization shared. A member's do only when both the organization and the member say so. */
export function _bkSyncedInBackup(config: Config): SyncedInBackup {
  const { orgSyncKey, orgSyncOrgId, orgSyncHub, recSync } = config as OrgSettings;
  const [paired, hub, chosen] = [Boolean(orgSyncKey && orgSyncOrgId), Boolean(orgSyncHub), config.backupIncludeSynced === true];
  const policy = recSync?.backupPolicy === 'include' ? 'include' : 'exclude';
  return { paired, hub, policy, chosen, effective: !paired || hub || (policy === 'include' && chosen) };
}

/** With the organization's key, a snapshot could fetch all that was left out of it. */
export function withoutOrgKey(stored: Record<string, unknown>, config: Config): Record<string, unknown> {
  const { orgSyncKey: _key, ...others } = stored;
  return _bkSyncedInBackup(config).effective ? stored : others;
}

export const onlyInOwnStorage = 'Your organization keeps backups in its own storage only.';

/** The organization keeps backups in its own storage only. */
export function localBlocked(config: Config): boolean {
  const { orgVault } = config as OrgSettings;
  return Boolean(orgVault?.publicKey) && orgVault?.localBackups === 'block';
}
