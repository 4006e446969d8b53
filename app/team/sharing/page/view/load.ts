import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { empty, tryAgain } from '#core/page/kit.ts';
import { readRoom, type SharedRoom } from '../../shared/share-routes.ts';
import { _roomContextHtml, roomBar } from '../accounts/frame.ts';
import { _roomLifecycleTypes, _roomLoadCardData } from './card-data.ts';
import { cardContext, contextOf } from './context.ts';
import { _zvRoomOnePage, firstPageOf, placeFollowMark } from './follow.ts';
import { _ensureMyIdentity, isSender } from './identity.ts';
import { _portalRender, isPortal, sellersPortal } from './portal.ts';
import { roomTools } from './tools.ts';

/** The place in which a shared view shows. One that is out of sight is drawn when it is opened again. */
export function _roomMountFor(roomId: string): HTMLElement | null {
  const places = [...document.querySelectorAll<HTMLElement>(`[data-roomfill="${CSS.escape(roomId)}"]`)];
  return places.find((place) => place.checkVisibility()) ?? null;
}

/** Draws a shared view as it is stored now. The page's buttons act on it from then on. */
export async function loadSharedRoom(roomId: string, mount: HTMLElement | null = _roomMountFor(roomId)): Promise<void> {
  if (!mount) return;
  const [answer] = await Promise.all([ask(readRoom, { roomId }), _ensureMyIdentity()]);
  if (!answer.ok) {
    // A share that has ended does not come back by asking again.
    const action = 'gone' in answer ? undefined : tryAgain(call('loadSharedRoom', roomId));
    return void (mount.innerHTML = empty({ text: answer.error, action, alert: true }).text);
  }
  const room: SharedRoom = { ...answer.room, nodes: answer.nodes };
  const context = contextOf(room);
  if (isPortal(room)) {
    if (isSender(room)) mount.innerHTML = sellersPortal(context).text;
    else _portalRender(room, context.nodes, context.shared, context.prov, mount, 'live');
    return mount.insertAdjacentHTML('afterbegin', roomBar(room, false).text);
  }
  const type = room.rootType || 'company';
  const loaded = await on.loadEntityLayout(type, 'room');
  const cards = loaded.filter((entry) => entry.type !== '__pages');
  const layout = _zvRoomOnePage(cards, firstPageOf(loaded));
  await _roomLoadCardData(room, context, _roomLifecycleTypes(layout));
  // Somebody went back to the record or to another page meanwhile, whose buttons act on what stands there.
  if (!mount.checkVisibility()) return;
  on._entityDetailState = { type, id: roomId, roomId, scope: 'room', record: { ...room }, layout, mountEl: mount };
  const board = on._edViewBoard(layout, cardContext(context));
  on._edPaintView(mount, html`${roomBar(room)}${roomTools(context)}${board}${_roomContextHtml(room, context.nodes)}`);
  placeFollowMark(roomId, type, mount);
}

/** Shows what others changed in the view that is on screen, unless the user is writing in it or arranging it. */
export async function refreshOpenRoom(): Promise<void> {
  const mount = [...document.querySelectorAll<HTMLElement>('[data-roomfill]')].find((place) => place.checkVisibility());
  if (!mount || on._edInlineEdit) return;
  const fields = [...mount.querySelectorAll<HTMLInputElement>('textarea, input:not([type=checkbox])')];
  const focused = fields.find((one) => one === document.activeElement);
  // Who has just sent a message is still in its box, which keeps what is typed through a redraw.
  const talks = focused?.id.startsWith('teamChatInput_') === true;
  // What was left in a box earlier is drawn with it again.
  if (fields.some((one) => one.value !== one.defaultValue || one.disabled) || (focused && !talks)) return;
  await on.loadSharedRoom(mount.dataset['roomfill'] ?? '', mount);
  if (!focused || document.activeElement !== document.body) return;
  const box = mount.querySelector<HTMLInputElement>(`#${CSS.escape(focused.id)}`);
  box?.focus();
  box?.setSelectionRange(box.value.length, box.value.length);
}

/** Opens the account of an organization that waits to be accepted. */
export async function _saOpenPending(roomId: string): Promise<void> {
  try {
    if (roomId) await on._saOpenRoom(roomId);
  } catch (error) {
    console.warn(`[shares] could not open pending room ${roomId}: ${(error as Error).message}`);
  }
}
