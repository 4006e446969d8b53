// A card of the dashboard that shows the conversation of one room.
import { ask } from '#core/page/ask.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, field, iconButton } from '#core/page/kit.ts';
import { linked } from '#core/page/linked.ts';
import { panelOf } from '#core/page/panels.ts';
import { isMine, type ChatMessage, type Me } from '#ai/chat/shared/conversations.ts';
import { isStopped } from '../../shared/room-rules.ts';
import { roomChat, sharedRooms } from '../../shared/share-routes.ts';
import { accountName, box, say } from '../pieces.ts';
import { _roomCloseMini, _roomMiniModal } from './mini-modal.ts';
import { authorOf, noMessages, sendTyped, wordsOf } from './team-chat.ts';

interface Container extends HTMLElement {
  _rcRoom?: string;
  _rcKind?: string;
  _rcLastCount?: number;
  reload?: ReturnType<typeof setInterval>;
  flash?: ReturnType<typeof setTimeout>;
}
const containerOf = (id: string): Container | null => document.getElementById(id);

/** The body of a pinned card; it starts by itself once it stands in the page. */
export function _rcCardHtml(
  cardId: string,
  bound: { roomId?: string | undefined; roomTitle?: string | undefined; roomKind?: string | undefined },
): Html {
  const id = `rc_${cardId}`;
  const data = { 'data-bound-room': bound.roomId, 'data-bound-title': bound.roomTitle, 'data-bound-kind': bound.roomKind };
  setTimeout(() => containerOf(id)?.reload ?? _rcInit(id));
  return html`<div${attributes({ id, class: 'room-card', 'data-pinned': cardId, ...data })}></div>`;
}

export function _rcInit(id: string): void {
  const container = containerOf(id);
  if (!container) return;
  const { boundRoom, boundTitle = '', boundKind = 'room' } = container.dataset;
  const pick = call('_rcPick', id);
  clearInterval(container.reload);
  Object.assign(container, { _rcRoom: boundRoom, _rcKind: boundKind, _rcLastCount: undefined });
  if (!boundRoom) return void (container.innerHTML = button({ label: 'Choose a room', kind: 'line', small: true, press: pick }).text);
  const more = { id: `${id}_inp`, placeholder: 'Write a message', onkeydown: call('_roomEnterSends', event, element) };
  container.innerHTML =
    html`<div class="room-line">${button({ label: boundTitle, small: true, press: pick, more: { title: 'Choose another room' } })}
      <span class="grow"></span>${iconButton({ label: 'Open the chat', icon: 'next', small: true, press: call('_rcOpen', id) })}</div>
    <div class="room-talk" id="${id}_msgs"></div>
    <div class="room-line">${field({ label: 'Message', bare: true, more })}${button({ label: 'Send', small: true, press: call('_rcSend', id) })}</div>`.text;
  container.reload = setInterval(() => {
    if (!container.isConnected) clearInterval(container.reload);
    else if (container.checkVisibility()) void _rcLoad(id);
  }, 8000);
  void _rcLoad(id);
}

export async function _rcPick(id: string): Promise<void> {
  const answer = await ask(sharedRooms, {});
  if (!answer.ok) return say('error', 'The rooms could not be read', answer.error);
  const rows = answer.rooms
    .filter((room) => !isStopped(room) && !room.draft)
    .map((room) => {
      const more = { 'data-id': room.id, 'data-title': accountName(room), 'data-kind': room.rootType === 'team' ? 'team' : 'room' };
      return button({ label: accountName(room), press: call('_rcBind', id, element), more });
    });
  _roomMiniModal('Choose a room', rows.length ? html`<div class="room-fields">${rows}</div>` : empty({ text: 'Nothing is shared yet.' }));
}

export async function _rcBind(id: string, picked: HTMLElement): Promise<void> {
  const { id: roomId, title: roomTitle, kind: roomKind } = picked.dataset;
  const data = containerOf(id)?.dataset ?? {};
  Object.assign(data, { boundRoom: roomId, boundTitle: roomTitle, boundKind: roomKind });
  _roomCloseMini();
  _rcInit(id);
  if (data['pinned']) await on._dashSaveCardData(data['pinned'], { roomId, roomTitle, roomKind });
}

export function _rcRenderMsgs(id: string, messages: ChatMessage[], me: Me): void {
  const list = document.getElementById(`${id}_msgs`);
  if (!list) return;
  const lines = messages
    .slice(-14)
    .map((one) => html`<p><b class="${isMine(one, me) && 'own'}">${authorOf(one, me)}:</b> ${linked(wordsOf(one))}</p>`);
  list.innerHTML = html`${lines.length ? lines : noMessages}`.text;
  list.scrollTo(0, list.scrollHeight);
}

export async function _rcLoad(id: string): Promise<void> {
  const container = containerOf(id);
  const roomId = container?._rcRoom;
  if (!roomId) return;
  const answer = await ask(roomChat, { roomId });
  if (!answer.ok || container._rcRoom !== roomId) return;
  const [{ messages, me }, before] = [answer, container._rcLastCount];
  if (messages.length !== before) _rcRenderMsgs(id, messages, me);
  if (before !== undefined && messages.length > before && !isMine(messages.at(-1)!, me)) _rcFlash(id);
  container._rcLastCount = messages.length;
}

export function _rcFlash(id: string): void {
  const container = containerOf(id);
  if (!container) return;
  const card = container.closest('.dp-card, .dash-card, .card') ?? container.parentElement ?? container;
  card.classList.add('rc-flash-green');
  clearTimeout(container.flash);
  container.flash = setTimeout(() => card.classList.remove('rc-flash-green'), 5000);
}

export async function _rcSend(id: string): Promise<void> {
  const [roomId, input] = [containerOf(id)?._rcRoom, box(`${id}_inp`)];
  if (roomId && input && (await sendTyped(roomId, input))) await _rcLoad(id);
}

export function _rcOpen(id: string): unknown {
  const { _rcRoom: roomId, _rcKind: kind } = containerOf(id) ?? {};
  if (!roomId) return panelOf('chat') ? on.goPanel('chat') : on._zvChatOpen();
  return kind === 'team' ? on._warRoomGoToPage(roomId) : on._saOpenRoomChat(roomId);
}
