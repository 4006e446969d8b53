import { on } from '#core/page/handlers.ts';
import { _lmFits, _lmRect, _lmSetPos, LM_COLS, peersOf, widthOf } from '../../shared/grid.ts';
import { cardKey, isPages, type LayoutEntry } from '../../shared/layout.ts';
import { _lmClampWidth, _lmEnsureXY, _lmPushDown, _lmSettleUp } from '../../shared/placing.ts';
import { showArranged } from '../draw/render.ts';
import type { PageState } from '../page-state.ts';

/** The card of that key on the open page. */
export function findCard(key: string): LayoutEntry | undefined {
  return on._entityDetailState?.layout?.find((entry) => !isPages(entry) && cardKey(entry) === key);
}

/** Shows what was changed at once, stores it, and reads the page again when it is stored. */
export async function keepArranged(): Promise<void> {
  showArranged();
  if (await on._edSaveLayoutNow()) await on._entityDetailRefresh();
  else showArranged();
}

/** The cards that a card must not cover. A shared view draws only some of them, and the others leave no holes in it. */
export function _edPeersFor(state: PageState, sec: LayoutEntry, grid?: Element | null): LayoutEntry[] {
  const peers = peersOf(state.layout ?? [], sec);
  if (state.scope !== 'room' || !grid) return peers;
  const drawn = new Set([...grid.querySelectorAll<HTMLElement>('[data-edkey]')].map(({ dataset }) => dataset['edkey']));
  return peers.filter((other) => other === sec || drawn.has(cardKey(other)));
}

function gridOf(pageId: string): Element | null {
  const root = on._entityDetailState?.mountEl ?? document;
  return root.querySelector(pageId ? `.edGridPage[data-edpageid="${CSS.escape(pageId)}"]` : '#edGrid');
}

/** Puts a card at a cell of a page; where it would cover another it goes back, and nothing is stored. */
export async function _edPlaceCard(key: string, pageId: string | undefined, x: number, y: number, gridEl?: Element | null): Promise<void> {
  const state = on._entityDetailState;
  const entry = findCard(key);
  if (!state || !entry) return;
  const page = pageId || entry.page || '';
  const moved = { ...entry, ...(page && { page }) };
  const peers = _edPeersFor(state, moved, gridEl ?? gridOf(page)).filter((other) => other !== entry);
  const column = Math.max(1, Math.min(x, LM_COLS + 1 - widthOf(entry.w)));
  const row = Math.max(1, y);
  const isThere = entry.page === page && entry.x === column && entry.y === row;
  if (isThere || !_lmFits(peers, moved, page, column, row, entry.w, entry.h)) return showArranged();
  if (page && entry.page !== page) Object.assign(entry, { page, alsoPages: [] });
  _lmSetPos(entry, page, column, row);
  await keepArranged();
}

/** Moves a card in front of another, on whose page it then lives. */
export async function _edMoveCard(srcKey: string, tgtKey: string): Promise<void> {
  const layout = on._entityDetailState?.layout;
  const [entry, target] = [findCard(srcKey), findCard(tgtKey)];
  if (!layout || !entry || !target || entry === target) return;
  if (target.page) entry.page = target.page;
  entry.alsoPages = [];
  layout.splice(layout.indexOf(entry), 1);
  layout.splice(layout.indexOf(target), 0, entry);
  await keepArranged();
}

export async function _edMoveCardToPage(key: string, pageId: string): Promise<void> {
  const layout = on._entityDetailState?.layout;
  const entry = findCard(key);
  if (!layout || !entry || !pageId) return;
  // Its old cell may be taken there: it goes below the cards of its new page.
  if (entry.page !== pageId) Object.assign(entry, { x: 0, y: 0 });
  Object.assign(entry, { page: pageId, alsoPages: [] });
  layout.push(...layout.splice(layout.indexOf(entry), 1));
  await keepArranged();
}

/** Takes a card off the record's pages; it keeps its place and can be switched on again. */
export async function _edRemoveCard(key: string): Promise<void> {
  const layout = on._entityDetailState?.layout;
  if (!layout || !findCard(key)) return;
  for (const entry of layout.filter((one) => !isPages(one) && cardKey(one) === key)) {
    if (entry.type === 'group') layout.splice(layout.indexOf(entry), 1);
    else entry.enabled = false;
  }
  await keepArranged();
}

/** Gives a card a size. It takes the room it needs from the cards below it, never from one beside it. */
export function resize(peers: readonly LayoutEntry[], entry: LayoutEntry, size: { w?: number; h?: number }): void {
  const page = entry.page ?? '';
  _lmEnsureXY(peers, page);
  const w = _lmClampWidth(peers, entry, page, size.w ?? _lmRect(entry).w);
  Object.assign(entry, { w, h: size.h ?? _lmRect(entry).h });
  _lmPushDown(peers, entry, page);
  _lmSettleUp(peers, page);
}

export async function resizeCard(key: string, size: { w?: number; h?: number }): Promise<void> {
  const state = on._entityDetailState;
  const entry = findCard(key);
  if (!state || !entry) return;
  resize(_edPeersFor(state, entry), entry, size);
  await keepArranged();
}
