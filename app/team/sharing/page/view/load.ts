import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { empty } from '#core/page/kit.ts';
import { _lmRect } from '#book/record-page/shared/grid.ts';
import { _lmEnsurePages, firstPage, type LayoutEntry } from '#book/record-page/shared/layout.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import type { SharedRoom } from '../../shared/share-routes.ts';
import { _roomContextHtml, roomBar } from '../accounts/frame.ts';
import { _roomLifecycleTypes, _roomLoadCardData } from './card-data.ts';
import { cardContext, contextOf } from './context.ts';
import { isDrawable } from './section-body.ts';

/** The place in which a shared view is drawn. */
export function _roomMountFor(roomId: string): HTMLElement | null {
  return document.querySelector(`[data-roomfill="${CSS.escape(roomId)}"]`);
}

function drawable(entry: LayoutEntry): LayoutEntry[] {
  if (entry.enabled !== true) return [];
  if (entry.type !== 'group') return isDrawable(entry.type) ? [entry] : [];
  const tabs = entry.tabs?.filter(isDrawable) ?? [];
  return tabs.length ? [{ ...entry, tabs }] : [];
}

/** The cards that a shared view can draw, the pages of the layout one below the other. */
function onOnePage(layout: LayoutEntry[]): LayoutEntry[] {
  let above = 0;
  return _lmEnsurePages(layout).flatMap(({ id }) => {
    const cards = layout.filter(({ page }) => page === id).flatMap(drawable);
    const placed = cards.map((card) => ({ ...card, page: firstPage.id, alsoPages: [], x: _lmRect(card).x, y: _lmRect(card).y + above }));
    above = Math.max(above, ...placed.map((card) => _lmRect(card).y2 - 1));
    return placed;
  });
}

/** Draws a shared view as it is stored now. The page's buttons act on it from then on. */
export async function loadSharedRoom(roomId: string, mount: HTMLElement | null = _roomMountFor(roomId)): Promise<void> {
  if (!mount) return;
  const answer = await ask(oneRecord, { type: 'shared_room', id: roomId });
  if (!answer.ok) return void (mount.innerHTML = empty({ text: answer.error, alert: true }).text);
  const room = answer.record as SharedRoom;
  const type = room.rootType || 'company';
  const layout = onOnePage(await on.loadEntityLayout(type, 'room'));
  const context = contextOf(room);
  await _roomLoadCardData(room, context, _roomLifecycleTypes(layout));
  // Somebody went back to the record meanwhile, whose page keeps its buttons.
  if (!mount.isConnected || mount.closest('[hidden]')) return;
  on._entityDetailState = { type, id: roomId, roomId, scope: 'room', record: { ...room }, layout, mountEl: mount };
  mount.innerHTML = html`${roomBar(room)}${on._edViewBoard(layout, cardContext(context))}${_roomContextHtml(room, context.nodes)}`.text;
}
