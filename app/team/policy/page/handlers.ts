import { ask } from '#core/page/ask.ts';
import { loader } from '#core/page/handlers.ts';
import { policyStatus, type PolicyStatus } from '../shared/policy.ts';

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
