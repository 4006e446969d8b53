import { analyzeCompany, auditSite } from '#book/companies/shared/analysis.ts';
import { ask, noServer } from '#core/page/ask.ts';
import { longWork } from '#core/page/at-work.ts';
import { on } from '#core/page/handlers.ts';
import { tellWhile } from '#core/page/toast.ts';
import { notFromWeb, runPrompt } from '../../shared/run-prompt.ts';
import { _aiaResolvePrompt, type Entry, type PromptFacts } from '../../shared/analyses.ts';
import type { CardData } from './state.ts';

const section = ['ai_analysis'];

function send({ entityType, entityId }: CardData, entry: Pick<Entry, 'label' | 'prompt' | 'instr' | 'webSearch'>, facts: PromptFacts) {
  const { label, prompt = '', instr, webSearch } = entry;
  const userPrompt = instr || _aiaResolvePrompt(prompt, facts);
  return ask(runPrompt, { entityType, entityId, promptName: label, noteLabel: label, userPrompt, webSearch, saveAsNote: true });
}

function tellFailure({ error }: { error: string }): void {
  on.showToast({ kind: 'error', title: error && error !== noServer ? error : 'Run failed' });
}

/** Draws the card anew, with this analysis showing. */
async function show(data: CardData, key: string): Promise<void> {
  on._aiaSelKey = key;
  on._aiaSelEnt = data.entityId;
  await on._zvCardRefresh(section);
}

/** Runs one analysis; the button says so meanwhile. */
export async function _aiaRun(index: number): Promise<void> {
  const data = on._aiaData;
  const entry = data?.prompts[index];
  if (!data || !entry?.runnable) return;
  const { done } = longWork(document.querySelector<HTMLButtonElement>('#aiaRunBtn'), 'Running…');
  const answer = await send(data, entry, data);
  done();
  if (!answer.ok) return tellFailure(answer);
  on.showToast({ kind: 'success', title: 'Saved as an AI run', msg: notFromWeb(answer) });
  await show(data, entry.key);
}

/** A named job has the footer's line to itself while it runs. */
async function named<Answer>(label: string, work: () => Promise<Answer>): Promise<Answer> {
  on._busyOverride = label;
  on._busyBegin(label);
  try {
    return await work();
  } finally {
    on._busyEnd();
  }
}

/** Runs every analysis that can be run, one after another; on a company also how well it fits and how its website does. */
export async function _aiaRunAll(button: HTMLButtonElement): Promise<void> {
  const data = on._aiaData;
  if (!data) return;
  const work = longWork(button, 'Running all…');
  const { entityType, entityId, company, url, industry } = data;
  const notice = on.showToast({ kind: 'info', title: 'Running all AI analyses…' });
  const all = data.prompts.filter(({ runnable }) => runnable);
  const refusals: string[] = [];
  for (const [at, entry] of all.entries()) {
    work.say(`Running ${at + 1}/${all.length}…`);
    const answer = await named(`${entry.label || 'AI analysis'} · ${at + 1} of ${all.length}`, () =>
      send(data, entry, { company, url, industry }),
    );
    if (!answer.ok) refusals.push(answer.error || 'Run failed');
  }
  if (entityType === 'company') {
    await ask(analyzeCompany, { companyId: entityId, name: company, url });
    if (url) await ask(auditSite, { entityType, entityId, url });
  }
  on._busyOverride = undefined;
  on._busyApply();
  work.done();
  on.dismissToast(notice);
  const count = `(${all.length - refusals.length}/${all.length})`;
  if (refusals.length)
    on.showToast({ kind: 'error', title: `AI analyses not complete ${count}`, msg: `${refusals.length} failed: ${refusals[0]}` });
  else on.showToast({ kind: 'success', title: `AI analyses complete ${count}` });
  await on._zvCardRefresh(section);
}

const competitors =
  'Identify this account’s most relevant competitors and give a concise competitive analysis: who they compete with, how this account is positioned, and where we can win. Plain prose, no headers.';

export async function _aiaRunCompetitor(_index?: number): Promise<void> {
  const data = on._aiaData;
  if (!data) return;
  const analysis = send(data, { label: 'Competitor analysis', instr: competitors, webSearch: true }, data);
  const answer = await tellWhile({ kind: 'info', title: 'Running competitor analysis…' }, analysis);
  if (!answer.ok) return tellFailure(answer);
  on.showToast({ kind: 'success', title: 'Competitor analysis saved', msg: notFromWeb(answer) });
  await show(data, 'competitor analysis');
}
