// The targets of the open Work Zone: where each stands, one by one or many at once.
import { ask } from '#core/page/ask.ts';
import { isDoubleClick } from '#core/page/double-click.ts';
import { call, element } from '#core/page/handlers.ts';
import { download } from '#core/page/download.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, figure, icon, iconButton, row, tryAgain } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { systemMark } from '#book/records/shared/sheet-files.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { phrase } from '#core/shared/phrase.ts';
import { STATE_WORDS, STATES, type TargetState } from '#zones/hub/shared/work.ts';
import * as routes from '../../shared/targets/routes.ts';
import type { ShownAsk } from '../../shared/targets/reader-lists.ts';
import type { TargetRow } from '../../shared/targets/targets.ts';
import { byId, tell } from '../tell.ts';

const armedMs = 5000;
const offLabel = 'Take ticked off';
/** The Work Zone that shows, and what it last answered. */
export const shown: { id: string; rows: TargetRow[]; asks: ShownAsk[]; error: string } = { id: '', rows: [], asks: [], error: '' };

const place = (): HTMLElement | null => byId('wzTargets');
const tickedBoxes = (): HTMLInputElement[] => [...(place()?.querySelectorAll<HTMLInputElement>('.wzTgTick:checked') ?? [])];
const ticked = (): string[] => tickedBoxes().map((box) => box.value);

function stateSelect(label: string, chosen: TargetState | '', own: Record<string, unknown>): Html {
  const first = chosen === '' && html`<option value="">Move ticked to…</option>`;
  const options = STATES.map(
    (state) => html`<option${attributes({ value: state, selected: state === chosen })}>${STATE_WORDS[state]}</option>`,
  );
  return html`<span class="field"><select${attributes({ 'aria-label': label, ...own })}>${first}${options}</select>${icon('down', 's')}</span>`;
}

function targetRow({ cid, name, state, by, at, hasDeal, deals }: TargetRow): Html {
  const moved = by && `${by}${phrase(', ', nearDay(at))}`;
  const deal = hasDeal ? 'has an open deal' : deals > 0 && 'has closed deals';
  const tick = { type: 'checkbox', class: 'chk wzTgTick', value: cid, 'aria-label': `Tick ${name}`, onchange: call('_zvWtTicked') };
  return row({
    mark: html`<input${attributes(tick)} />`,
    title: name,
    detail: [moved, deal].filter(Boolean).join(' · '),
    press: call('_openEntityPage', 'company', cid),
    more: { title: 'Open the account' },
    actions: html`${stateSelect(`Where ${name} stands`, state, { 'data-cid': cid, onchange: call('_zvWtState', element) })}
      ${iconButton({ label: `Take ${name} off the page`, icon: 'close', small: true, press: call('_zvWtRemove', element), more: { 'data-cid': cid } })}`,
  });
}

function askRow({ id, by, names, found, unsure, missing, site, note, at }: ShownAsk): Html {
  const counts = [found && `${found} on file`, unsure && `${unsure} unclear`, missing && `${missing} new`].filter(Boolean).join(', ');
  return row({
    mark: icon('users'),
    title: `${by || 'The reader'} asks for ${names.length === 1 ? names[0] : `${names.length} accounts`}`,
    detail: [counts, site, note].filter(Boolean).join(' · '),
    detailFigure: nearDay(at),
    actions: button({ label: 'Look through', small: true, kind: 'line', press: call('_zvWtDialog', id) }),
  });
}

function contentOf({ rows, asks, error }: typeof shown): Html {
  const open = asks.filter(({ status }) => status === 'open');
  const usual = html`<span class="wz-usual">${rows.length > 0 && iconButton({ label: 'Export as a spreadsheet', icon: 'download', small: true, press: call('_zvWtExport') })}
    ${button({ label: 'Add targets', icon: 'plus', small: true, press: call('_zvWtDialog', '') })}</span>`;
  const bulk = html`<span class="wz-bulk" hidden>${stateSelect('Move the ticked accounts', '', { onchange: call('_zvWtBulkState', element) })}
    ${button({ label: offLabel, small: true, kind: 'danger', press: call('_zvWtBulkRemove', element) })}</span>`;
  const none = empty({ text: 'No targets yet. Add accounts that the reader of this page should work on.' });
  return html`<header><h2>Targets</h2>${rows.length > 0 && figure(rows.length, 'muted')}<span class="grow"></span>${usual}${bulk}</header>
    ${open.map(askRow)}<div class="wz-rows">${rows.length ? rows.map(targetRow) : open.length === 0 && !error && none}</div>${error && empty({ text: error, action: tryAgain(call('_zvWtLoad')), alert: true })}`;
}

