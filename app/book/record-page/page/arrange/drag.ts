import { followDrag } from '#core/page/follow-drag.ts';
import { on } from '#core/page/handlers.ts';
import { _lmFits, _lmRect, LM_COLS } from '../../shared/grid.ts';
import { showArranged } from '../draw/render.ts';
import { _edPeersFor, findCard, resizeCard } from './edits.ts';

const gap = 12;
const rowPitch = 88;
const highest = 24;

interface Target {
  grid: HTMLElement;
  pageId: string;
  x: number;
  y: number;
}

/** The cell of a grid whose corner is nearest to a card's. */
function cellUnder(grid: HTMLElement, card: DOMRect, columns: number): Target {
  const box = grid.getBoundingClientRect();
  const x = Math.round((card.left - box.left) / ((box.width + gap) / LM_COLS)) + 1;
  const y = Math.round((card.top - box.top) / rowPitch) + 1;
  return { grid, pageId: grid.dataset['edpageid'] ?? '', x: Math.max(1, Math.min(x, LM_COLS + 1 - columns)), y: Math.max(1, y) };
}

/** The outline of the place where the card would land. */
function showTarget(mark: HTMLElement, key: string, target: Target | undefined): void {
  const entry = findCard(key);
  const state = on._entityDetailState;
  if (!target || !entry || !state) return mark.remove();
  const { w, h } = _lmRect(entry);
  const there = { ...entry, page: target.pageId };
  const peers = _edPeersFor(state, there, target.grid).filter((other) => other !== entry);
  mark.className = _lmFits(peers, there, target.pageId, target.x, target.y, w, h) ? 'landing' : 'landing taken';
  mark.style.gridArea = `${target.y}/${target.x}/span ${h}/span ${w}`;
  if (mark.parentElement !== target.grid) target.grid.append(mark);
}

function drop(key: string, target: Target | undefined, under: Element | null): void {
  const header = under?.closest<HTMLElement>('[data-edpagehdr]');
  const other = under?.closest<HTMLElement>('.card.arrange');
  if (header) void on._edMoveCardToPage(key, header.dataset['edpagehdr'] ?? '');
  else if (other && target && target.pageId !== findCard(key)?.page) void on._edMoveCard(key, other.dataset['edkey'] ?? '');
  else if (target) void on._edPlaceCard(key, target.pageId, target.x, target.y, target.grid);
  else showArranged();
}

/** Scrolls the page while something is held near its upper or lower edge. */
function edgeScroll(scroller: HTMLElement, scrolled: () => void): { near(y: number): void; stop(): void } {
  const edge = 56;
  const step = 14;
  let by = 0;
  let frame = 0;
  const turn = (): void => {
    const before = scroller.scrollTop;
    scroller.scrollTop += by;
    if (scroller.scrollTop !== before) scrolled();
    frame = by ? requestAnimationFrame(turn) : 0;
  };
  return {
    near(y) {
      const { top, bottom } = scroller.getBoundingClientRect();
      by = y < top + edge ? -step : y > bottom - edge ? step : 0;
      if (by && !frame) frame = requestAnimationFrame(turn);
    },
    stop: () => cancelAnimationFrame(frame),
  };
}

/** Gives a function that puts a card back to where and as it stands now: a drop that changes nothing draws nothing anew. */
function rememberLook(card: HTMLElement): () => void {
  const { className, style } = card;
  const before = style.cssText;
  return () => Object.assign(card, { className }) && void (style.cssText = before);
}

/** Drags a card by its head to a free cell, onto the head of a page, or in front of a card of another page. */
export function _edTake(press: PointerEvent, key: string): void {
  const pressed = press.target as Element;
  const mover = pressed.closest<HTMLElement>('[data-edmove]');
  const card = pressed.closest<HTMLElement>('.card');
  const scroller = on._entityDetailState?.mountEl;
  if (!card || !scroller || press.button !== 0 || (pressed.closest('button') && !mover && !pressed.closest('.take'))) return;
  const from = scroller.scrollTop;
  const putBack = rememberLook(card);
  const mark = document.createElement('div');
  const columns = Number(card.dataset['edw']);
  const held = { x: 0, y: 0 };
  let target: Target | undefined;
  let under: Element | null = null;
  let moved = false;
  const place = (): void => {
    card.style.translate = `${held.x}px ${held.y + scroller.scrollTop - from}px`;
    under = document.elementFromPoint(press.clientX + held.x, press.clientY + held.y);
    const grid = under?.closest<HTMLElement>('.arranging');
    target = grid ? cellUnder(grid, card.getBoundingClientRect(), columns) : undefined;
    for (const header of document.querySelectorAll('[data-edpagehdr]')) header.classList.toggle('is-over', header.contains(under));
    showTarget(mark, key, target);
  };
  const edges = edgeScroll(scroller, place);
  followDrag(press, {
    cursor: 'grabbing',
    move(x, y) {
      moved ||= Math.hypot(x, y) > 4;
      if (!moved) return;
      card.classList.add('held');
      Object.assign(held, { x, y });
      place();
      edges.near(press.clientY + y);
    },
    end(isDropped) {
      edges.stop();
      mark.remove();
      putBack();
      if (!isDropped) showArranged();
      else if (moved) drop(key, target, under);
      // A menu that opens while the press still ends would be closed by it.
      else if (mover) setTimeout(() => on._edMoveMenu(mover, key));
    },
  });
}

/** Pulls a card by its corner. Each cell that the pointer has entered counts. */
export function _edPull(press: PointerEvent, key: string): void {
  const card = (press.target as Element).closest<HTMLElement>('.card');
  const grid = card?.parentElement;
  if (!card || !grid) return;
  const { left, top } = card.getBoundingClientRect();
  const columnPitch = (grid.getBoundingClientRect().width + gap) / LM_COLS;
  const { x: column } = _lmRect(findCard(key) ?? { type: key });
  const before = { w: Number(card.dataset['edw']), h: Number(card.dataset['edh']) };
  const size = { ...before };
  const putBack = rememberLook(card);
  const figure = card.querySelector('header .num');
  const measured = figure?.textContent ?? '';
  card.classList.add('sizing');
  followDrag(press, {
    cursor: 'nwse-resize',
    move(x, y) {
      size.w = Math.max(1, Math.min(LM_COLS + 1 - column, Math.ceil((press.clientX + x - left) / columnPitch)));
      size.h = Math.max(1, Math.min(highest, Math.ceil((press.clientY + y - top) / rowPitch)));
      card.style.gridColumnEnd = `span ${size.w}`;
      card.style.gridRowEnd = `span ${size.h}`;
      if (figure) figure.textContent = `${size.w}×${size.h}`;
    },
    end() {
      putBack();
      if (figure) figure.textContent = measured;
      // What is stored for a shared view ends its following the record's own page.
      if (size.w !== before.w || size.h !== before.h) void resizeCard(key, size);
    },
  });
}
