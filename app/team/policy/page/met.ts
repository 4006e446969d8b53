import { on } from '#core/page/handlers.ts';

/** Tells the page that is loaded once the policy is met to say so. */
export const metFlag = 'zovira_policy_met';

/** The dialog that sets the organization up. */
export const setupId = 'zvOrgSetup';

export function tellMet(): void {
  if (!sessionStorage.getItem(metFlag)) return;
  sessionStorage.removeItem(metFlag);
  on.showToast({ kind: 'success', title: 'Security policy met', msg: 'zovira is serving again.' });
}
