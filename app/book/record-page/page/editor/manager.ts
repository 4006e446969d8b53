import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit/button.ts';
import { openDialog } from '#core/page/kit/dialog.ts';
import { row } from '#core/page/kit/rows.ts';
import { tabs } from '#core/page/kit/tabs.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { pluralLabel } from '#book/records/shared/type-label.ts';
import { _lmEnsurePages, isPlaced, type LayoutEntry } from '../../shared/layout.ts';
import { _lmEnsureXY } from '../../shared/placing.ts';
import { baseScope, _zvLayoutScope } from '../layout/scope.ts';
import { saveEdited } from './autosave.ts';
import { offers, type Offer } from './fits.ts';
import { _layoutMgrState, type EditorState, setEditor } from './state.ts';
import { tile } from './tile.ts';

function shownOn({ layout, activePage }: EditorState): LayoutEntry[] {
  return layout.filter((entry) => isPlaced(entry) && (entry.page === activePage || entry.alsoPages?.includes(activePage)));
}

function board(state: EditorState): Html {
  const cards = shownOn(state);
  _lmEnsureXY(cards, state.activePage);
  const own = {
    class: 'lm-grid',
    'data-page': state.activePage,
    ondragover: call('_lmDragOver', event),
    ondrop: call('_lmDrop', event, element),
  };
  const hint = !cards.length && empty({ text: 'No cards on this page yet. Add one from the list.' });
  return html`<div${attributes(own)}>${cards.map((card) => tile(card, state.activePage))}</div>${hint}`;
}

function pageRow({ layout, activePage }: EditorState): Html {
  const pages = _lmEnsurePages(layout);
  const keys = pages.map(({ id, label }) => ({ key: id, label: label || 'Page' }));
  return html`<div class="lm-pages">${tabs({ label: 'Pages', look: 'keys', tabs: keys, on: activePage, press: (id) => call('_lmShowPage', id) })}
    ${iconButton({ label: 'Add a page', icon: 'plus', small: true, press: call('_lmAddPage') })}
    <span class="grow"></span>
    ${button({ label: 'Rename page', small: true, press: call('_lmRenamePage') })}
    ${pages.length > 1 && button({ label: 'Remove page', small: true, press: call('_lmRemovePage') })}
    ${button({ label: 'Tidy', small: true, press: call('_lmTidy') })}
    ${button({ label: 'Remove empty cards', small: true, press: call('_lmRemoveEmpty') })}</div>`;
}

function offer({ section, elsewhere }: Offer): Html {
  return row({
    title: section.labelEntity || section.label,
    detail: elsewhere ? 'On another page; moves here' : section.desc,
    figure: '+',
    press: call('_lmAddCard', section.type),
  });
}

function palette(state: EditorState): Html {
  const cards = offers(state);
  return html`<aside class="lm-palette" aria-label="Cards to add"><h3>Add a card</h3>${row({ title: 'New custom card', detail: 'Fields, notes or a table of your own', figure: '+', press: call('_lmAddCustomCard') })}${cards.length ? cards.map(offer) : empty({ text: 'Every card is on this page.' })}</aside>`;
}

/** Draws the whole editor anew from its state. */
export function _layoutMgrRender(): void {
  const place = document.getElementById('layoutMgr');
  const state = _layoutMgrState;
  if (!place || !state) return;
  const scrolled = [...place.querySelectorAll('.lm-board, .lm-palette')].map(({ scrollTop }) => scrollTop);
  const focused = document.activeElement?.closest<HTMLElement>('.lm-tile')?.dataset['key'];
  place.innerHTML = html`${pageRow(state)}<div class="lm-both"><div class="lm-board">${board(state)}</div>${palette(state)}</div>`.text;
  for (const [at, one] of place.querySelectorAll('.lm-board, .lm-palette').entries()) one.scrollTop = scrolled[at] ?? 0;
  if (focused) place.querySelector<HTMLElement>(`.lm-tile[data-key="${CSS.escape(focused)}"]`)?.focus();
}

/** Opens the editor on the layout of a type; `onDone` runs when it closes. Without a scope, that of the window's mode is meant. */
export async function openLayoutManager(type: string, onDone?: () => unknown, scope?: string): Promise<void> {
  const within = _zvLayoutScope(scope);
  const layout = structuredClone(await on.loadEntityLayout(type, within || baseScope));
  const [first] = _lmEnsurePages(layout);
  const state: EditorState = { type, layout, scope: within || undefined, activePage: first?.id ?? '', onDone };
  setEditor(state);
  const dialog = openDialog({
    title: `Layout of ${pluralLabel(type, on._edtDef(type))}`,
    body: html``,
    width: 1240,
    closed: () => void finish(state),
  });
  dialog.classList.add('lm-dialog');
  // Its tiles have fields of their own, in which Enter must not close it.
  const frame = document.createElement('div');
  frame.className = 'lm-frame';
  frame.innerHTML =
    html`<div class="lm-head"><h2>Layout of ${pluralLabel(type, on._edtDef(type))}</h2><span id="lmSaveState" role="status"></span><span class="grow"></span>
    ${button({ label: 'Save', kind: 'primary', press: call('_lmSave') })}${iconButton({ label: 'Close', icon: 'close', press: call('_dialogClose', element) })}</div><div id="layoutMgr"></div>`.text;
  dialog.querySelector('form')?.replaceWith(frame);
  _layoutMgrRender();
}

/** Opens the editor for the record that is open. */
export function _edCustomize(): void {
  const state = on._entityDetailState;
  if (state) void on.openLayoutManager(state.type, () => on._entityDetailRefresh(), state.scope || baseScope);
}

/** Stores the layout and closes the editor; it stays open when that fails. */
export async function _lmSave(): Promise<void> {
  if (await saveEdited()) document.getElementById('layoutMgr')?.closest('dialog')?.close();
}

async function finish(state: EditorState): Promise<void> {
  if (_layoutMgrState === state) setEditor(null);
  if (state.unsaved && !(await saveEdited(state)))
    on.showToast({ kind: 'error', title: 'Layout not saved', msg: 'The last changes to the cards could not be stored.' });
  await state.onDone?.();
}

export function _lmDragOver(drag: DragEvent): void {
  drag.preventDefault();
}
