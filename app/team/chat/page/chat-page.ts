// The page on which people talk: who the user is connected with, and the conversation that is open.
import { isIdOrMoment, isProtected, labelOf } from '#book/records/shared/columns.ts';
import './chat.css';
import { ask } from '#core/page/ask.ts';
import { drawInto, needed, rewriteInto, say, setValue, typed } from '#core/page/form-lines.ts';
import { call, element, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, badge, button, empty, facts, field, iconButton, openDialog, pageHead, partHead, tryAgain } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { chatInbox } from '#ai/chat/shared/conversations.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Connection } from '#team/sharing/shared/connections.ts';
import { acceptConnection, declineConnection, requestConnection, syncConnections } from '#team/sharing/shared/connections.ts';
import { isConversation, isStopped } from '#team/sharing/shared/room-rules.ts';
import { sharedRooms, type SharedRoom } from '#team/sharing/shared/share-routes.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import { importShared } from '../shared/sales-room.ts';
import { _chatPrefsRender } from './prefs.ts';
import { _chatLeftState, _chatPageActiveRoom, _chatKeep } from './state.ts';

export * from './prefs.ts';

const renewedMs = 15_000;
const questionMs = 4000;
let timer: ReturnType<typeof setInterval> | undefined;
/** Why a list could not be read the last time. What was read before stays. */
let unread = '';
/** How many messages of each conversation nobody has read here. */
let newIn: Map<string, number> = new Map();

export async function openChats(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#chatPageMount')) place.innerHTML = html`${pageHead({ title: 'Chat' })}<div id="chatPageMount"></div>`.text;
  await loadChatPage();
}

export async function loadChatPage(): Promise<void> {
  const mount = document.getElementById('chatPageMount');
  if (!mount) return;
  if (rewrite(mount, html`<div class="chats"><div id="chatRoomList">Loading…</div><div id="chatConvPane"></div></div>`)) noneOpen();
  _chatPrefsRender();
  on._zvChatFit();
  const before = _chatPageActiveRoom;
  await _chatReloadLeft();
  _chatSyncStart();
  // Another one was opened while the lists were on their way.
  if (before !== _chatPageActiveRoom) return;
  const open = _chatLeftState.rooms.find(({ id }) => id === _chatPageActiveRoom);
  // A Sales Room opens on a page of its own.
  if (!open || open.rootType === 'team') return leaveRoom();
  // The conversation stands as it was left.
  if (mount.querySelector(`#${CSS.escape(`teamChatInput_${open.id}`)}`)) on._teamChatStart(open.id);
  else _chatOpenRoom(open.id);
}

function noneOpen(): void {
  drawInto('chatConvPane', empty({ text: 'Select a conversation, or connect with someone by email.' }));
}

function leaveRoom(): void {
  noneOpen();
  _chatKeep.room('');
  drawLeft();
}

/** Reads the lists again while the page is up. */
export function _chatSyncStart(): void {
  clearInterval(timer);
  timer = setInterval(() => {
    if (document.getElementById('chatRoomList')?.checkVisibility()) void _chatReloadLeft();
  }, renewedMs);
}

export async function _chatReloadLeft(): Promise<void> {
  const rooms = await ask(sharedRooms, {});
  const conn = await ask(syncConnections, {});
  const inbox = await ask(chatInbox, {});
  if (inbox.ok) newIn = new Map(inbox.threads.map((thread) => [thread.roomId, thread.unread]));
  const known = _chatLeftState;
  _chatKeep.left({ rooms: rooms.ok ? rooms.rooms : known.rooms, conn: conn.ok ? conn : known.conn });
  unread = rooms.ok ? (conn.ok ? '' : conn.error) : rooms.error;
  drawLeft();
}

export function _chatRow(id: string, primary: string, secondary = '', removeEmail = ''): Html {
  const isOpen = id !== '' && id === _chatPageActiveRoom;
  return html`<div${attributes({ class: isOpen ? 'chat-row on' : 'chat-row' })}>
    <button type="button" class="chat-open" aria-current="${String(isOpen)}" onclick="${call('_chatOpenRoom', id)}">${avatar({ name: primary, size: 28 })}<span class="two"><span><b class="cut">${primary}</b>${!isOpen && badge(newIn.get(id) ?? 0, true)}</span>${secondary && html`<span><span class="cut">${secondary}</span></span>`}</span></button>
    ${removeEmail && _chatRemoveBtn(removeEmail)}</div>`;
}

/** Who an account is shared with. */
export function _chatPartnerLabel(room: SharedRoom, myEmail: string): string {
  const { ownerEmail, managerEmail, ownerName, ownerCompany, collaborators = [] } = room;
  const [fromEmail, fromName] = [String(room['fromEmail' as never] ?? ''), String(room['fromName' as never] ?? '')];
  const isOther = (email?: string): boolean => plainAddress(email) !== '' && plainAddress(email) !== plainAddress(myEmail);
  if (isOther(ownerEmail || managerEmail || fromEmail)) return ownerName || ownerCompany || fromName || ownerEmail || fromEmail;
  const partner = collaborators.find(({ email }) => isOther(email)) ?? collaborators[0];
  return partner?.name || partner?.company || partner?.email || '';
}

