/** The steps of buying a home, one list for every Rudi Zadu, and the one at which a household is. */
import { ask } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, iconButton, select } from '#core/page/kit.ts';
import { offerBack } from '#core/page/way-back.ts';
import { tableName } from '#core/shared/records.ts';
import { text } from '#book/records/shared/first-text.ts';
import { oneRecord, saveRecord } from '#book/records/shared/record-routes.ts';
import { readProcess, saveProcess } from '../../shared/buyer-zone.ts';
import type { ProcessStep } from '../../shared/zone-content.ts';
import { byId } from '../zone-edit/find.ts';
import { _bzDraft, _bzRec } from './in-hand.ts';

const table = tableName('buyer_zone');
const mostSteps = 12;

/** The steps as they are being edited; nothing while their editor is shut. */
export let _bzSteps: ProcessStep[] | undefined;
export let _bzStageNow = '';
/** As they were read last, for the choice of where a household is. */
let known: readonly ProcessStep[] = [];

/** Where the household is, and the way to the steps themselves. */
export function processHtml(zoneId: string, steps: readonly ProcessStep[], stage: string): Html {
  known = steps;
  _bzStageNow = stage;
  return html`<div id="bzProcess" data-zone="${zoneId}">${inside(zoneId)}</div>`;
}

function inside(zoneId: string): Html {
  const choices = [{ value: '', label: 'Not said' }, ...known.map(({ key, label }) => ({ value: key, label }))];
  const edit = !_bzSteps && button({ label: 'Edit the steps', small: true, press: call('_bzStepsOpen', zoneId) });
  return html`${select({ label: 'They are at', value: _bzStageNow, choices, change: call('_bzStage', zoneId, value), end: edit || undefined })}
    <div id="bzSteps">${editor(zoneId)}</div><p id="bzStepsMsg" class="sm muted" role="status"></p>`;
}

function editor(zoneId: string): Html | '' {
  if (!_bzSteps) return '';
  const one = ({ label, blurb }: ProcessStep, at: number): Html => html`<li>
    ${field({ label: `Step ${at + 1}`, bare: true, value: label, input: call('_bzStepTyped', at, 'label', value), more: { placeholder: 'Step', maxlength: 80 } })}
    ${field({ label: `About step ${at + 1}`, bare: true, value: blurb, input: call('_bzStepTyped', at, 'blurb', value), more: { placeholder: 'What happens then', maxlength: 200 } })}
    ${iconButton({ label: 'Move up', icon: 'up', small: true, disabled: at === 0, press: call('_bzStepMove', zoneId, at, -1), more: { 'aria-label': `Move up: step ${at + 1}` } })}
    ${iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_bzStepMove', zoneId, at, 0), more: { 'aria-label': `Remove: step ${at + 1}` } })}</li>`;
  return html`<p class="hint">Every Rudi Zadu shows these steps.</p><ol class="bz-steps">${_bzSteps.map(one)}</ol><div class="zt-row">
    ${_bzSteps.length < mostSteps && button({ label: 'Add a step', icon: 'plus', small: true, press: call('_bzStepMove', zoneId, _bzSteps.length, 1) })}
    <span class="grow"></span>${button({ label: 'Cancel', small: true, press: call('_bzStepsClose', zoneId) })}
    ${button({ label: 'Save the steps', small: true, kind: 'line', press: call('_bzStepsSave', zoneId) })}</div>`;
}

export function _bzStepsPaint(zoneId: string): void {
  const place = byId('bzProcess');
  if (place?.dataset['zone'] === zoneId) place.innerHTML = inside(zoneId).text;
}

export async function _bzStepsOpen(zoneId: string): Promise<void> {
  const [process, zone] = await Promise.all([ask(readProcess, {}), ask(oneRecord, { type: table, id: zoneId })]);
  // An empty list would be saved as the usual steps, over the user's own.
  if (!process.ok) return on._bzFail('Could not read the process', process.error);
  _bzSteps = process.steps.map((step) => ({ ...step }));
  _bzStageNow = zone.ok ? text(zone.record['stage']) : _bzStageNow;
  _bzStepsPaint(zoneId);
}

export function _bzStepsClose(zoneId: string): void {
  _bzSteps = undefined;
  _bzStepsPaint(zoneId);
}

export function _bzStepTyped(at: number, part: 'label' | 'blurb', words: string): void {
  const step = _bzSteps?.[at];
  if (step) step[part] = words;
}

/** Moves a step: up, out of the list, or in as a new one. */
export function _bzStepMove(zoneId: string, at: number, by: -1 | 0 | 1): void {
  if (!_bzSteps) return;
  const [step = { key: '', label: '', blurb: '' }] = _bzSteps.splice(at, 1);
  if (by) _bzSteps.splice(by < 0 ? at - 1 : at, 0, step);
  const redrawn = (): void => _bzStepsPaint(zoneId);
  redrawn();
  const steps = _bzSteps;
  const list = (): ProcessStep[] | undefined => (_bzSteps === steps ? steps : undefined);
  if (!by && step.label.trim()) offerBack(`${step.label.trim()} removed`, { list, at, entry: step, redrawn });
  // The keyboard stays with the step, so that the next press moves it on.
  if (by < 0)
    byId('bzSteps')
      ?.querySelector<HTMLElement>(`li:nth-child(${at}) ${at > 1 ? 'button' : 'input'}`)
      ?.focus();
  if (by > 0) byId('bzSteps')?.querySelector<HTMLInputElement>('li:last-child input')?.focus();
}

export async function _bzStepsSave(zoneId: string): Promise<void> {
  const answer = await ask(saveProcess, { steps: _bzSteps ?? [] });
  if (!answer.ok) return on._bzFail('Could not save the process', answer.error || 'could not save');
  _bzSteps = answer.steps;
  known = answer.steps;
  if (_bzDraft) _bzDraft.steps = answer.steps;
  on._zvsZoneTake(zoneId, { steps: answer.steps });
  _bzStepsPaint(zoneId);
  const line = byId('bzStepsMsg');
  if (line) line.textContent = 'Saved — shows on every zone after its next Update.';
  on.showToast({ kind: 'success', title: 'Buying process saved' });
}

export async function _bzStage(zoneId: string, key: string): Promise<void> {
  const answer = await ask(saveRecord, { type: table, record: { id: zoneId, stage: key }, existing: true });
  if (!answer.ok) {
    on._bzFail('Could not save the step', answer.error);
    return _bzStepsPaint(zoneId);
  }
  _bzStageNow = key;
  if (_bzRec?.id === zoneId) _bzRec.stage = key;
  on._zvsZoneTake(zoneId, { stage: key });
  on.showToast({ kind: 'success', title: key ? 'Step saved — it shows on the page after the next Update' : 'Step cleared' });
}
