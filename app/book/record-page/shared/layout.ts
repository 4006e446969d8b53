/** A page of a record, one tab each; the first is the home of every card that names none. */
export interface LayoutPage {
  id: string;
  label: string;
}
export interface Cell {
  x: number;
  y: number;
}

/** One card of a layout, or the one entry that lists the pages. Stored entries may lack any field but `type`. */
export interface LayoutEntry {
  /** The card's section, `group` for one that combines several, or `__pages` for the list of pages. */
  type: string;
  enabled?: boolean;
  /** The top left cell on the card's own page, from 1; absent or 0 while the card has no place yet. */
  x?: number;
  y?: number;
  /** Columns of twelve, all when absent; rows of 88 px, one when absent. */
  w?: number;
  h?: number;
  /** The card's own page, the first when absent. */
  page?: string;
  /** Pages on which the card shows as well, and its cells there. */
  alsoPages?: string[];
  pos?: { [page: string]: Cell };
  /** A signal that the record must give for the card to show, such as `address`. */
  when?: string;
  title?: string;
  accent?: string;
  collapsed?: boolean;
  /** It is all of its page, and can be neither folded nor made larger. */
  alone?: boolean;
  /** The height before the card was grown in place. */
  _hWas?: number;
  /** Of a combined card: its key, its sections and its usual title. */
  id?: string;
  tabs?: string[];
  label?: string;
  /** Of a card that the user wrote. */
  ccTitle?: string;
  ccKind?: 'blocks' | 'text';
  ccBlocks?: unknown[];
  /** Of the `__pages` entry. */
  pages?: LayoutPage[];
}

/** Whose arrangement it is: the record's own page, its shared view, or its page in life mode. */
export type LayoutScope = '' | 'room' | 'life';

export const firstPage: LayoutPage = { id: 'pg_main', label: 'Main' };

export function isPages(entry: LayoutEntry): boolean {
  return entry.type === '__pages';
}

/** Names a card on the page and in the editors: its section, or the id of a combined card. */
export function cardKey(entry: LayoutEntry): string {
  return entry.type === 'group' ? (entry.id ?? '') : entry.type;
}

export function cardsOf(layout: readonly LayoutEntry[]): LayoutEntry[] {
  return layout.filter((entry) => !isPages(entry));
}

/** What stands on the board; a card that was switched off keeps its place without taking it. */
export function isPlaced(entry: LayoutEntry): boolean {
  return !isPages(entry) && entry.enabled !== false;
}

/** Makes the layout's pages whole, in place, and gives them: at least one, and each card at home on one of them. */
export function _lmEnsurePages(layout: LayoutEntry[]): LayoutPage[] {
  let entry = layout.find(isPages);
  if (!entry) layout.push((entry = { type: '__pages' }));
  if (!Array.isArray(entry.pages) || !entry.pages.length) entry.pages = [{ ...firstPage }];
  const { pages } = entry;
  const known = new Set(pages.map(({ id }) => id));
  for (const card of cardsOf(layout)) if (!card.page || !known.has(card.page)) card.page = pages[0]!.id;
  return pages;
}
