// A share is laid out like the record's own page until somebody arranges it.
import { ask } from '#core/page/ask.ts';
import { isDoubleClick } from '#core/page/double-click.ts';
import { on, wrap } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { SECTION_REGISTRY } from '#core/page/sections.ts';
import { _lmRect } from '#book/record-page/shared/grid.ts';
import { firstPage, type LayoutEntry } from '#book/record-page/shared/layout.ts';
import { followLayout, layoutFollows } from '../../shared/view-routes.ts';
import { isDrawable } from './section-body.ts';

/** Cards that are never a share's. */
export const _ROOM_HIDDEN_CARDS: ReadonlySet<string> = new Set(['todos', 'shared_with']);
const following = new Map<string, boolean>();

export function _zvRoomFollowing(type = 'company'): boolean {
  return following.get(type) === true;
}

export function _zvRoomCan(cardType: string): boolean {
  if (['account', 'contacts', 'chat'].includes(cardType)) return true;
  return !_ROOM_HIDDEN_CARDS.has(cardType) && Object.hasOwn(SECTION_REGISTRY, cardType) && isDrawable(cardType);
}

const isShown = (entry: LayoutEntry): boolean => Boolean(entry?.type) && entry.enabled !== false;

/** The pages of a layout one below the other, so that none of the cards is out of reach. */
export function _zvRoomOnePage(entries: LayoutEntry[], firstId: string): LayoutEntry[] {
  const pages = new Map<string, LayoutEntry[]>([[firstId, []], ...Map.groupBy(entries.filter(isShown), ({ page }) => page || firstId)]);
  let above = 0;
  const stacked = [...pages.values()].flatMap((cards) => {
    const top = Math.min(...cards.map((card) => _lmRect(card).y));
    const moved = cards.map((card) => ({
      ...card,
      page: firstPage.id,
      alsoPages: [],
      x: _lmRect(card).x,
      y: _lmRect(card).y - top + 1 + above,
    }));
    above = Math.max(above, ...moved.map((card) => _lmRect(card).y2 - 1));
    return moved;
  });
  return [...stacked, ...entries.filter((entry) => !isShown(entry))];
}

export function firstPageOf(layout: LayoutEntry[]): string {
  const page: { id?: string; key?: string } | undefined = layout.find((entry) => entry?.type === '__pages' && entry.pages?.length)
    ?.pages?.[0];
  return page?.id || page?.key || '';
}

export function _zvRoomDrawable(layout: LayoutEntry[]): LayoutEntry[] {
  if (!Array.isArray(layout)) return layout;
  const kept = layout.flatMap((entry) => {
    if (entry?.type === '__pages') return [];
    if (!isShown(entry)) return [entry];
    if (entry.type !== 'group') return _zvRoomCan(entry.type) ? [entry] : [];
    const tabs = entry.tabs?.filter(_zvRoomCan) ?? [];
    return tabs.length ? [{ ...entry, tabs }] : [];
  });
  return _zvRoomOnePage(kept, firstPageOf(layout));
}

const follows = html`<span id="zvRoomFollow" class="muted" title="This share follows your account page: change the layout there and it changes here. Arrange the share itself to give it a layout of its own.">Laid out like your account page</span>`;
const match = 'Match my account page';
const matchTip =
  'This share has its own arrangement. Press to drop it and lay the share out like your account page; it follows your account page from then on.';

/** It takes two presses, for the arrangement is lost. */
function matchOnSecondPress(mark: HTMLButtonElement, type: string, redraw: () => Promise<void>): void {
  let armed = false;
  let disarm: ReturnType<typeof setTimeout> | undefined;
  const arm = (isArmed: boolean): void => {
    armed = isArmed;
    mark.textContent = armed ? 'Press again to match' : match;
  };
  mark.addEventListener('click', async () => {
    if (armed && isDoubleClick()) return;
    clearTimeout(disarm);
    if (!armed) {
      disarm = setTimeout(arm, 5000, false);
      return arm(true);
    }
    Object.assign(mark, { disabled: true, textContent: 'Matching…' });
    if ((await ask(followLayout, { type })).ok) return redraw();
    Object.assign(mark, { disabled: false, textContent: 'Could not match' });
  });
}

/** Says beside the layout button whose arrangement the share has. */
export function placeFollowMark(roomId: string, type: string, mount: HTMLElement): void {
  document.getElementById('zvRoomFollow')?.remove();
  const own = button({ label: match, small: true, more: { id: 'zvRoomFollow', title: matchTip } });
  mount.querySelector('#saLayoutBtn')?.insertAdjacentHTML('afterend', (_zvRoomFollowing(type) ? follows : own).text);
  const mark = mount.querySelector<HTMLButtonElement>('button#zvRoomFollow');
  if (mark) matchOnSecondPress(mark, type, () => on.loadSharedRoom(roomId, mount));
}

wrap('loadEntityLayout', 'shares that follow', (load) => async (given, scope) => {
  if (scope !== 'room') return load(given, scope);
  const type = given || 'company';
  const answer = await ask(layoutFollows, { type });
  following.set(type, answer.ok === true && answer.following);
  const layout = await load(given, scope);
  return _zvRoomFollowing(type) ? _zvRoomDrawable(layout) : layout;
});
