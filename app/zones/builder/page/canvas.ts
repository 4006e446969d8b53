// The list of blocks as cards.
import { gliding } from '#core/page/gliding.ts';
import { call, checked, event, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, icon, iconButton, placeNote, wayOf } from '#core/page/kit.ts';
import { offerBack } from '#core/page/way-back.ts';
import { isUnwritten, type Block, type BlockRow } from '#zones/hub/shared/blocks.ts';
import { titleOf } from '#zones/hub/shared/tabs.ts';
import { _rbId, moveWithin } from '../shared/blocks.ts';
import { inspectionKey } from '../shared/buyers.ts';
import { keepCaret } from './keep-caret.ts';
import { _RB_BUYER_KINDS, _RB_META, editors, kindOf } from './kinds.ts';
import { _rbPeople, teamReaders } from './people.ts';
import { decorate } from './row-order.ts';
import { _rbFind, _rbOpenId, _roomBlocks, _roomState, byId, cardOf, editBlock, openEditor } from './state.ts';
import { toggleFloat } from './toggle-float.ts';

const fillAfterMs = 50;
const isForBuyer = (): boolean => _roomState.entityType === 'buyer_zone';
const placeOf = (id: string): number => _roomBlocks.findIndex((block) => block.id === id);

function _rbPlaceHtml({ id = '', col }: Block): Html {
  const side = col === 'side';
  const where = side
    ? 'On the side on a wide screen; under the main column on a phone.'
    : 'The main column. Rates, where they are, links and the like read well on the side.';
  return html`<div class="rb-choices"><b>Place</b>${button({ label: 'Full width', small: true, on: !side, press: call('_rbSetCol', id, '') })}
    ${button({ label: 'Side column', small: true, on: side, press: call('_rbSetCol', id, 'side') })}</div>
    <p class="hint">${where} A block is on the <b>Home</b> tab unless its Tab box names another — same name, same tab.</p>`;
}

function _rbAudHtml({ id = '', audIds = [] }: Block): Html | '' {
  const people = _roomState.variant === 'team' ? teamReaders() : _rbPeople();
  // An audience that is left over must be seen, or its block would stay off the page for no visible reason.
  if (people.length < 2 && !audIds.length) return '';
  const ticks = people.map((one) =>
    checkbox({
      label: one.jobTitle ? `${one.name} (${one.jobTitle})` : one.name,
      checked: audIds.includes(one.id),
      change: call('_rbAudSet', id, one.id, checked),
    }),
  );
  return html`<div class="rb-choices"><b>Show to</b>${checkbox({ label: 'everyone', checked: !audIds.length, change: call('_rbAudAll', id) })}${ticks}</div>
    ${audIds.length > 0 && html`<p class="sm soon">Only shows on those people’s personal links. Presentation, not privacy — the room password is the access control.</p>`}`;
}

export function _rbHint(kind: string): string {
  return kindOf(kind)?.hint ?? '';
}

function _rbBodyInner(block: Block): Html {
  return html`<p class="hint">${_rbHint(block.kind)}</p>${editors.get(block.kind)?.draw(block, block.id ?? '')}`;
}

