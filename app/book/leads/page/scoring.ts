/** Edits mark the working copy and are previewed; only Save writes them. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { leadScoring, leadSignals, previewScoring, saveScoring, type Move } from '../shared/lead-score.ts';
import { _leadActionClean, type LeadScoring } from '../shared/lead-scoring.ts';
import { _lsState, countsAsMeeting, scoringHtml, signalPicker } from './scoring-form.ts';

const input = (id: string): HTMLInputElement | null => document.getElementById(id) as HTMLInputElement | null;
let previewTimer: ReturnType<typeof setTimeout> | undefined;
let lastPreview = 0;
/** The numbers as they are stored, as far as this window knows. Another one, or the assistant, may have changed some since. */
let stored: LeadScoring | undefined;

/** An action that is being added stays as it was typed. */
function _lsRender(): void {
  const place = document.getElementById('leadScoring');
  const begun = document.getElementById('lsAdd');
  if (place && _lsState.scoring) place.innerHTML = scoringHtml(_lsState.scoring).text;
  if (begun) document.getElementById('lsAdd')?.replaceWith(begun);
}

function changed(): void {
  _lsState.dirty = true;
  input('lsDirty')?.removeAttribute('hidden');
  clearTimeout(previewTimer);
  previewTimer = setTimeout(_lsPreviewNow, 400);
}

/** What was typed and not saved is still there when Settings opens again. */
export async function _lsOpen(place: HTMLElement): Promise<void> {
  place.id = 'leadScoring';
  if (!_lsState.dirty) await _lsLoad();
  else {
    _lsRender();
    await _lsPreviewNow();
  }
  if (!place.childElementCount) throw new Error('the numbers could not be read');
}

export async function _lsLoad(): Promise<void> {
  const [answer, signals] = await Promise.all([ask(leadScoring, {}), ask(leadSignals, {})]);
  if (!answer.ok) return;
  const { scoring, defaults, kinds, configured } = answer;
  stored = structuredClone(scoring);
  Object.assign(_lsState, { scoring, defaults, kinds, configured, dirty: false, inv: signals.ok ? signals.inventory : undefined });
  _lsRender();
  await _lsPreviewNow();
}

/** `path` is dotted, such as `weights.source`. */
export function _lsSet(path: string, value: string | number): void {
  const keys = path.split('.');
  const last = keys.pop() ?? '';
  const holder = keys.reduce((within, key) => (within[key] ??= {}), Object(_lsState.scoring));
  holder[last] = Number.isFinite(Number(value)) ? Number(value) : 0;
  changed();
}

export function _lsSourceSet(at: number, key: 'label' | 'match', text: string): void {
  const source = _lsState.scoring?.sources[at];
  if (source) source[key] = text;
  changed();
}

export function _lsSourceAdd(): void {
  _lsState.scoring?.sources.push({ label: '', match: '', score: _lsState.scoring.sourceDefault });
  _lsRender();
  changed();
}

export function _lsDrop(list: 'sources' | 'actions', at: number): void {
  _lsState.scoring?.[list].splice(at, 1);
  _lsRender();
  changed();
}

export function _lsAdding(adding: boolean): void {
  _lsState.adding = adding;
  _lsRender();
  input('lsAddKind')?.focus();
  void _lsPreviewNow();
}

export function _lsAddKindChange(kind: string): void {
  const cell = input('lsAddSignal')?.closest('.cell');
  if (cell) cell.outerHTML = signalPicker(kind).text;
}

export function _lsAddDo(): void {
  const { scoring } = _lsState;
  const [kind, key] = [input('lsAddKind')?.value || 'room', input('lsAddSignal')?.value ?? ''];
  const action = _leadActionClean({
    label: input('lsAddLabel')?.value,
    points: Number(input('lsAddPoints')?.value) || 0,
    repeat: input('lsAddRepeat')?.checked,
    when: { kind, roomKind: key, activityType: key, signal: key, field: key },
  });
  if (!action || !scoring) return void showToast({ kind: 'error', title: 'Pick what it keys off first' });
  if (countsAsMeeting(kind, key))
    showToast({ kind: 'warn', title: `Heads up: a ${key} already scores as a meeting, so this counts it twice` });
  scoring.actions = [...scoring.actions.filter(({ id }) => id !== action.id), action];
  _lsState.adding = false;
  _lsRender();
  changed();
}

function moveHtml({ name, before, beforeLetter, after, afterLetter, delta }: Move): Html {
  return html`<div class="li"><span class="cut grow">${name || '(unnamed)'}</span><span class="num muted">${before} ${beforeLetter}</span>${icon('next', 's')}<span class="num ${delta > 0 ? 'ok' : delta < 0 ? 'late' : ''}">${after} ${afterLetter}</span></div>`;
}

function effectHtml({ total, moved, rows }: { total: number; moved: number; rows: Move[] }): Html {
  if (!total) return html`<p class="muted">No leads to score yet — these numbers will apply to the first one that arrives.</p>`;
  if (!moved)
    return html`<p><b>Nothing moves.</b> All ${counted(total, 'lead')} score the same under these numbers as under the saved ones.</p>`;
  return html`<p><b>${moved} of ${counted(total, 'lead')} would move.</b></p>${rows.slice(0, 6).map(moveHtml)}<p class="hint">Nothing is saved until you press Save.</p>`;
}

export async function _lsPreviewNow(): Promise<void> {
  const { scoring } = _lsState;
  if (!scoring || !input('lsPreview')) return;
  const turn = ++lastPreview;
  const answer = await ask(previewScoring, { scoring });
  const place = input('lsPreview');
  if (!place || turn !== lastPreview) return;
  // Who only opened Settings did not ask for it.
  place.ariaLive = _lsState.dirty ? 'polite' : 'off';
  place.innerHTML = (answer.ok ? effectHtml(answer) : html`<p class="muted">Could not work out the effect just now.</p>`).text;
}

/** Scoring all leads anew takes a while on a large book: what is changed meanwhile stays, and is still to be saved. */
export async function _lsSave(pressed?: HTMLButtonElement): Promise<void> {
  const sent = structuredClone(_lsState.scoring);
  if (!sent) return;
  const done = atWork(pressed, 'Saving…');
  const answer = await ask(saveScoring, { scoring: changedSince(stored, sent), origin: 'user' });
  done();
  if (!answer.ok) return void showToast({ kind: 'error', title: `Could not save: ${answer.error || 'Failed'}` });
  const since = changedSince(sent, _lsState.scoring ?? sent);
  stored = structuredClone(answer.scoring);
  Object.assign(_lsState, { scoring: { ...answer.scoring, ...since }, configured: true, dirty: Object.keys(since).length > 0 });
  showToast({ kind: 'success', title: 'Lead scoring saved' });
  _lsRender();
  await _lsPreviewNow();
}

export async function _lsReset(): Promise<void> {
  const isOwn = _lsState.configured || _lsState.dirty;
  if (isOwn && !(await showConfirm('Go back to the numbers zovira ships with? What was set here is lost.', [], 'Reset'))) return;
  const answer = await ask(saveScoring, { reset: true });
  if (!answer.ok) return void showToast({ kind: 'error', title: `Could not reset: ${answer.error}` });
  showToast({ kind: 'success', title: 'Back to the numbers zovira ships with' });
  await _lsLoad();
}
