/** Saved prompts put to the AI about the account; each answer is kept as a note. */
import { _aiaRunKey, type Entry, entriesFor, groupRuns } from '#ai/models/shared/analyses.ts';
import { runPrompt, type PromptRun } from '#ai/models/shared/run-prompt.ts';
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, figure, partHead } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { _isAiNote } from '#book/notes/shared/ai-note.ts';
import { type Note, textOf } from '#book/notes/shared/note.ts';
import { sentencesOf } from '#book/notes/shared/sentence-end.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { noteList } from '#book/records/shared/record-routes.ts';
import { createActivity } from '#day/calendar/shared/activity-routes.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { _ddState } from '../state.ts';
import { fill, showAgain } from './place.ts';
import { accountHere } from './save.ts';
import { must, type DeepDiveSection } from './section.ts';
import { _ddWorkspace, workspaceActions } from './workspace.ts';

const timeOf = ({ createdAt, date }: Note): string => createdAt || date || '';

export function _ddAiPromptsHtml(): Html {
  const one = ({ key, label }: Entry, at: number): Html => {
    const runs = _ddState.aiRuns[key]?.length ?? 0;
    const isOn = at === _ddState.aiSel;
    const own = {
      type: 'button',
      class: isOn ? 'li can-press on' : 'li can-press',
      'aria-current': isOn && 'true',
      onclick: call('_ddAiPick', at),
    };
    return html`<button${attributes(own)}><span class="cut grow">${label}</span>${runs > 0 && figure(runs, 'muted')}</button>`;
  };
  return html`${partHead({ title: 'AI prompts' })}${_ddState.aiPrompts.map(one)}`;
}

const shortTime = localFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

export function _ddResultCard(run: Note, isOpen: boolean): Html {
  const at = Date.parse(timeOf(run));
  return html`<details${attributes({ class: 'dd-run', open: isOpen })}><summary>${at ? shortTime.format(at) : 'A run'}</summary>
    ${on._aiAnswerHtml(textOf(run))}
    <p class="dd-acts">${button({ label: 'Write an email with it', small: true, press: call('_ddEmailText', run.id) })}
      ${button({ label: 'Find people in it', small: true, press: call('_ddRecFind', run.id, element) })}</p></details>`;
}

const advises = /\b(?:next|recommend|should|follow up|ask|send|call|schedule|offer|propose|invite|confirm)\b/i;

/** "## Recommended next steps" and the like. */
const isHeading = (line: string): boolean => /^\s*#|^\s*\*\*[^*]+\*\*:?\s*$|:\**\s*$/.test(line);

