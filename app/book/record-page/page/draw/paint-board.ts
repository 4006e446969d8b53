import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { SECTION_REGISTRY } from '#core/page/sections.ts';
import type { LayoutEntry } from '../../shared/layout.ts';
import { keepOpen } from '../around/tabs.ts';
import { drawMap } from '../band/band.ts';
import { markFieldSources } from '../sources/field-sources.ts';
import { type Board, isWaiting, type PlacedCard, type Sheet, writeBoard, writeCardAgain, writeSheet } from './body.ts';
import { keyOnPage } from './group-card.ts';
import { writeHead } from './head.ts';
import type { LoadingBoard } from './load-board.ts';
import { _edTabBadges, pageToShow } from './pages.ts';
import { paint, paintCard } from './paint.ts';
import { sectionsOf } from './which-cards.ts';

/** A record's page on screen, and where each of its cards was put. */
export interface Painting {
  place: HTMLElement;
  loading: LoadingBoard;
  placed: Map<LayoutEntry, PlacedCard>;
}

function boardOf({ place, loading: { state, layout, cards, loads, around }, placed }: Painting): Board {
  return {
    layout,
    cards,
    context: loads.context(),
    pending: loads.pending,
    around: state.mountEl ? around : [],
    active: pageToShow(place, state),
    placed: (card) => placed.set(card.entry, card),
  };
}

const dressOf =
  ({ loading }: Painting) =>
  (part: HTMLElement): void =>
    markFieldSources(part, loading.state.type);

/** What the cards with these keys do once their new elements stand in the page. */
function afterRender(place: HTMLElement, { cards, context, pending }: Board, drawn: ReadonlySet<string>): void {
  const fresh = cards.filter((card) => drawn.has(keyOnPage(card)));
  for (const type of sectionsOf(fresh.filter((card) => !isWaiting(card, pending)))) {
    try {
      SECTION_REGISTRY[type]?.afterRender?.(context, place);
    } catch (error) {
      console.error(`[page] the card ${type}:`, error);
    }
  }
}

/** Writes the whole page of a record, with what its cards have so far. */
export function paintBoard(place: HTMLElement, loading: LoadingBoard): Painting {
  const painting: Painting = { place, loading, placed: new Map() };
  const board = boardOf(painting);
  const drawn = paint(place, html`${writeHead(loading.state)}${writeBoard(board)}`, dressOf(painting), (page) => {
    keepOpen(place, page);
    _edTabBadges(page);
  });
  afterRender(place, board, drawn);
  drawMap(place);
  setTimeout(() => on._edPersistPlacementIfDirty());
  return painting;
}

/** The element that holds the cards of a sheet: its page, or the body of a record that has only one. */
function holderOf(place: HTMLElement, { page }: Sheet): HTMLElement | null {
  return place.querySelector(`.ed-page[data-page="${CSS.escape(page.id)}"]`) ?? place.querySelector('.ed-body');
}

/** Writes some cards where they stand. Where one comes or goes, its neighbours are laid out anew, and no others. */
export function paintCards(painting: Painting, cards: readonly PlacedCard[]): void {
  const { place } = painting;
  const board = boardOf(painting);
  const drawn = new Set<string>();
  const moved = new Set<Sheet>();
  for (const card of cards) {
    const key = keyOnPage(card.entry);
    const old = holderOf(place, card.sheet)?.querySelector<HTMLElement>(`.card[data-edkey="${CSS.escape(key)}"]`);
    const content = writeCardAgain(card, board);
    if (!content !== !old) moved.add(card.sheet);
    else if (content && old && paintCard(old, content, dressOf(painting))) drawn.add(key);
  }
  for (const sheet of moved) {
    const holder = holderOf(place, sheet);
    if (holder) for (const key of paint(holder, writeSheet(board, sheet), dressOf(painting))) drawn.add(key);
  }
  if (!drawn.size && !moved.size) return;
  _edTabBadges(place);
  afterRender(place, board, drawn);
}