export function _chatRemoveBtn(email: string): Html {
  return iconButton({ label: 'Remove this chat', icon: 'close', small: true, press: call('_chatRemove', element, email) });
}

function person({ withEmail, withName, roomId }: Connection): Html {
  return _chatRow(roomId, withName || withEmail, withName && withEmail, withEmail);
}

function asked({ withEmail, withName }: Connection): Html {
  return html`<div class="chat-row"><span class="two"><span><b class="cut">${withName || withEmail}</b></span><span class="cut">${withName && withEmail}</span></span>
    ${button({ label: 'Accept', kind: 'line', small: true, press: call('_chatAccept', withEmail) })}${_chatRemoveBtn(withEmail)}</div>`;
}

function waiting({ withEmail, withName }: Connection): Html {
  return html`<div class="chat-row muted"><span class="two"><span class="cut">${withName || withEmail}</span><span>Request sent</span></span>${_chatRemoveBtn(withEmail)}</div>`;
}

function section(title: string, rows: Html[]): Html | '' {
  return rows.length ? html`${partHead({ title, count: rows.length })}${rows}` : '';
}

function drawLeft(): void {
  const {
    rooms,
    conn: { accepted, pendingIn, pendingOut, me },
  } = _chatLeftState;
  const [typing, hadFocus] = [typed('chatNewEmail'), document.activeElement?.id === 'chatNewEmail'];
  const said = document.getElementById('chatNewMsg');
  const [words, tone] = [said?.textContent ?? '', said?.className ?? 'says'];
  const live = rooms.filter((room) => !isStopped(room) && !room.draft && !isConversation(room));
  const accounts = live
    .filter(({ rootType }) => rootType !== 'team')
    .map((room) => _chatRow(room.id, room.title ?? 'Shared account', _chatPartnerLabel(room, me.email)));
  const teams = live
    .filter(({ rootType }) => rootType === 'team')
    .map((room) => _chatRow(room.id, room.title ?? 'Sales Room', 'Sales Room'));
  rewriteInto(
    'chatRoomList',
    html`${field({
      label: 'Connect by email',
      type: 'email',
      bare: true,
      more: {
        id: 'chatNewEmail',
        placeholder: 'Connect by email',
        list: 'chatDirectory',
        onfocus: call('_orgColleaguesInto', 'chatDirectory'),
        oninput: call('_orgDirectoryFind', value, 'chatDirectory'),
        onkeydown: call('_chatNewKey', event),
      },
      end: button({ label: 'Connect', small: true, kind: 'line', press: call('_chatNewChat') }),
    })}<datalist id="chatDirectory"></datalist><p id="chatNewMsg" class="${tone}" role="status">${words}</p>
      ${section('Asks to connect', pendingIn.map(asked))}${section('People', accepted.map(person))}
      ${section('Shared accounts', accounts)}${section('Sales Rooms', teams)}${section('Waiting for an answer', pendingOut.map(waiting))}
      ${accepted.length + live.length === 0 && empty(unread ? { text: unread, action: tryAgain(call('_chatReloadLeft')), alert: true } : { text: 'Nobody yet. Enter the address of somebody who uses zovira.' })}`,
  );
  setValue('chatNewEmail', typing);
  if (hadFocus) document.getElementById('chatNewEmail')?.focus();
}

export function _chatOpenRoom(roomId: string): void {
  // Whoever presses it in the list means to write there; the list is drawn anew before they can.
  const isPressed = document.activeElement?.matches('.chat-open');
  const room = _chatLeftState.rooms.find(({ id }) => id === roomId);
  const connection = _chatLeftState.conn.accepted.find((one) => one.roomId === roomId);
  for (const read of [_chatPageActiveRoom, roomId]) newIn.delete(read);
  _chatKeep.room(roomId);
  if (room?.rootType === 'team') {
    drawLeft();
    return void on._warRoomOpenInPane(roomId);
  }
  const name = connection?.withName || connection?.withEmail || room?.title || 'Conversation';
  const more = { 'data-room': roomId };
  drawInto(
    'chatConvPane',
    html`<header class="chat-head"><h2 class="cut">${name}</h2><span class="grow"></span>
        ${room && !isConversation(room) && button({ label: 'Open the account', small: true, press: call('_saOpenRoom', roomId) })}
        ${room && !isConversation(room) && room.mine !== false && button({ label: 'Add people', small: true, press: call('_chatAddPeople', roomId), more })}
        ${iconButton({ label: 'Chat appearance', icon: 'palette', small: true, press: call('_chatPrefsOpen', roomId) })}</header>
      ${on._teamChatHtml(roomId)}${_chatEmojiBar(roomId)}`,
  );
  drawLeft();
  on._teamChatStart(roomId);
  if (isPressed) document.getElementById(`teamChatInput_${roomId}`)?.focus();
}

