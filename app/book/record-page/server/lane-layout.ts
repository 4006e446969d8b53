import { heightOf, LM_COLS } from '../shared/grid.ts';
import { cardKey, firstPage, isPages, type LayoutEntry, type LayoutPage } from '../shared/layout.ts';
import { shippedLayout, shippedPages, type ShippedPage } from '../shared/shipped-layouts.ts';

/** A record's page in the arrangement that the product ships, with every card that was switched on before. */
export function laneLayout(type: string, existing: readonly LayoutEntry[]): LayoutEntry[] {
  const [lanes, ...tabs] = shippedPages[type] ?? [];
  if (!lanes || !existing.length) return shippedLayout(type) ?? [...existing];
  const pages = pagesOf(existing);
  const home = pages[0]!.id;
  const isHome = ({ page }: LayoutEntry): boolean => !page || page === home || !pages.some(({ id }) => id === page);
  const known = new Set(existing.filter((entry) => !isPages(entry)).map(cardKey));
  const added = Object.keys(lanes.cards)
    .filter((card) => !known.has(card))
    .map((card): LayoutEntry => ({ type: card, enabled: true }));
  const overview = inLanes(lanes, [...existing.filter((entry) => !isPages(entry) && isHome(entry)), ...added], home);
  const others = existing.filter((entry) => !isPages(entry) && !isHome(entry));
  const missing = tabs.filter((tab) => !pages.some((page) => isSamePage(page, tab)));
  const tabCards = missing.map((tab) => ({ tab, cards: asRows(tab, known) })).filter(({ cards }) => cards.length);
  const all = [{ id: home, label: lanes.label }, ...pages.slice(1), ...tabCards.map(({ tab: { id, label } }) => ({ id, label }))];
  return [...overview, ...others, ...tabCards.flatMap(({ cards }) => cards), { ...existing.find(isPages), type: '__pages', pages: all }];
}

/** The same for a shared view, which gets no card that its owner did not put there. */
export function roomLaneLayout(type: string, existing: readonly LayoutEntry[]): LayoutEntry[] {
  const [lanes] = shippedPages[type] ?? [];
  if (!lanes) return [...existing];
  const home = pagesOf(existing)[0]!.id;
  const isHome = (entry: LayoutEntry): boolean => !isPages(entry) && (!entry.page || entry.page === home);
  return [...inLanes(lanes, existing.filter(isHome), home), ...existing.filter((entry) => !isHome(entry))];
}

export function pagesOf(layout: readonly LayoutEntry[]): LayoutPage[] {
  const pages = layout.find(isPages)?.pages;
  return pages?.length ? pages : [firstPage];
}

export function isSamePage(page: LayoutPage, other: LayoutPage): boolean {
  return page.id === other.id || page.label.toLowerCase() === other.label.toLowerCase();
}

/** The lane's cards at their places; each other card that is on gets a full row below them. */
function inLanes({ cards: places }: ShippedPage, cards: readonly LayoutEntry[], page: string): LayoutEntry[] {
  let below = 1 + Math.max(...Object.values(places).map(([, y, , h]) => y + h - 1));
  return cards.map((card) => {
    const place = places[cardKey(card)];
    if (place) return { ...card, page, x: place[0], y: place[1], w: place[2], h: place[3] };
    if (!card.enabled) return { ...card, page };
    const row = { ...card, page, x: 1, y: below, w: LM_COLS, h: heightOf(card.h) };
    below += row.h;
    return row;
  });
}

/** The cards of a tab one below the other; those that stand elsewhere already are left there. */
function asRows({ id, cards }: ShippedPage, known: ReadonlySet<string>): LayoutEntry[] {
  const missing = Object.keys(cards).filter((card) => !known.has(card));
  return missing.map((type, at) => ({ type, enabled: true, page: id, x: 1, y: at + 1, w: LM_COLS, h: 1 }));
}