function _rbBlockHtml(block: Block, at: number): Html {
  const { id = '', kind, title, tab, hidden, audIds, showFrom, showUntil } = block;
  const isOpen = id === _rbOpenId;
  const switchLabel = hidden ? 'Show' : 'Hide';
  const marks = [hidden && 'hidden', audIds?.length && 'for some readers', (showFrom || showUntil) && 'dated'].filter(Boolean).join(' · ');
  const editor = (): Html => html`<div class="rb-body">
    ${field({ label: 'Title', value: title, input: call('_rbSet', id, 'title', value), more: { placeholder: kindOf(kind)?.label } })}
    ${field({ label: 'Tab', value: tab, input: call('_rbSet', id, 'tab', value), more: { list: 'rbTabList' } })}
    ${_rbBodyInner(block)}${isForBuyer() && _rbPlaceHtml(block)}${_rbAudHtml(block)}</div>`;
  return html`<section class="rb-block" role="group" aria-labelledby="rbName-${id}" data-id="${id}" ${hidden === true && 'data-hidden'}><div class="rb-head" data-id="${id}" draggable="true">
    <span class="rb-handle grow" role="button" tabindex="0" aria-expanded="${String(isOpen)}" aria-description="${placeNote(at, _roomBlocks.length)}" onclick="${call('_rbOpenToggle', id)}" onkeydown="${call('_rbMoveKey', event, id)}">
      ${icon(kindOf(kind)?.icon ?? 'file', 's')}<b class="cut" id="rbName-${id}">${titleOf(block)}</b><span class="sm muted">${marks}</span></span>
    ${button({ label: switchLabel, small: true, press: call('_rbHide', id, !hidden), more: { 'aria-label': `${switchLabel} ${titleOf(block)}` } })}
    ${iconButton({ label: `Remove ${titleOf(block)}`, icon: 'close', small: true, press: call('_rbDel', id) })}</div>${isOpen && editor()}</section>`;
}

function _rbBindDrag(canvas: HTMLElement): void {
  const cards = [...canvas.querySelectorAll<HTMLElement>('.rb-block')];
  let dragged = '';
  for (const card of cards) {
    const id = card.dataset['id'] ?? '';
    const head = card.querySelector<HTMLElement>('.rb-head')!;
    head.addEventListener('dragstart', ({ dataTransfer }) => {
      dragged = id;
      if (dataTransfer) dataTransfer.effectAllowed = 'move';
      dataTransfer?.setData('text/plain', id);
    });
    head.addEventListener('dragend', () => {
      dragged = '';
      for (const other of cards) other.classList.remove('rb-ringed');
    });
    card.addEventListener('dragover', (over) => {
      if (!dragged || dragged === id) return;
      over.preventDefault();
      card.classList.add('rb-ringed');
    });
    card.addEventListener('dragleave', () => card.classList.remove('rb-ringed'));
    card.addEventListener('drop', (drop) => {
      if (!dragged) return;
      drop.preventDefault();
      if (moveWithin(_roomBlocks, placeOf(dragged), placeOf(id))) _rbRender();
    });
  }
}

export function _rbRender(): void {
  const canvas = byId<HTMLElement>('rbCanvas');
  if (!canvas) return;
  on._rbLiveKick();
  on._rbDraftTouch();
  const tabs = [...new Set(_roomBlocks.flatMap(({ tab }) => tab?.trim() || []))].map((tab) => html`<option value="${tab}"></option>`);
  const caretAgain = keepCaret(canvas);
  canvas.innerHTML = _roomBlocks.length
    ? html`${_roomBlocks.map(_rbBlockHtml)}<datalist id="rbTabList">${tabs}</datalist>`.text
    : '<p class="rb-nothing muted">Nothing in this zone yet. Add a block to start building the page.</p>';
  _rbBindDrag(canvas);
  decorate();
  caretAgain();
}

/** For a box that was left: a drawing within its own `change` would remove it twice. */
export function _rbRenderSoon(): void {
  setTimeout(_rbRender);
}

export function _rbKindOffered(kind: string): boolean {
  const known = kindOf(kind);
  if (known?.bz) return isForBuyer() && !_roomBlocks.some((block) => block.kind === kind);
  return known !== undefined && (!isForBuyer() || _RB_BUYER_KINDS.includes(kind));
}

export function _rbAddMenu(pressed: HTMLElement): void {
  const entries = Object.entries(_RB_META)
    .filter(([kind]) => _rbKindOffered(kind))
    .map(
      ([kind, one]) =>
        html`<button type="button" class="rb-entry" onclick="${call('_rbAdd', kind)}">${icon(one.icon, 's')}<span><b>${one.label}</b><br /><span class="sm muted">${one.hint}</span></span></button>`,
    );
  toggleFloat(pressed, 'rbAddPop', 'Add a block', html`<div class="rb-menu">${entries}</div>`);
}

