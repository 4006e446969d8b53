// Who is on the team, and what they are to reach.
import { ask } from '#core/page/ask.ts';
import { _oppStageOf } from '#book/deals/shared/stages.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { drawInto, setValue, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, field, openDialog, row, sectionHead, select } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { wholeAmount } from '#book/records/shared/field-format.ts';
import { usualWeights } from '../shared/forecast.ts';
import { isMetric, metrics, type TeamMember } from '../shared/reps.ts';
import { startMonths } from '../shared/windows.ts';
import { changeRoster, forecast, readRoster, saveTargets, type Roster, type RosterChange, type Suggested } from '../shared/routes.ts';
import { _tdActLoad, dropActivity } from './activity.ts';
import { _tdForecastLoad, dropForecast } from './pipeline.ts';
import { _tdMoney, _tdTab } from './state.ts';

const rosterId = 'tdRoster';
const targetsId = 'tdTargets';

function memberRow({ id, name, email, aliases = [] }: TeamMember): Html {
  const remove = button({ label: 'Remove', small: true, press: call('_tdRosterPost', { remove: id }, element, 'Remove') });
  return row({
    mark: avatar({ name: name || email }),
    title: name || email,
    detail: [name && email, aliases.join(', ')].filter(Boolean).join(' · '),
    actions: remove,
  });
}
function suggestedRow({ name, email, from }: Suggested): Html {
  const add = button({
    label: 'Add',
    small: true,
    kind: 'line',
    press: call('_tdRosterPost', { name, email, source: from }, element, 'Add'),
  });
  return row({
    mark: avatar({ name: name || email }),
    title: name || email,
    detail: [email, from].filter(Boolean).join(' · '),
    actions: add,
  });
}

const shownRoster = (): HTMLDialogElement | null => document.querySelector<HTMLDialogElement>(`#${rosterId}[open]`);

export async function _tdRosterOpen(): Promise<void> {
  const answer = await ask(readRoster, {});
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'The team could not be read', msg: answer.error });
  drawRoster(answer);
}

function drawRoster({ members, suggested }: Roster): void {
  const place = shownRoster()?.scrollTop ?? 0;
  shownRoster()?.close();
  const dialog = openDialog({
    id: rosterId,
    title: 'Your team',
    width: 560,
    body: html`<p class="muted">The dashboard counts these people. Until somebody is here, it counts everyone in your organization.</p>
      ${members.length ? members.map(memberRow) : empty({ text: 'Nobody yet.' })}
      ${suggested.length > 0 && html`${sectionHead({ title: 'They may belong here', count: suggested.length })}${suggested.slice(0, 12).map(suggestedRow)}`}
      ${sectionHead({ title: 'Somebody else' })}<div data-enter>${field({ label: 'Email', type: 'email', more: { id: 'tdRosterEmail', autofocus: true } })}${field({ label: 'Name', more: { id: 'tdRosterName' } })}${field({ label: 'Also called', more: { id: 'tdRosterAlias', placeholder: 'Another spelling, as deals name their owner' } })}
      <div class="acts">${button({ label: 'Add', kind: 'line', press: call('_tdRosterAddTyped') })}</div></div><p id="tdRosterMsg" class="late" role="alert"></p>`,
    actions: button({ label: 'Done', kind: 'primary', press: call('_dialogClose', element) }),
  });
  // The line that has the focus would come into view, and another name under the mouse.
  dialog.scrollTop = place;
}

export function _tdRosterAddTyped(): Promise<void> {
  const [email, name, alias] = [typed('tdRosterEmail'), typed('tdRosterName'), typed('tdRosterAlias')];
  if (email || name) return _tdRosterPost({ email, name, source: 'typed', ...(alias && { aliases: [alias] }) });
  drawInto('tdRosterMsg', html`Enter an email address, or a name if you only have that.`);
  return Promise.resolve();
}

/** The dialog is drawn anew after a change, so that whoever was added is suggested no more; not when it was closed meanwhile. */
export async function _tdRosterPost(change: RosterChange, pressed?: HTMLButtonElement, label = 'Add'): Promise<void> {
  drawInto('tdRosterMsg', html``);
  if (pressed) Object.assign(pressed, { disabled: true, textContent: '…' });
  const answer = await ask(changeRoster, change);
  if (answer.ok) {
    dropForecast();
    const roster = await ask(readRoster, {});
    if (!roster.ok || !shownRoster()) return;
    const typing = ['tdRosterEmail', 'tdRosterName', 'tdRosterAlias'].map((id) => [id, typed(id)] as const);
    drawRoster(roster);
    // Somebody else may have been half typed in.
    if (change.source !== 'typed') for (const [id, text] of typing) setValue(id, text);
    return;
  }
  if (pressed) Object.assign(pressed, { disabled: false, textContent: label });
  drawInto('tdRosterMsg', html`${answer.error || 'Failed'}`);
}

export let _tdTgtNames: string[] = [];
export let _tdTgtMetric = 'revenue';
let year: number | undefined;

function targetRow(name: string, figures: readonly number[] = [], isSynced = false): Html {
  const at = _tdTgtNames.indexOf(name);
  const tag =
    !isSynced &&
    html` <span class="pill muted" title="No synced activity yet — the target counts toward the team number regardless">not synced</span>`;
  const input = (quarter: number): Html =>
    html`<td><input class="num" data-tgt="${at}" aria-label="${name}, Q${quarter + 1}" placeholder="0" value="${figures[quarter] || ''}" oninput="${call('_tdTargetsSum')}" /></td>`;
  return html`<tr><td>${name}${tag}</td>${[0, 1, 2, 3].map(input)}<td class="r num" id="tdTgtSum_${at}">—</td></tr>`;
}

