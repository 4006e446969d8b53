// The card "Settings for every zone", below the list of zones.
import { ask } from '#core/page/ask.ts';
import { changedFields } from '#core/page/changed-fields.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, icon, sectionHead, select, tryAgain, waitingRows } from '#core/page/kit.ts';
import { holds } from '#core/shared/searched.ts';
import { mostResources, readDefaults, saveDefaults, type Defaults, type DefaultsState } from '../shared/zone-defaults.ts';

type Column = 'show' | 'ask' | 'partners';
type Resource = DefaultsState['resources'][number];

const columns = Object.entries({ show: 'On Documents', ask: 'Chat may use', partners: 'Partners too' }) as [Column, string][];
const promptChoices = [
  { value: '', label: 'On every zone' },
  { value: 'team', label: 'Teammates and managers only' },
  { value: 'off', label: 'On no zone' },
];

/** One element for the life of the page: a redraw of the list puts it back as the user left it. */
const card = Object.assign(document.createElement('section'), { id: 'zvZdCard', className: 'card zone-defaults' });
let isRead = false;

const all = <Found extends HTMLElement = HTMLInputElement>(selector: string, within: Element = card): Found[] => [
  ...within.querySelectorAll<Found>(selector),
];
const one = <Found extends HTMLElement = HTMLInputElement>(selector: string, within: Element = card): Found =>
  within.querySelector<Found>(selector)!;
const hasUnsaved = (): boolean => card.querySelector('#zvZdSave:enabled') !== null;
const ticked = (column: Column): string[] => all(`[data-column="${column}"]:checked`).map(({ value }) => value);

/** The choices as they are stored now, with what was changed in the card since it was drawn. */
function withChanges({ resources, prompts, defaults }: DefaultsState): Defaults {
  const chosen = (column: Column): string[] => {
    const boxes = all(`[data-column="${column}"]`).filter((box) => box.checked !== box.defaultChecked);
    const changed = new Map(boxes.map((box) => [box.value, box.checked]));
    return resources.flatMap(({ id }) => ((changed.get(id) ?? defaults[column].includes(id)) ? id : []));
  };
  const changed = changedFields(card);
  const named = (choice: string): string[] => prompts.filter((name) => (changed.get(name) ?? choiceFor(name, defaults)) === choice);
  return { show: chosen('show'), ask: chosen('ask'), partners: chosen('partners'), promptsOff: named('off'), promptsTeam: named('team') };
}

function resourceRow({ id, name }: Resource, defaults: Defaults): Html {
  const box = ([column, label]: [Column, string]): Html => {
    const given = { value: id, checked: defaults[column].includes(id), 'data-column': column, 'aria-label': `${label}: ${name}` };
    return html`<input type="checkbox" class="chk" onchange="${call('_zvZdDirty', element)}"${attributes(given)} />`;
  };
  return html`<div class="zd-row" data-name="${name}"><span class="cut">${name}</span>${columns.map(box)}</div>`;
}

function resourcesHtml({ resources, defaults }: DefaultsState): Html {
  if (!resources.length) return empty({ text: 'The organization’s shelf holds no resources yet.' });
  const filter = call('_zvZdFilter');
  const columnBox = ([column, label]: [Column, string]): Html =>
    checkbox({ label, change: call('_zvZdAll', element), more: { 'data-all': column } });
  const group = ([title, rows]: [string, Resource[]]): Html =>
    html`<div class="zd-group">${sectionHead({ title, count: rows.length })}${rows.map((row) => resourceRow(row, defaults))}</div>`;
  return html`<div class="zd-row zd-head">
      <div class="zd-filter">
        ${field({ label: 'Filter resources', bare: true, input: filter, more: { id: 'zvZdQuery', placeholder: 'Filter resources' } })}
        ${checkbox({ label: 'Only ticked', change: filter, more: { id: 'zvZdOnly' } })}
      </div>${columns.map(columnBox)}
    </div>
    ${[...Map.groupBy(resources, (resource) => resource.group)].map(group)}
    <div id="zvZdNone" hidden>${empty({ text: 'Nothing matches.' })}</div>
    <p class="hint">Documents are listed on the zones of teammates, managers and partners. A customer’s zone lists those that you put on it.</p>`;
}

function choiceFor(name: string, { promptsOff, promptsTeam }: Defaults): string {
  const isIn = (names: string[]): boolean => names.some((other) => other.toLowerCase() === name.toLowerCase());
  return isIn(promptsOff) ? 'off' : isIn(promptsTeam) ? 'team' : '';
}

function promptRow(name: string, defaults: Defaults): Html {
  const choice = select({
    label: name,
    bare: true,
    value: choiceFor(name, defaults),
    choices: promptChoices,
    change: call('_zvZdDirty', element),
    more: { name },
  });
  return html`<div class="zd-prompt"><span class="cut">${name}</span>${choice}</div>`;
}

