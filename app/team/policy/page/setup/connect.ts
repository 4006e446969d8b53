// Makes this computer one from which an administrator may set the organization's rules.
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { claimHub, mintKey, orgAdmin } from '#team/organization/shared/routes.ts';
import { ssoPolicy } from '../../shared/sso.ts';

export interface Connected {
  hasKey: boolean;
  /** Why there is none. */
  error: string;
  /** This computer gathers the organization's journal from now on. */
  isHub: boolean;
  claimError: string;
}

/** An IT administrator's computer takes no part in sharing, and so is never the hub. */
export async function connect(isIt: boolean): Promise<Connected> {
  const minted = await ask(mintKey, {});
  if (!minted.ok && !/already exists/i.test(minted.error)) return { hasKey: false, error: minted.error, isHub: false, claimError: '' };
  const claimed = isIt ? undefined : await ask(claimHub, {});
  return { hasKey: true, error: '', isHub: claimed?.ok === true, claimError: claimed && !claimed.ok ? claimed.error : '' };
}

const looks = 5;
const everyMs = 1200;

/** From the first start's question: opens the security settings with the forms of an administrator in place. */
export async function setItPolicies(): Promise<void> {
  const [policy, admin] = await Promise.all([ask(ssoPolicy, {}), ask(orgAdmin, {})]);
  if (policy.ok && !policy.inOrg && admin.ok && admin.orgId && (admin.isAdmin || admin.isIt)) {
    showToast({
      kind: 'info',
      title: 'One moment',
      msg: 'Connecting this computer to your organization, so its policies can be set here.',
    });
    const { hasKey, error } = await connect(admin.isIt === true);
    if (!hasKey) showToast({ kind: 'error', title: 'IT policies', msg: error || 'The team key could not be made.' });
    for (let look = 0; hasKey && look < looks; look += 1) {
      const now = await ask(ssoPolicy, {});
      if (now.ok && now.inOrg && now.canEdit) break;
      await new Promise((next) => setTimeout(next, everyMs));
    }
  }
  await on.goPanel('config');
  await on.switchConfigTab('security');
}
