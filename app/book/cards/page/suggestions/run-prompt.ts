import { notFromWeb, runPrompt } from '#ai/models/shared/run-prompt.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { tellWhile } from '#core/page/toast.ts';
import type { TableName } from '#core/shared/records.ts';
import { recordByQuery } from '#book/records/shared/record-routes.ts';

/** Runs a saved prompt on a record, which keeps the answer. */
export async function _zvRunPromptChip(type: string, id: string, promptName: string): Promise<void> {
  const prompt = on._zvNaCache?.prompts.find(({ name }) => name === promptName);
  if (!prompt) return void on.showToast({ kind: 'error', title: 'Prompt not found', msg: promptName });
  const found = await ask(recordByQuery, { type: type as TableName, id });
  const userPrompt = on._aiaResolvePrompt(prompt.prompt, await on._aiaFacts(type, found.ok ? found.record : {}));
  const about = { entityType: type, entityId: id, promptName: prompt.name, noteLabel: prompt.name };
  const run = ask(runPrompt, { ...about, userPrompt, webSearch: Boolean(prompt.webSearch), saveAsNote: true });
  const answer = await tellWhile({ kind: 'info', title: `Running “${prompt.name}”…` }, run);
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Run failed', msg: answer.error || 'run failed' });
  on.showToast({ kind: 'success', title: 'Done', msg: notFromWeb(answer) || 'Result saved — see the AI Analysis card.' });
  await on._zvCardRefresh(['ai_analysis', 'needs_doing']);
}
