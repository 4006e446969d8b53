import { ask } from '#core/page/ask.ts';
import { loader } from '#core/page/handlers.ts';
import type { Config } from '#core/shared/config.ts';
import { policyStatus, type PolicyStatus } from '../shared/policy.ts';

const signIn = loader(() => import('./sign-in.ts'));
const mailSignIn = loader(() => import('./mail-sign-in.ts'));
const wizard = loader(() => import('./setup/wizard.ts'));
const notice = loader(() => import('./notice.ts'));
let last: PolicyStatus | undefined;

/** Reads the policy and shows what is missing. Nothing when the server doesn't answer, which changes nothing on screen. */
export async function _zvPolicyCheck(recheck: boolean = false): Promise<PolicyStatus | undefined> {
  const answer = await ask(policyStatus, recheck ? { recheck: '1' } : {});
  if (!answer.ok) return undefined;
  const wasBlocked = last?.blocked ?? false;
  last = answer;
  if (answer.blocked || wasBlocked) (await notice()).paintNotice(answer, wasBlocked);
  return answer;
}

/** Signs in with the company's account, in the system's browser, and follows that to its end. */
export async function _zvSsoSignIn(): Promise<void> {
  await (await signIn())._zvSsoSignIn();
}

/** Says in the mail and calendar settings what the company's sign-in connects. */
export async function _zvSsoIntegrations(config?: Config): Promise<void> {
  await (await mailSignIn()).showIntegrations(config);
}

/** Opens the setup of an organization, at a step where one is named. */
export async function _zvOrgSetup(step?: number): Promise<void> {
  await (await wizard())._zvOrgSetup(step);
}
export async function _zvOrgSetupMount(): Promise<void> {
  await (await import('./setup/strip.ts')).mountStrip();
}

/** Takes an administrator from the first start to the rules for company computers. */
export async function _zvItPolicies(): Promise<void> {
  await (await import('./setup/connect.ts')).setItPolicies();
}
