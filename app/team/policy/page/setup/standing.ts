import { ask } from '#core/page/ask.ts';
import { orgAdmin, type OrgAdmin } from '#team/organization/shared/routes.ts';
import { ssoPolicy, type SsoPolicy } from '../../shared/sso.ts';
import { vaultStatus, type VaultStatus } from '../../shared/vault.ts';

/** The four things that an organization sets up for its members' computers, in their order. */
export const STEPS: readonly string[] = ['Company sign-in', 'Backups', 'Device controls', 'People'];

/** What could be read of the organization; what could not is absent. */
export interface Standing {
  policy?: SsoPolicy;
  backups?: VaultStatus;
  admin?: OrgAdmin;
}

export async function readStanding(): Promise<Standing> {
  const [policy, backups, admin] = await Promise.all([ask(ssoPolicy, {}), ask(vaultStatus, {}), ask(orgAdmin, {})]);
  return { ...(policy.ok && { policy }), ...(backups.ok && { backups }), ...(admin.ok && { admin }) };
}

export const maySetUp = ({ policy }: Standing): boolean => Boolean(policy?.inOrg && policy.canEdit);

/** Which of the steps are in place. */
export function done({ policy, backups, admin }: Standing): boolean[] {
  const { requireDiskEncryption, requireAppLock, blockExports, offboard = 'release' } = policy?.security ?? {};
  const { members = {}, invites = {} } = admin?.org ?? {};
  return [
    Boolean(policy?.configured),
    Boolean(backups?.configured),
    Boolean(requireDiskEncryption || requireAppLock || blockExports || offboard !== 'release'),
    Object.keys(members).length > 1 || Object.keys(invites).length > 0,
  ];
}
