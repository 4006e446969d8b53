import { runPrompt } from '#ai/models/shared/run-prompt.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { TableName } from '#core/shared/records.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { recordByQuery } from '#book/records/shared/record-routes.ts';

function fill(prompt: string, record: Fields): string {
  const facts = {
    company: firstText(record, 'companyName', 'company', 'name'),
    contact: personName(record),
    url: firstText(record, 'companyUrl', 'url', 'website'),
    industry: firstText(record, 'industry', 'companyIndustry'),
  };
  return on._aiaResolvePrompt(prompt, facts);
}

/** Runs a saved prompt on a record, which keeps the answer. */
export async function _zvRunPromptChip(type: string, id: string, promptName: string): Promise<void> {
  const prompt = on._zvNaCache?.prompts.find(({ name }) => name === promptName);
  if (!prompt) return void on.showToast({ kind: 'error', title: 'Prompt not found', msg: promptName });
  const found = await ask(recordByQuery, { type: type as TableName, id });
  const userPrompt = fill(prompt.prompt, found.ok ? found.record : {});
  on.showToast({ kind: 'info', title: `Running “${prompt.name}”…` });
  const about = { entityType: type, entityId: id, promptName: prompt.name, noteLabel: prompt.name };
  const answer = await ask(runPrompt, { ...about, userPrompt, webSearch: Boolean(prompt.webSearch), saveAsNote: true });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Run failed', msg: answer.error || 'run failed' });
  on.showToast({ kind: 'success', title: 'Done', msg: 'Result saved — see the AI Analysis card.' });
  await on._zvCardRefresh(['ai_analysis', 'needs_doing']);
}