export async function _tdTargetsOpen(): Promise<void> {
  const answer = await ask(forecast, {});
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'The targets could not be read', msg: answer.error });
  const { reps, weights, metric, fy, startMonth } = answer;
  [_tdTgtNames, _tdTgtMetric, year] = [reps.map(({ name }) => name), metric, fy];
  const weight = (key: string): Html =>
    html`<label class="field"><span>${_oppStageOf(key)}</span><input class="num" type="number" min="0" max="100" data-weight="${key}" value="${weights[key]}" /><span>%</span></label>`;
  const choices = Object.entries(metrics).map(([value, label]) => ({ value, label }));
  const dialog = openDialog({
    id: targetsId,
    title: `Targets for fiscal ${fy}`,
    width: 760,
    body: html`${select({ label: 'Set in', value: metric, choices, change: call('_tdTargetsSum'), more: { id: 'tdTgtMetric' } })}
      ${select({ label: 'Year begins in', value: String(startMonth), choices: startMonths, more: { id: 'tdTgtStart' } })}
      <div class="et td-table"><table><thead><tr><th>Rep</th><th>Q1</th><th>Q2</th><th>Q3</th><th>Q4</th><th class="r">Year</th></tr></thead>
        <tbody id="tdTgtRows">${reps.length ? reps.map(({ name, targets, synced }) => targetRow(name, targets, synced)) : html`<tr data-none><td colspan="6" class="muted">Nobody yet: add a name below.</td></tr>`}</tbody></table></div>
      ${field({ label: 'Add a rep', end: button({ label: 'Add', small: true, press: call('_tdTargetsAddRep') }), more: { id: 'tdTgtNew' } })}
      ${sectionHead({ title: 'What an open deal counts in its stage' })}<div class="td-weights">${Object.keys(usualWeights).map(weight)}</div>`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Save targets', kind: 'primary', press: call('_tdTargetsSave', element) }),
    ],
  });
  _tdTargetsSum();
  shown = targetsForm();
  keepsTyped(dialog);
}

export function _tdTargetsAddRep(): void {
  const input = document.getElementById('tdTgtNew') as HTMLInputElement | null;
  const name = input?.value.trim();
  input?.focus();
  if (!input || !name) return;
  input.value = '';
  const known = _tdTgtNames.find((each) => each.toLowerCase() === name.toLowerCase());
  if (known) return void on.showToast({ kind: 'info', title: `${name} is already listed` });
  _tdTgtNames = [..._tdTgtNames, name];
  const rows = document.getElementById('tdTgtRows');
  rows?.querySelector('[data-none]')?.remove();
  rows?.insertAdjacentHTML('beforeend', targetRow(name).text);
  _tdTargetsSum();
}

const entriesOf = (at: number): string[] =>
  [...document.querySelectorAll<HTMLInputElement>(`[data-tgt="${at}"]`)].map((input) => input.value);

export function _tdTargetsSum(): void {
  _tdTgtMetric = typed('tdTgtMetric') || _tdTgtMetric;
  for (const at of _tdTgtNames.keys()) {
    const total = entriesOf(at).reduce((sum, entry) => sum + (wholeAmount(entry) ?? 0), 0);
    const shown = !total ? '—' : _tdTgtMetric === 'revenue' ? _tdMoney(total) : String(Math.round(total));
    drawInto(`tdTgtSum_${at}`, html`${shown}`);
  }
}

function targetsForm() {
  const targets = Object.fromEntries(_tdTgtNames.map((name, at) => [name, [0, 1, 2, 3].map((quarter) => entriesOf(at)[quarter] ?? '')]));
  const inputs = [...document.querySelectorAll<HTMLInputElement>('[data-weight]')];
  const weights = Object.fromEntries(inputs.map((input) => [input.dataset['weight'] ?? '', Number(input.value) || 0]));
  return { targets, weights, metric: isMetric(_tdTgtMetric) ? _tdTgtMetric : 'revenue', startMonth: Number(typed('tdTgtStart')) };
}
let shown: ReturnType<typeof targetsForm> | undefined;

/** Another manager may have set the others' targets meanwhile: they stay. */
export async function _tdTargetsSave(pressed: HTMLButtonElement): Promise<void> {
  const { targets, weights, metric, startMonth } = targetsForm();
  Object.assign(pressed, { disabled: true, textContent: 'Saving…' });
  const isMoved = startMonth !== shown?.startMonth;
  const answer = await ask(saveTargets, {
    // A year that begins in another month may have another name: then what stands here is set for the one that is now.
    ...(isMoved ? { startMonth } : { fy: year }),
    targets: isMoved ? targets : (changedSince(shown?.targets, targets) as Record<string, string[]>),
    weights: changedSince(shown?.weights, weights) as Record<string, number>,
    ...(metric !== shown?.metric && { metric }),
  });
  if (!answer.ok) {
    Object.assign(pressed, { disabled: false, textContent: 'Save targets' });
    return void on.showToast({ kind: 'error', title: 'Could not save targets', msg: answer.error || 'Save failed' });
  }
  pressed.closest('dialog')?.close();
  dropActivity();
  // Then "this quarter" is another one, too.
  await (isMoved ? on._tdLoad() : _tdTab === 'activity' ? _tdActLoad(true) : _tdForecastLoad(true));
  on.showToast({ kind: 'success', title: 'Goals saved' });
}