export function _rbAdd(kind: string): void {
  const known = kindOf(kind);
  if (!known) return;
  const id = _rbId();
  _roomBlocks.push({ id, kind, title: known.label, audIds: [], ...known.start() });
  _rbOpenToggle(id);
  const menu = byId<HTMLElement>('rbAddPop');
  menu?.hidePopover();
  // Who chose it there writes it next.
  if (menu) cardOf(id)?.querySelector<HTMLElement>('.rb-body input')?.focus({ preventScroll: true });
  cardOf(id)?.scrollIntoView({ behavior: gliding(), block: 'center' });
  const fill = editors.get(kind)?.added;
  if (fill) setTimeout(() => editBlock(id, fill), fillAfterMs);
}

export function _rbOpenToggle(id: string): void {
  openEditor(id === _rbOpenId ? '' : id);
  _rbRender();
}

export function _rbMove(id: string, delta: number): void {
  if (moveWithin(_roomBlocks, placeOf(id), placeOf(id) + delta)) _rbRender();
}

export function _rbMoveKey(press: KeyboardEvent, id: string): void {
  const way = wayOf(press);
  if (way) _rbMove(id, way);
  else if (press.key === 'Enter' || press.key === ' ') _rbOpenToggle(id);
  else return;
  press.preventDefault();
  cardOf(id)?.querySelector<HTMLElement>('.rb-handle')?.focus();
}

export function _rbHide(id: string, hidden: boolean): void {
  editBlock(id, (block) => (block.hidden = hidden));
}

/** What a block or a row said can be brought back, as long as the builder holds its zone. */
function takeOut<Entry extends object>(listed: () => Entry[] | undefined, entry: Entry, what: string, isBlank: boolean): void {
  const { companyId, variant } = _roomState;
  const list = (): Entry[] | undefined => (_roomState.companyId === companyId && _roomState.variant === variant ? listed() : undefined);
  const at = list()?.indexOf(entry) ?? -1;
  list()?.splice(at, 1);
  _rbRender();
  if (!isBlank) offerBack(`${what} removed`, { list, at, entry, redrawn: _rbRender });
}

export function _rbDel(id: string): void {
  const block = _rbFind(id);
  if (block) takeOut(() => _roomBlocks, block, titleOf(block), isUnwritten(block));
}

export function _rbSetCol(id: string, col: '' | 'side'): void {
  editBlock(id, (block) => (col ? (block.col = col) : delete block.col));
}

export function _rbAudAll(id: string): void {
  editBlock(id, (block) => (block.audIds = []));
}

export function _rbAudSet(id: string, personId: string, isIn: boolean): void {
  editBlock(id, () => on._rbPick(id, 'audIds', personId, isIn));
}

/** Draws nothing, as the next does: that would take the caret from the box. */
export function _rbSet(id: string, name: string, given: string | boolean): void {
  const block = _rbFind(id);
  if (!block) return;
  block[name] = given;
  if (name === 'title') cardOf(id)?.querySelector('.rb-handle b')?.replaceChildren(titleOf(block));
}

export function _rbRow(id: string, index: number, name: string, given: string | boolean): void {
  const row = _rbFind(id)?.rows?.[index];
  if (row) row[name] = given;
}

/** The new row is written next, so the caret goes there. */
export function _rbRowAdd(id: string, row: BlockRow): void {
  editBlock(id, (block) => {
    const rows = (block.rows ??= []);
    // The latest news stands first.
    if (block.kind === 'updates') rows.unshift(row);
    else rows.push(row);
  });
  const drawn = [...(cardOf(id)?.querySelectorAll('.rb-row') ?? [])];
  drawn
    .at(_rbFind(id)?.kind === 'updates' ? 0 : -1)
    ?.querySelector<HTMLElement>('input, textarea, select')
    ?.focus();
}

export function _rbRowDel(id: string, index: number): void {
  const block = _rbFind(id);
  const row = block?.rows?.[index];
  if (row && block?.kind === 'bz_inspections') (block.brought ??= []).push(inspectionKey(row));
  if (row) takeOut(() => _rbFind(id)?.rows, row, 'Row', isUnwritten({ kind: '', rows: [row] }));
}
