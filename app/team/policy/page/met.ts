import { on } from '#core/page/handlers.ts';

/** Tells the page that is loaded once the policy is met to say so. */
export const metFlag = 'zovira_policy_met';

/** Covers the app while the policy is not met. */
export const noticeId = 'zvPolicyGate';
/** What a sign-in from that notice has to say: its toasts go with it, and mostly the whole page does. */
export const signedInKey = 'zovira_signed_in';

/** The dialog that sets the organization up. */
export const setupId = 'zvOrgSetup';

export function tellMet(): void {
  if (!sessionStorage.getItem(metFlag)) return;
  const signedIn = sessionStorage.getItem(signedInKey);
  for (const key of [metFlag, signedInKey]) sessionStorage.removeItem(key);
  if (signedIn) on.showToast({ kind: 'success', title: 'Signed in', msg: signedIn });
  on.showToast({ kind: 'success', title: 'Security policy met', msg: 'zovira is serving again.' });
}