/** What is known of the zone stands at once, and is read anew behind it. */
export function targetsCard(id: string): Html {
  return html`<section class="card" id="wzTargets" aria-label="Targets">${id === shown.id ? contentOf(shown) : html`<header><h2>Targets</h2></header>`}</section>`;
}

export async function load(id: string = shown.id): Promise<void> {
  if (id !== shown.id) Object.assign(shown, { id, rows: [], asks: [], error: '' });
  const answer = await ask(routes.listTargets, { id });
  if (shown.id !== id) return;
  if (answer.ok) Object.assign(shown, { rows: answer.rows, asks: answer.asks, error: '' });
  else shown.error = answer.error || 'The targets can’t be read.';
  const card = place();
  const [scrolled, chosen] = [card?.querySelector('.wz-rows')?.scrollTop ?? 0, new Set(ticked())];
  if (!card || !rewrite(card, contentOf(shown))) return;
  card.querySelector('.wz-rows')?.scrollTo({ top: scrolled });
  for (const box of card.querySelectorAll<HTMLInputElement>('.wzTgTick')) box.checked = chosen.has(box.value);
  _zvWtTicked();
}

/** What can be done with the ticked accounts takes the place of the usual buttons. */
export function _zvWtTicked(): void {
  const isAny = ticked().length > 0;
  place()?.querySelector('.wz-usual')?.toggleAttribute('hidden', isAny);
  place()?.querySelector('.wz-bulk')?.toggleAttribute('hidden', !isAny);
}

const errorOf = (answer: object): string => (answer as { error?: string }).error || 'failed';

export async function _zvWtState(chooser: HTMLSelectElement): Promise<void> {
  const { id } = shown;
  const answer = await ask(routes.setTarget, { id, cid: chooser.dataset['cid'] ?? '', state: chooser.value });
  if (!answer.ok) {
    tell('error', 'Could not save', errorOf(answer));
    chooser.value = shown.rows.find(({ cid }) => cid === chooser.dataset['cid'])?.state ?? chooser.value;
  }
  await load(id);
}

export async function _zvWtRemove(pressed: HTMLElement): Promise<void> {
  const { id } = shown;
  const answer = await ask(routes.removeTarget, { id, cid: pressed.dataset['cid'] ?? '' });
  if (!answer.ok) return tell('error', 'Could not remove', errorOf(answer));
  tell('success', 'Taken off the page', 'It leaves the page at the next update.');
  await load(id);
}

export async function _zvWtBulkState(chooser: HTMLSelectElement): Promise<void> {
  const [state, cids, { id }] = [chooser.value, ticked(), shown];
  chooser.value = '';
  if (!state) return;
  if (!cids.length) return tell('info', 'Tick at least one');
  const answer = await ask(routes.setTargets, { id, cids, state });
  if (!answer.ok) return tell('error', 'Could not save', errorOf(answer));
  tell('success', `${answer.changed} changed`, 'The page shows it at the next update.');
  for (const box of tickedBoxes()) box.checked = false;
  _zvWtTicked();
  await load(id);
}

let disarm: ReturnType<typeof setTimeout> | undefined;

/** The first press says how many would go; only a second one for as many takes them off. */
export async function _zvWtBulkRemove(pressed: HTMLButtonElement): Promise<void> {
  const [cids, { id }] = [ticked(), shown];
  if (!cids.length) return tell('info', 'Tick at least one');
  clearTimeout(disarm);
  if (pressed.dataset['armed'] !== String(cids.length) || isDoubleClick()) {
    pressed.dataset['armed'] = String(cids.length);
    pressed.textContent = `Press again: take ${cids.length} off`;
    disarm = setTimeout(() => {
      delete pressed.dataset['armed'];
      pressed.textContent = offLabel;
    }, armedMs);
    return;
  }
  delete pressed.dataset['armed'];
  pressed.textContent = offLabel;
  const answer = await ask(routes.removeTargets, { id, cids });
  if (!answer.ok) return tell('error', 'Could not remove', errorOf(answer));
  tell('success', `${answer.removed} taken off`, 'They leave the page at the next update.');
  await load(id);
}

export async function _zvWtExport(): Promise<void> {
  const answer = await ask(routes.exportTargets, { id: shown.id, mark: systemMark() });
  if (!answer.ok) return tell('error', 'Could not export', errorOf(answer));
  await download(answer.name, new Blob([answer.csv], { type: 'text/csv' }));
}
