import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit/button.ts';
import { badge } from '#core/page/kit/marks.ts';
import { avatar } from '#core/page/kit/portrait.ts';
import { row } from '#core/page/kit/rows.ts';
import { empty, tryAgain } from '#core/page/kit/waiting.ts';
import { linked } from '#core/page/linked.ts';
import { onMac } from '#core/page/on-mac.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import {
  type ChatMessage,
  chatThread,
  closeChat,
  type Conversation,
  isMine,
  type Me,
  readChat,
  sendToRoom,
} from '../../shared/conversations.ts';
import { _zvAutoAgo } from '../dock/news.ts';
import { _dashGiveBack } from '../thread/box.ts';
import { _zvThreadHeadSet, isInView, messageList, scrollToEnd, showThread } from '../thread/messages.ts';
import { holdConversation, rememberView, _zvChatSetInputMode } from './views.ts';

function conversationRow({ roomId, title, lastText, lastAt, unread }: Conversation): Html {
  const close = iconButton({
    label: `Close the conversation with ${title}`,
    icon: 'close',
    small: true,
    press: call('_zvChatCloseThread', roomId),
  });
  return row({
    title: html`<span class="cut">${title}</span>${badge(unread, true)}`,
    detail: html`<span class="cut">${lastText}</span>`,
    detailFigure: _zvAutoAgo(lastAt),
    mark: avatar({ name: title }),
    press: call('_zvChatOpenThread', roomId),
    actions: close,
  });
}

export function _zvDockRenderMessages(): void {
  const list = messageList();
  const threads = on._zvChatInbox?.threads ?? [];
  if (!list) return;
  const none = empty({ text: 'No conversations yet. Colleagues’ messages come in here.' });
  const start = button({ label: 'New message', icon: 'plus', small: true, kind: 'line', press: call('_zvChatNewDm') });
  const reminders = iconButton({ label: 'Chat reminders', icon: 'bell', small: true, press: call('_zvChatNotifyOpen') });
  rewrite(list, html`<div class="acts">${start}${reminders}</div>${threads.length ? threads.map(conversationRow) : none}`);
}

function threadHead(title: string, roomId: string): Html {
  const back = iconButton({ label: 'Back', icon: 'back', small: true, press: call('_zvChatBackToAI') });
  const close = iconButton({
    label: 'Close this conversation',
    icon: 'close',
    small: true,
    press: call('_zvChatCloseThread', roomId, true),
  });
  const text = onMac && iconButton({ label: 'Text them too', icon: 'phone', small: true, press: call('_zvChatRecipOpen') });
  return html`${back}<span class="strong cut grow">${title}</span>${text}${close}`;
}

function messageHtml(message: ChatMessage, me: Me): Html {
  const mine = isMine(message, me);
  const when = html`<span class="num">${_zvAutoAgo(message.createdAt ?? '')}</span>`;
  return html`<div class="${mine ? 'dash-msg-user' : 'dash-msg-ai person'}">${!mine && html`<b>${message.authorName || message.authorEmail}</b> `}${when}<div>${linked(message.text)}</div></div>`;
}

/** The last message that each open conversation was drawn with. */
const drawnTo = new WeakMap<object, string | undefined>();
/** The lists that the reader took to their top. One that moved between the dock and its home stands there too, and nobody scrolled it. */
const readFromTop = new WeakSet<Element>();

function followReader(list: HTMLElement): void {
  list.onscroll = () => void (list.scrollTop ? readFromTop.delete(list) : readFromTop.add(list));
}

/** Who reads back stays there until something new is said. */
export function _zvChatRenderThread(messages: ChatMessage[], me: Me): void {
  const list = messageList();
  const thread = on._zvChatThread;
  if (!list || !thread) return;
  _zvThreadHeadSet(threadHead(thread.title, thread.roomId));
  const last = messages.at(-1)?.id;
  const place = list.scrollTop;
  const stays = drawnTo.get(thread) === last && (place > 0 || readFromTop.has(list));
  drawnTo.set(thread, last);
  followReader(list);
  rewrite(list, html`${messages.map((message) => messageHtml(message, me))}`);
  if (stays) list.scrollTop = place;
  else scrollToEnd();
}

/** Reads the open conversation and draws it; what comes back after the user left it is dropped. */
export async function _zvChatThreadAgain(): Promise<void> {
  const thread = on._zvChatThread;
  if (!thread) return;
  const answer = await ask(chatThread, { roomId: thread.roomId });
  const list = messageList();
  if (on._zvChatThread !== thread || !list) return;
  if (!answer.ok) {
    list.innerHTML = empty({ text: answer.error, action: tryAgain(call('_zvChatThreadAgain')), alert: true }).text;
    return;
  }
  thread.title = answer.title || thread.title;
  _zvChatRenderThread(answer.messages, answer.me);
  _zvChatSetInputMode();
  if (isInView()) await ask(readChat, { roomId: thread.roomId });
  await on._zvChatInboxLoad();
}

/** Opens a conversation with people in the chat. */
export async function _zvChatOpenThread(roomId: string): Promise<void> {
  holdConversation();
  on._ZV_DOCK.threadFrom = on._zvChatThread ? (on._ZV_DOCK.threadFrom ?? 'chat') : (on._ZV_DOCK.view ?? 'chat');
  on._ZV_DOCK.view = 'messages';
  on.renderQuickActions();
  const title = on._zvChatInbox?.threads.find((thread) => thread.roomId === roomId)?.title ?? 'Chat';
  on._zvChatThread = { roomId, title };
  rememberView('thread', roomId);
  const list = messageList();
  if (list) list.innerHTML = '<p class="muted">Loading…</p>';
  showThread(true);
  on._zvChatEmptyRender();
  on._zvChatRenderStrip();
  _zvChatSetInputMode();
  document.getElementById('dashInput')?.focus();
  await _zvChatThreadAgain();
}

/** Leaves a conversation for the view that it was opened from. */
export function _zvChatBackToAI(): void {
  on._zvDockShow(on._ZV_DOCK.threadFrom ?? 'chat');
}

export async function _zvChatSendToThread(text: string): Promise<void> {
  const thread = on._zvChatThread;
  if (!thread) return;
  const answer = await ask(sendToRoom, { roomId: thread.roomId, text });
  if (!answer.ok) {
    showToast({ kind: 'error', title: 'Message not sent', msg: answer.error || 'send failed' });
    _dashGiveBack(thread.roomId, text);
    return;
  }
  if (answer.failed) on.tellUndelivered({ failed: answer.failed });
  if (answer.notifiedRecipient) showToast({ kind: 'success', title: 'Texted them too', msg: 'It went out from your number via Messages.' });
  await _zvChatThreadAgain();
}

/** Takes a conversation off the list until the other side writes again. */
export async function _zvChatCloseThread(roomId: string, fromThread = false): Promise<void> {
  const answer = await ask(closeChat, { roomId });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not close', msg: answer.error || 'close failed' });
  showToast({ kind: 'success', title: 'Conversation closed', msg: 'A new reply from them reopens it.' });
  if (fromThread) on._zvDockShow('messages');
  await on._zvChatInboxLoad();
}
