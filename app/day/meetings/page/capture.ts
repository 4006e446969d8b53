/** What the capture box calls when a text that was copied on the desktop is filed as a meeting. */
import { runOnAccount } from '#ai/agents/shared/runs.ts';
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';

/** Has the agents read an account on which a meeting was just filed, and says how much they found. */
export async function _zvCapAfterMeeting(companyId: string, companyName = ''): Promise<unknown> {
  if (!companyId) return undefined;
  const name = companyName || 'the account';
  const answer = await ask(runOnAccount, { type: 'company', id: companyId, why: 'transcript filed' });
  // With the agents off or busy, their next run picks the meeting up.
  if (!answer.ok) return undefined;
  const found = answer.qvl.proposals;
  if (found > 0)
    on.showToast({
      kind: 'success',
      title: found === 1 ? '1 thing from this meeting needs you' : `${found} things from this meeting need you`,
      msg: `New people to add and next steps for ${name} are under Needs doing on the account. Nothing is added without your yes.`,
      actionLabel: `Open ${name}`,
      onclickJs: call('openCompanyById', companyId.replace(/[^\w-]/g, '')),
    });
  await on._zvNeedsRefresh();
  return answer;
}

const fields = ['zvMeetSubj', 'zvMeetDate', 'zvMeetDur', 'zvMeetType'];
/** What the user typed or picked in the form for logging a meeting, for the capture that is open. */
const kept = new Map<string, string>();

/** A new capture begins with the form's defaults. */
export function _zvMeetKeepReset(): void {
  kept.clear();
}

/** Puts back what the user had typed before the form was drawn anew. */
export function _zvMeetKeepApply(): void {
  for (const id of fields) {
    const control = document.getElementById(id) as HTMLInputElement | HTMLSelectElement | null;
    if (!control) continue;
    const before = kept.get(id);
    if (before !== undefined && before !== control.value) {
      control.value = before;
      // The form's own handler sets what goes with the type.
      if (id === 'zvMeetType') control.dispatchEvent(new Event('change', { bubbles: true }));
    }
    if (control.dataset['zvkeep']) continue;
    control.dataset['zvkeep'] = '1';
    for (const change of ['input', 'change']) control.addEventListener(change, () => kept.set(id, control.value));
  }
}
