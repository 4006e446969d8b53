import { counted, grouped } from '#core/shared/counted.ts';
import { runPrompt } from '#ai/models/shared/run-prompt.ts';
import type { SavedPrompt } from '#ai/models/shared/prompt-library.ts';
import { agree } from '#core/page/agree.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { _procStatus } from '#core/page/status-line.ts';
import { showToast } from '#core/page/toast.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _etBulkTargetIds, endRun, hasTicked, rowsById, siteOf } from './targets.ts';

/** A saved prompt with what it asks of the company filled in. */
export function _etSubPromptVars(template: string, record: Partial<AnyRecord>): string {
  const values: { readonly [name: string]: string } = {
    company: displayName('company', record),
    contact: 'the primary external contact at the company',
    url: siteOf(record),
    industry: firstText(record, 'companyIndustry', 'industry'),
    notes: '',
  };
  return template.replace(/\{\{(\w+)\}\}/g, (mark, name: string) => (Object.hasOwn(values, name) ? (values[name] ?? '') : mark));
}

/** Runs a saved prompt over the companies, one after another; each answer becomes a note on its company. */
export async function _etAiPromptSelected(sourceType: string, { name, prompt, webSearch = false }: SavedPrompt): Promise<void> {
  if (sourceType !== 'company') return;
  const ids = _etBulkTargetIds('company');
  const { length: total } = ids;
  if (!total) return void showToast('No accounts to run');
  if (
    !hasTicked('company') &&
    !(await agree(`Run "${name}" on all ${grouped(total)} accounts? Each result is saved as a note on the account.`, 'Run'))
  )
    return;
  const status = _procStatus(`${name} 1 of ${grouped(total)}…`);
  const rowOf = rowsById();
  const failures: { name: string; error: string }[] = [];
  for (const [at, entityId] of ids.entries()) {
    const row = rowOf(entityId);
    const company = displayName('company', row);
    status.step(`${name} ${grouped(at + 1)} of ${grouped(total)}${company && `: ${company}`}${webSearch ? ' (searching)' : ''}…`);
    const run = {
      entityType: 'company',
      entityId,
      promptName: name,
      noteLabel: name,
      userPrompt: _etSubPromptVars(prompt, row),
      webSearch,
      saveAsNote: true,
    };
    const answer = await ask(runPrompt, run);
    if (!answer.ok) failures.push({ name: company || entityId, error: answer.error });
  }
  const { length: failed } = failures;
  const done = total - failed;
  const summary = `${name}: ${counted(done, 'account')} done${failed ? `, ${failed} failed` : ''} — saved as notes`;
  if (done) status.done(summary);
  else status.error('All runs failed');
  showToast({ kind: done ? 'success' : 'warning', title: summary, msg: failures[0]?.error, ...on._etWhichFailed(failures) });
  endRun(ids);
}