function drawCounts(): void {
  const counts = columns.map(([column, label]) => ({ label, count: ticked(column).length }));
  const isOver = counts.some(({ count }) => count > mostResources);
  const line = counts.map(({ label, count }) => `${label}: ${count}`).join(' · ');
  one('#zvZdCounts').textContent = isOver ? `${line}. Only the first ${mostResources} of a column are kept.` : line;
  one('#zvZdCounts').classList.toggle('late', isOver);
}

function drawBody(state: DefaultsState): void {
  const { prompts, defaults } = state;
  one('#zvZdBody').innerHTML = html`${resourcesHtml(state)}
    ${sectionHead({ title: 'Results of AI prompts', count: prompts.length })}
    ${prompts.length ? prompts.map((name) => promptRow(name, defaults)) : empty({ text: 'No published page shows a prompt’s results yet.' })}
    <div class="card-foot">
      ${button({ label: 'Save', kind: 'line', small: true, disabled: true, press: call('_zvZdSave', element), more: { id: 'zvZdSave' } })}
      <span id="zvZdMsg" class="sm" role="status"></span><span class="grow"></span><span id="zvZdCounts" class="sm muted"></span>
    </div>`.text;
  drawCounts();
}

/** Puts the card below the list of zones, each time that is drawn. */
export function _zvZdDraw(): void {
  const host = document.getElementById('saProspectRooms');
  if (!host?.firstElementChild) return;
  card.innerHTML ||= html`<header>
      <h2><button type="button" aria-expanded="false" aria-controls="zvZdBody" onclick="${call('_zvZdToggle', element)}">${icon('down', 's')}Settings for every zone</button></h2>
      <span class="sm muted">org resources and prompts, set once</span>
    </header>
    <div id="zvZdBody" hidden></div>`.text;
  if (card.parentElement !== host) host.append(card);
}

export async function _zvZdRead(): Promise<void> {
  isRead = true;
  one('#zvZdBody').innerHTML = waitingRows({ rows: 3, marks: false }).text;
  const state = await ask(readDefaults, {});
  if (state.ok) drawBody(state);
  else one('#zvZdBody').innerHTML = empty({ text: state.error, alert: true, action: tryAgain(call('_zvZdRead')) }).text;
}

export async function _zvZdToggle(head: HTMLElement): Promise<void> {
  const body = one('#zvZdBody');
  body.hidden = !body.hidden;
  head.ariaExpanded = String(!body.hidden);
  if (!isRead) return _zvZdRead();
  // The shelf, the pages or another window may have changed since; what is not saved yet stays.
  const state = !body.hidden && !hasUnsaved() ? await ask(readDefaults, {}) : undefined;
  if (state?.ok && !hasUnsaved()) drawBody(state);
}

/** Goes to the card from anywhere, and opens it. */
export async function _zvZdShow(): Promise<void> {
  on._zvSharesTabNext('main');
  await on.switchPanel('shared-accounts');
  await on._saLoadProspectRooms(true);
  if (card.querySelector('#zvZdBody[hidden]')) await _zvZdToggle(one('h2 > button'));
  card.scrollIntoView();
}

/** Partners get only what a zone shows or answers from. */
export function _zvZdDirty(control: HTMLElement): void {
  const row = control.closest('[data-name]');
  const [show, chat, partners] = row ? all('[data-column]', row) : [];
  if (show && chat && partners?.checked && !show.checked && !chat.checked) {
    if (control === partners) show.checked = true;
    else partners.checked = false;
  }
  one('#zvZdSave').disabled = false;
  one('#zvZdMsg').textContent = 'Not saved yet.';
  drawCounts();
}

export function _zvZdFilter(): void {
  const query = one('#zvZdQuery').value.trim();
  const onlyTicked = one('#zvZdOnly').checked;
  for (const row of all('[data-name]'))
    row.hidden = !holds(row.dataset['name'] ?? '', query) || (onlyTicked && !row.querySelector(':checked'));
  for (const group of all('.zd-group')) group.hidden = !group.querySelector('[data-name]:not([hidden])');
  one('#zvZdNone').hidden = all('.zd-group').some(({ hidden }) => !hidden);
  for (const box of all('[data-all]')) box.checked = false;
}

export function _zvZdAll(columnBox: HTMLInputElement): void {
  for (const box of all(`[data-name]:not([hidden]) [data-column="${columnBox.dataset['all']}"]`)) {
    if (box.checked === columnBox.checked) continue;
    box.checked = columnBox.checked;
    _zvZdDirty(box);
  }
}

export async function _zvZdSave(pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  one('#zvZdMsg').textContent = 'Saving…';
  const now = await ask(readDefaults, {});
  const state = now.ok ? await ask(saveDefaults, withChanges(now)) : now;
  if (!state.ok) {
    pressed.disabled = false;
    one('#zvZdMsg').textContent = `Could not save: ${state.error || 'failed'}`;
  } else if (pressed.disabled) {
    // Otherwise the user has changed something meanwhile, which stays as it is, unsaved.
    drawBody(state);
    one('#zvZdMsg').textContent =
      `Saved. Each zone follows at its next update${state.live ? '; press Update on a zone to send it now.' : '.'}`;
  }
}