/** The lines of an answer that say what to do. */
export function adviceIn(text: string): string[] {
  const said = text.split(/\n+/).filter((line) => !isHeading(line));
  const sentences = said.flatMap((line) => sentencesOf(line.replaceAll('**', '')));
  const lines = sentences.map((line) => line.replace(/^[\s\-*•#>\d.)]+/, '').trim());
  return lines.filter((line) => line.length > 12 && line.length < 220 && advises.test(line)).slice(0, 5);
}

/** What a run recommends, each to be made a task. */
export function _ddAiRecommend(run: Note): void {
  const lines = adviceIn(textOf(run));
  if (!lines.length) return _ddWorkspace();
  const one = (line: string): Html =>
    html`<div class="dd-advice"><p>${line}</p>${button({ label: '+ Task', small: true, press: call('_ddAiTask', line, element) })}</div>`;
  fill('ddCol5', html`${partHead({ title: 'What it recommends' })}${lines.map(one)}`);
}

export async function _ddAiTask(subject: string, pressed: HTMLButtonElement): Promise<void> {
  const done = atWork(pressed, 'Adding…');
  const companyId = accountHere();
  const answer = await ask(createActivity, {
    action: 'create',
    activity: { activityType: 'task', subject: subject.slice(0, 200), status: 'open', ...(companyId && { companyId }) },
  });
  done();
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error });
  Object.assign(pressed, { disabled: true, textContent: 'Added' });
}

function drawRuns(index: number): boolean {
  const prompt = _ddState.aiPrompts[index];
  if (!prompt) return false;
  const runs = _ddState.aiRuns[prompt.key] ?? [];
  const run =
    prompt.runnable && button({ label: 'Run', icon: 'sparkle', small: true, kind: 'line', press: call('_ddAiRun', index, element) });
  const head = partHead({ title: prompt.label, actions: html`<span class="muted">${counted(runs.length, 'run')}</span>${run}` });
  const [latest] = runs;
  return fill(
    'ddCol4',
    html`${head}${latest ? runs.map((one, at) => _ddResultCard(one, at === 0)) : empty({ text: 'Not run yet — click Run.' })}`,
  );
}

function showAdvice(): void {
  const { aiPrompts, aiRuns: runs, aiSel = 0 } = _ddState;
  const [latest] = runs[aiPrompts[aiSel]?.key ?? ''] ?? [];
  if (latest) _ddAiRecommend(latest);
  else _ddWorkspace();
}

export function _ddAiPick(index: number): void {
  _ddState.aiSel = index;
  fill('ddCol3', html`${on._ddToolbar('ai')}${_ddAiPromptsHtml()}`);
  drawRuns(index);
  showAdvice();
}

function send(
  label: string,
  userPrompt: string,
  webSearch?: boolean,
): Promise<Awaited<ReturnType<typeof ask<PromptRun, NonNullable<(typeof runPrompt)['answer']>>>>> {
  const { companyId: entityId = '' } = _ddState;
  const how = webSearch === undefined ? {} : { webSearch };
  return ask(runPrompt, { entityType: 'company', entityId, promptName: label, userPrompt, ...how, saveAsNote: true, noteLabel: label });
}

export async function _ddAiRun(index: number, pressed: HTMLButtonElement): Promise<void> {
  const prompt = _ddState.aiPrompts[index];
  if (!prompt?.runnable) return;
  const { companyId, record = {} } = _ddState;
  const facts = {
    company: firstText(record, 'companyName', 'name'),
    url: firstText(record, 'companyUrl', 'url'),
    industry: firstText(record, 'companyIndustry', 'industry'),
  };
  const done = atWork(pressed, 'Running…');
  const answer = await send(prompt.label, prompt.instr || on._aiaResolvePrompt(prompt.prompt ?? '', facts), prompt.webSearch);
  done();
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Run failed' });
  showToast({ kind: 'success', title: 'Saved' });
  await showRuns(companyId, prompt.key);
}

export async function _ddLoadAi(): Promise<void> {
  await showAgain('ai');
}

/** Shows what a prompt wrote, unless the user is on another record by then. */
async function showRuns(companyId: string | undefined, key: string): Promise<void> {
  if (_ddState.companyId !== companyId) return;
  _ddState._reselectKey = key;
  await _ddLoadAi();
}

/** A run with words of its own, told in toasts. Whether it was saved. */
async function fixedRun(told: { starts: string; done: string }, label: string, prompt: string, webSearch?: boolean): Promise<boolean> {
  showToast({ kind: 'info', title: told.starts });
  const answer = await send(label, prompt, webSearch);
  showToast(answer.ok ? { kind: 'success', title: told.done } : { kind: 'error', title: answer.error || 'Failed' });
  return answer.ok;
}

const competitors =
  'Identify this account’s most relevant competitors and give a concise competitive analysis: who they compete with, how this account is positioned, and where we can win. Plain prose.';
export async function _ddAiRunCompetitor(): Promise<void> {
  const [{ companyId }, label] = [_ddState, 'Competitor analysis'];
  const isSaved = await fixedRun({ starts: 'Running competitor analysis…', done: 'Saved' }, label, competitors, true);
  if (isSaved) await showRuns(companyId, _aiaRunKey({ promptName: label }));
}

const summary = 'Summarize this account: where the relationship stands, key facts, and what matters most. Plain prose.';
export async function _ddRunAi(): Promise<void> {
  if (await fixedRun({ starts: 'Running AI summary…', done: 'AI summary saved' }, 'Summary', summary)) await showAgain('notes');
}

export const aiRuns: DeepDiveSection = {
  key: 'ai',
  label: 'AI prompts',
  companiesOnly: true,
  cards: ['ai_analysis'],
  tools: () => [button({ label: 'Competitor analysis', small: true, kind: 'line', press: call('_ddAiRunCompetitor') })],
  async load({ id, type }) {
    const [notes, config] = await Promise.all([ask(noteList, { about: id }), ask(readConfig, {})]);
    const written = (must(notes).records as Note[]).filter((note) => note.entityType === type && note.entityId === id && _isAiNote(note));
    const library = ('error' in config ? undefined : config.aiPersona?.promptLibrary) ?? [];
    const runs = groupRuns(
      written.toSorted((a, b) => timeOf(b).localeCompare(timeOf(a))),
      library,
    );
    return () => {
      const prompts = entriesFor(type, library, runs);
      const { _reselectKey, aiPrompts, aiSel = 0 } = _ddState;
      const shown = _reselectKey || aiPrompts[aiSel]?.key;
      const again = prompts.findIndex(({ key }) => key === shown);
      Object.assign(_ddState, { aiPrompts: prompts, aiRuns: runs, aiSel: Math.max(0, again), _reselectKey: '' });
      // What was opened beside runs that are the same stays.
      if (drawRuns(_ddState.aiSel ?? 0)) showAdvice();
      return _ddAiPromptsHtml();
    };
  },
};

workspaceActions.push({ label: 'Summarize with AI', icon: 'sparkle', companiesOnly: true, press: () => call('_ddRunAi') });