/** The first press asks, and the second acts; the question falls back by itself. */
export async function _chatRemove(control: HTMLButtonElement, email: string): Promise<void> {
  if (!email) return;
  if (!control.dataset['sure']) {
    const before = control.innerHTML;
    Object.assign(control, { innerHTML: '<span class="late">Remove?</span>' }).dataset['sure'] = '1';
    setTimeout(() => {
      delete control.dataset['sure'];
      control.innerHTML = before;
    }, questionMs);
    return;
  }
  const { roomId } = _chatLeftState.conn.accepted.find(({ withEmail }) => withEmail === email) ?? {};
  const answer = await ask(declineConnection, { fromEmail: email });
  if (!answer.ok) on.showToast({ kind: 'error', title: 'Could not remove the chat', msg: answer.error });
  else {
    on.showToast({ kind: 'success', title: 'Chat removed', msg: `You can connect with ${email} again any time.` });
    // It takes no messages any more.
    if (roomId && roomId === _chatPageActiveRoom) leaveRoom();
  }
  await _chatReloadLeft();
}

export const _chatNewKey = ({ key }: KeyboardEvent): void => void (key === 'Enter' && _chatNewChat());

export async function _chatNewChat(): Promise<void> {
  const toEmail = needed('chatNewEmail');
  if (!toEmail) return;
  say('chatNewMsg', 'Sending request…');
  const answer = await ask(requestConnection, { toEmail });
  if (!answer.ok) return say('chatNewMsg', answer.error || 'failed', 'late');
  const { team, accepted, already, sent, roomId } = answer;
  setValue('chatNewEmail', '');
  const outcome = team
    ? 'Connected. You are in the same organization, so no invite is needed.'
    : accepted
      ? 'Connected. They had already asked you.'
      : already
        ? 'Already connected.'
        : sent
          ? 'Request sent.'
          : 'Saved (turn on Cross-instance Sync to deliver it).';
  say('chatNewMsg', outcome, 'ok');
  await _chatReloadLeft();
  if ((team || accepted) && roomId) _chatOpenRoom(roomId);
}

export async function _chatAccept(fromEmail: string): Promise<void> {
  const answer = await ask(acceptConnection, { fromEmail });
  if (!answer.ok) return;
  await _chatReloadLeft();
  if (answer.roomId) _chatOpenRoom(answer.roomId);
}

const emojis = ['👍', '🎉', '😀', '😂', '❤️', '🙏', '👏', '🔥', '✅', '👀', '🤝', '🚀', '💡', '☕'];

export function _chatEmojiBar(roomId: string): Html {
  return html`<div class="chat-emojis">${emojis.map((emoji) => html`<button type="button" aria-label="Add ${emoji}" onclick="${call('_chatEmojiPick', roomId, emoji)}">${emoji}</button>`)}</div>`;
}

export function _chatEmojiPick(roomId: string, emoji: string): void {
  const input = document.getElementById(`teamChatInput_${roomId}`) as HTMLInputElement | null;
  if (!input) return;
  input.setRangeText(emoji, input.selectionStart ?? input.value.length, input.selectionEnd ?? input.value.length, 'end');
  input.focus();
}

interface SharedInChat {
  type?: string;
  payload?: Record<string, unknown>;
}

/** Shows what came with a message, before anything is made of it. */
export function _chatOpenShared(item: SharedInChat): void {
  const { type = '', payload = {} } = item;
  const plain = Object.entries(payload).filter(
    ([key, told]) => told && typeof told !== 'object' && !isProtected(key) && !isIdOrMoment(key),
  );
  openDialog({
    id: 'chatSharedOverlay',
    title: displayName(type, payload) || 'Shared record',
    width: 440,
    body: facts(plain.slice(0, 14).map(([key, told]) => [labelOf(key), String(told).slice(0, 300)])),
    actions: button({ label: 'Download to my CRM', kind: 'primary', press: call('_chatImportShared', item, element) }),
  });
}

/** Makes a record that came with a message one of the user's own, and opens it. */
export async function _chatImportShared({ type = '', payload = {} }: SharedInChat, pressed: HTMLButtonElement): Promise<void> {
  Object.assign(pressed, { disabled: true, textContent: 'Saving…' });
  const answer = await ask(importShared, { type, payload });
  Object.assign(pressed, { disabled: false, textContent: 'Download to my CRM' });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: answer.error || 'Import failed' });
  document.querySelector<HTMLDialogElement>('dialog#chatSharedOverlay')?.close();
  await on._ceOpenLinkedRecord(answer.type, answer.id);
}
