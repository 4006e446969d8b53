import { html } from '#core/page/html.ts';
import { iconButton, openDialog, placeNote, wayOf } from '#core/page/kit.ts';
import type { SummaryCard } from '../../shared/summary-page.ts';
import { _spRenderPage } from './pages.ts';
import { _spActivePage, _spCardH, _spSavePage, _spSpan } from './state.ts';

/** The tile that is being dragged. */
let dragged: number | undefined;

/** Opens the page's cards as tiles, to be sized by their buttons and ordered by dragging or with the keys. */
export function _spLayoutMgr(): void {
  if (!_spActivePage()) return;
  const body = html`<p class="hint">Drag a card to its place, or press Alt with ↑ or ↓ on it. The buttons change its width and height.</p><div id="spLmGrid" class="ed-grid"></div>`;
  openDialog({ id: 'spLayoutMgr', title: 'Customize layout', width: 760, body, closed: _spRenderPage });
  _spLmRender();
}

const steps = {
  wdec: ['Narrower', 'left'],
  winc: ['Wider', 'right'],
  hdec: ['Lower', 'up'],
  hinc: ['Higher', 'down'],
} as const;

export function _spLmRender(): void {
  const grid = document.getElementById('spLmGrid');
  if (!grid) return;
  const tile = (
    card: SummaryCard,
    at: number,
    { length }: readonly SummaryCard[],
  ): unknown => html`<div class="sp-lm-tile" draggable="true" tabindex="0" role="group" aria-label="${card.title || 'Query'}" aria-description="${placeNote(at, length)}" data-i="${at}" style="grid-column:span ${_spSpan(card.w)}">
    <span class="cut">${card.title || 'Query'}</span><span class="num muted">${_spSpan(card.w)} × ${_spCardH(card)}</span>
    <span class="sp-lm-acts">${Object.entries(steps).map(([act, [label, icon]]) =>
      iconButton({ label, icon, small: true, more: { class: 'btn icon small sp-lm-b', 'data-i': at, 'data-act': act } }),
    )}</span>
  </div>`;
  grid.innerHTML = html`${_spActivePage()?.cards.map(tile)}`.text;
  _spLmBind();
}

function resize(card: SummaryCard, act: string): void {
  const [width, height] = [_spSpan(card.w), _spCardH(card)];
  if (act.startsWith('w')) card.w = Math.max(2, Math.min(12, width + (act === 'winc' ? 1 : -1)));
  else card.h = Math.max(1, Math.min(8, height + (act === 'hinc' ? 1 : -1)));
}

export function _spLmBind(): void {
  for (const control of document.querySelectorAll<HTMLElement>('#spLmGrid .sp-lm-b'))
    control.onclick = (press) => {
      press.stopPropagation();
      const { i, act = '' } = control.dataset;
      const card = _spActivePage()?.cards[Number(i)];
      if (!card) return;
      resize(card, act);
      void _spSavePage();
      _spLmRender();
      document.querySelector<HTMLElement>(`#spLmGrid [data-i="${i}"][data-act="${act}"]`)?.focus();
    };
  for (const tile of document.querySelectorAll<HTMLElement>('#spLmGrid .sp-lm-tile')) {
    const at = Number(tile.dataset['i']);
    tile.onkeydown = (press) => {
      const way = wayOf(press);
      if (!way) return;
      press.preventDefault();
      _spLmReorder(at, at + way);
      document.querySelector<HTMLElement>(`#spLmGrid .sp-lm-tile[data-i="${at + way}"]`)?.focus();
    };
    tile.ondragstart = () => {
      dragged = at;
      setTimeout(() => (tile.style.opacity = '0.35'));
    };
    tile.ondragend = () => {
      tile.style.opacity = '';
      dragged = undefined;
    };
    tile.ondragover = (drag) => drag.preventDefault();
    tile.ondrop = (drop) => {
      drop.preventDefault();
      _spLmReorder(dragged, at);
    };
  }
}

/** Takes a card out of its place and puts it back in at another. */
export function _spLmReorder(from: number | undefined, to: number): void {
  const cards = _spActivePage()?.cards;
  if (!cards || from === undefined || from === to || !cards[from] || !cards[to]) return;
  cards.splice(to, 0, ...cards.splice(from, 1));
  dragged = undefined;
  void _spSavePage();
  _spLmRender();
}
