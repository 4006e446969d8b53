import './where.css';
import { ask, noServer } from '#core/page/ask.ts';
import { setValue } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { html } from '#core/page/html.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { misfit, modelsFor, type Choice } from '../../shared/machine.ts';
import { applyMix, mixState, pullState, startPull, testSpeed, type Applied, type MixState, type Pull } from '../../shared/mix.ts';
import { aiReady } from '../../shared/ready.ts';
import { runsHere } from '../../shared/routing.ts';
import { chosenProvider } from '../../shared/vendors.ts';
import { choiceNames, mixCard, pullLine, type Tested } from './view.ts';

let state: MixState | undefined;
let picked: Choice | undefined;
let tested: Tested | undefined;
let pull: Pull | undefined;
let isApplying = false;
let pollTimer: number | undefined;

const modeToSel = (mode: string): Choice => (mode === 'auto' ? 'hybrid' : mode === 'local' ? 'local' : 'cloud');

function draw(): void {
  const place = document.getElementById('aiMixCard');
  if (!place || !state) return;
  const hadFocus = place.contains(document.activeElement);
  const focusAgain = rememberFocus();
  place.innerHTML = mixCard({ state, choice: picked ?? modeToSel(state.mode), tested, pull }).text;
  if (hadFocus) focusAgain(place);
}

/** Draws the card "Where your AI runs" into Settings. */
export async function openMix(place: HTMLElement): Promise<void> {
  place.innerHTML = html`<div id="aiMixCard"></div>`.text;
  draw();
  await _aiMixLoad();
  if (!state) throw new Error('this computer could not be looked at');
}

export async function _aiMixLoad(): Promise<void> {
  if (!document.getElementById('aiMixCard')) return;
  const answer = await ask(mixState, {});
  if (!answer.ok) return;
  state = answer;
  draw();
  await followPulls(answer);
}

/** A download goes on while the page is loaded anew, and may have been started in another window or beside another one. */
async function followPulls({ machine, ollama }: MixState): Promise<void> {
  for (const model of modelsFor(machine)) {
    if (!ollama.running || ollama.models.some(({ name }) => name === model)) continue;
    const answer = await ask(pullState, { model });
    if (answer.ok && answer.pull?.state === 'pulling') return poll(model);
  }
}

export function _aiMixPick(choice: Choice): void {
  picked = choice;
  draw();
}

/** The form below edits the same settings, and must not write the old choice back. */
function tellSettingsForm({ aiMode, localTasks, model }: Applied): void {
  const radio = document.querySelector<HTMLInputElement>(`#cfgAiMode${aiMode[0]?.toUpperCase()}${aiMode.slice(1)}`);
  if (!radio) return;
  radio.checked = true;
  Object.assign(on._cfgCache, { aiMode, aiLocalTasks: localTasks });
  if (aiMode !== 'cloud') setValue('cfgOllamaModel', model);
  on._aiModeChanged(false);
  void on._cfgShown('cfgAiStatus', { aiMode, aiLocalTasks: localTasks, ...(aiMode !== 'cloud' && { aiModelLocal: model }) });
}

/** What keeps a choice from being what its name says; empty when nothing does. */
async function hindrance(mode: Choice, applied: Applied): Promise<string> {
  const config = mode === 'local' ? {} : await ask(readConfig, {});
  const isRead = !('error' in config);
  const staysHere = isRead && runsHere(config, chosenProvider(config));
  const hasCloud = mode !== 'local' && !staysHere && (!isRead || aiReady({ ...config, aiMode: 'cloud' }));

  const held = state?.ollama.models.map(({ name }) => name);
  const missing = mode === 'cloud' ? undefined : modelsFor(applied).find((name) => !held?.includes(name));
  if (missing) {
    const isMain = missing === applied.model;
    const untilThen = hasCloud ? 'that work runs in the cloud' : isMain ? 'no AI answers' : 'nothing is sorted or read out';
    return `${isMain ? 'It' : `${missing}, which sorts and reads,`} is not on this computer yet: until steps 1 and 2 are done, ${untilThen}.`;
  }
  if (mode === 'local' || hasCloud) return '';
  if (staysHere) return 'The chosen provider runs on this computer, so all AI stays here until you choose another one.';
  return mode === 'cloud'
    ? 'No AI answers until you choose a provider and enter its key.'
    : 'No cloud AI is set up, so all runs on this computer.';
}

export async function _aiMixApply(): Promise<void> {
  if (!state || isApplying) return;
  const mode = picked ?? modeToSel(state.mode);
  const force = Boolean(misfit(state.machine, mode));
  const question = `This computer is not a good fit for this. ${state.machine.say} Use it anyway?`;
  if (force && !(await showConfirm(choiceNames[mode], [question], 'Use it anyway'))) return;
  isApplying = true;
  const answer = await ask(applyMix, { mode, force });
  isApplying = false;
  if (!answer.ok) return void showToast({ kind: 'error', title: 'AI', msg: answer.error || 'could not apply' });
  state.mode = answer.aiMode;
  picked = undefined;
  tellSettingsForm(answer);
  draw();
  const { model } = answer;
  const applied = `${choiceNames[mode]}${mode !== 'cloud' && model ? ` with ${model}` : ''}.`;
  const but = await hindrance(mode, answer);
  showToast({ kind: but ? 'warning' : 'success', title: 'AI', msg: `${applied} ${but}`.trim() });
}

async function poll(model: string): Promise<void> {
  const again = (ms: number): void => {
    clearTimeout(pollTimer);
    pollTimer = window.setTimeout(poll, ms, model);
  };
  clearTimeout(pollTimer);
  const answer = await ask(pullState, { model });
  if (!answer.ok) return again(3000);
  pull = answer.pull?.state === 'done' ? undefined : (answer.pull ?? undefined);
  if (answer.pull?.state === 'done') return _aiMixLoad();
  const line = document.getElementById('aiMixPull');
  if (line && pull) line.innerHTML = pullLine(pull).text;
  if (pull?.state === 'pulling') again(1500);
}

export async function _aiMixPull(model: string): Promise<void> {
  if ((await ask(startPull, { model })).ok) await poll(model);
}

export async function _aiMixTest(model: string): Promise<void> {
  tested = { wordsPerSecond: '…', say: 'Testing — the first run also loads the model, give it a moment.' };
  draw();
  const answer = await ask(testSpeed, { model });
  if (answer.ok) tested = answer;
  else
    tested = answer.error === noServer ? undefined : { wordsPerSecond: 0, feel: 'slow', say: answer.error || 'The test did not finish.' };
  draw();
}
