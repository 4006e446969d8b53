import { on } from '#core/page/handlers.ts';
import type { LayoutEntry } from '../../shared/layout.ts';
import { isWaiting } from './body.ts';
import type { LoadingBoard } from './load-board.ts';
import { activePage, measure } from './pages.ts';
import { paintBoard, paintCards } from './paint-board.ts';
import { sectionsOf } from './which-cards.ts';

/** How long a page that was just opened waits for all of its cards before it shows those that are there. */
const patience = 150;

const openings = new WeakMap<HTMLElement, object>();

/**
 * Marks a place as busy and keeps its cards from view, so that nobody sees them move into place. They show when patience
 * ends or the returned function is called, unless another record has been opened there since.
 */
function veil(place: HTMLElement): () => void {
  const own = {};
  const isOwn = (): boolean => openings.get(place) === own;
  openings.set(place, own);
  place.classList.add('veiled');
  place.ariaBusy = 'true';
  setTimeout(() => isOwn() && place.classList.remove('veiled'), patience);
  return () => {
    if (!isOwn()) return;
    place.classList.remove('veiled');
    place.ariaBusy = null;
  };
}

/** A page that has come before its data, and takes its cards one by one. */
function makeFilling(place: HTMLElement, loading: LoadingBoard, isWanted: () => boolean) {
  const { loads } = loading;
  const hasData = (card: LayoutEntry): boolean => !isWaiting(card, loads.pending);
  const undrawn = new Set(loading.cards.filter((card) => !hasData(card)));
  let tabs = loading.around.length;
  let measuring: Promise<void> | undefined;
  let painting = paintBoard(place, loading);

  function draw(cards: readonly LayoutEntry[]): void {
    const placed = cards.flatMap((card) => painting.placed.get(card) ?? []);
    if (on._edInlineEdit || loading.around.length !== tabs) painting = paintBoard(place, loading);
    else paintCards(painting, placed);
    tabs = loading.around.length;
    for (const card of cards) undrawn.delete(card);
    // Answers that are there already come first: to lay out several cards at once is less work.
    measuring ??= scheduler.postTask(() => ((measuring = undefined), measure(place)), { priority: 'background' });
  }

  return {
    draw,
    isOnOpenTab: (card: LayoutEntry): boolean => [undefined, painting.placed.get(card)?.sheet.page.id].includes(activePage(place)),
    /** Draws the cards that fit, each when it has its data. False when nobody wants the page any more. */
    async fill(fits: (card: LayoutEntry) => boolean): Promise<boolean> {
      while (isWanted()) {
        draw([...undrawn].filter(fits).filter(hasData));
        if (![...undrawn].some(fits)) return true;
        await loads.next();
      }
      return false;
    },
  };
}

/**
 * Draws a page that was just opened, each card as soon as its data is there: so the browser does its share while the
 * server does its own. The cards behind other tabs follow when the open one stands.
 */
export async function fillBoard(place: HTMLElement, loading: LoadingBoard, isWanted: () => boolean): Promise<void> {
  const show = veil(place);
  const { draw, fill, isOnOpenTab } = makeFilling(place, loading, isWanted);
  const isShown = await fill(isOnOpenTab).finally(show);
  if (isShown) measure(place);
  await new Promise((next) => setTimeout(next));
  if (!(await fill(() => true))) return;
  await loading.allLoaded();
  if (isWanted()) draw(loading.cards.filter((card) => !sectionsOf([card]).every(loading.loads.standsAlone)));
}
