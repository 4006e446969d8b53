import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { internalSummary, type InternalSummary } from '../../shared/internal-routes.ts';

/** Shows a summary where its account is still the one that is open. */
async function show(companyId: string, summary: InternalSummary | string): Promise<void> {
  const page = on._entityDetailState;
  if (!page || String(page.id || page.record.id) !== companyId) return;
  page.record = { ...page.record, internalSummary: summary };
  await on._entityDetailRefresh();
}

/** Has the account's internal notes summed up. An outside assistant may take its time: the button says so. */
export async function _internalSummarize(button: HTMLButtonElement): Promise<void> {
  const { cid: companyId = '', name = '' } = button.dataset;
  const before = button.innerHTML;
  const giveBack = (): void => {
    button.disabled = false;
    button.innerHTML = before;
  };
  const fail = (why?: string): void => void on.showToast({ kind: 'error', title: why || 'Could not summarize' });
  button.disabled = true;
  button.textContent = 'Summarizing…';
  const answer = await ask(internalSummary, { companyId, name, claudeFirst: true });
  if (answer.ok && 'waiting' in answer) {
    button.textContent = 'Waiting for your Claude…';
    on._zvClaudeWait(answer, null, ({ status, summary, error }) => {
      giveBack();
      if (summary) void show(companyId, summary);
      else if (status === 'failed') fail(error);
    });
    return;
  }
  if (answer.ok) return show(companyId, { text: answer.summary, generatedAt: answer.generatedAt });
  giveBack();
  fail(answer.error);
}
