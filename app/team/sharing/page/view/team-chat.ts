// The box in which the people of a room write to one another.
import { ask } from '#core/page/ask.ts';
import { call, element, event, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field } from '#core/page/kit.ts';
import { linked } from '#core/page/linked.ts';
import { counted } from '#core/shared/counted.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isMine, sendToRoom, type ChatMessage, type Me } from '#ai/chat/shared/conversations.ts';
import { roomChat, type Participant } from '../../shared/share-routes.ts';
import { plainAddress } from '../../shared/transport.ts';
import { box, say, tellUndelivered } from '../pieces.ts';
import { markSeen } from './chat-badge.ts';

let timer: ReturnType<typeof setInterval> | undefined;
/** What was typed for each room and is not sent; its line is drawn anew whenever the room is opened. */
const unsent = new Map<string, string>();
const listOf = (roomId: string): HTMLElement | null => document.getElementById(`teamChatMsgs_${roomId}`);

export const noMessages: Html = html`<p class="muted">No messages yet — say hi.</p>`;
export const authorOf = (message: ChatMessage, me: Me): string =>
  isMine(message, me) ? 'You' : message.authorName || message.authorEmail || 'Someone';
export const wordsOf = ({ text, shared }: ChatMessage): string => (shared?.length ? `${text || 'shared a record'} 📎` : text);

/** A record that came with a message; its receiver can make it one of their own. */
function sharedRecord(item: unknown): Html {
  const { type = '', payload = {} } = (item ?? {}) as { type?: string; payload?: Fields };
  const label = displayName(type, payload) || firstText(payload, 'name') || 'Shared record';
  return html`<br />${button({ label, icon: 'paperclip', small: true, press: call('_chatOpenShared', { type, payload }) })}`;
}

/** Call `_teamChatStart` once it stands in the page. */
export function _teamChatHtml(roomId: string): Html {
  const id = `teamChatInput_${roomId}`;
  const more = {
    id,
    placeholder: 'Write a message',
    value: unsent.get(roomId),
    onfocus: call('_mentionAttach', id, id),
    // Emojis and tagged records come in without typing.
    oninput: call('_teamChatTyped', roomId, value),
    onblur: call('_teamChatTyped', roomId, value),
    onkeydown: call('_roomEnterSends', event, element),
  };
  return html`<div class="room-thread"><div class="room-talk" id="teamChatMsgs_${roomId}"></div></div><div id="mchips_${id}" class="note-tags"></div>
    <div class="room-line">${field({ label: 'Message', bare: true, more })}${button({ label: 'Send', press: call('_teamChatSend', roomId) })}</div>`;
}

export function _teamChatTime(time?: string): string {
  const at = new Date(time ?? '');
  if (Number.isNaN(at.getTime())) return '';
  const day = at.toDateString() === new Date().toDateString() ? '' : `${at.getMonth() + 1}/${at.getDate()} `;
  return `${day}${at.getHours() % 12 || 12}:${String(at.getMinutes()).padStart(2, '0')} ${at.getHours() < 12 ? 'AM' : 'PM'}`;
}

export function _teamChatSetNewPill(roomId: string, count: number): void {
  const [id, list] = [`teamChatNew_${roomId}`, listOf(roomId)];
  if (count && !box(id))
    list?.insertAdjacentHTML(
      'afterend',
      button({ label: '', kind: 'primary', small: true, press: call('_teamChatToEnd', roomId), more: { id } }).text,
    );
  Object.assign(box(id) ?? {}, { hidden: !count, textContent: `${counted(count, 'new message')} ↓` });
}

export function _teamChatToEnd(roomId: string): Promise<void> {
  const list = listOf(roomId);
  list?.scrollTo(0, list.scrollHeight);
  _teamChatSetNewPill(roomId, 0);
  return _teamChatLoad(roomId);
}

/** Who has scrolled up stays where they are, and is told how much came meanwhile. */
export function _teamChatRender(roomId: string, messages: ChatMessage[], me: Me, participants: Participant[]): void {
  const list = listOf(roomId);
  if (!list) return;
  const drawn = Number(list.dataset['count'] ?? -1);
  if (list.scrollHeight - list.scrollTop - list.clientHeight > 40) return _teamChatSetNewPill(roomId, messages.length - drawn);
  _teamChatSetNewPill(roomId, 0);
  if (drawn === messages.length) return;
  const bubbles = messages.map(
    (message) =>
      html`<div class="room-bubble ${isMine(message, me) && 'own'}"><small class="muted">${authorOf(message, me)} · ${_teamChatTime(message.createdAt)}</small>${linked(wordsOf(message))}${(message.shared ?? []).map(sharedRecord)}</div>`,
  );
  const isUser = ({ email }: Participant): boolean => plainAddress(email) === plainAddress(me.email);
  const people = participants.map((person) => (isUser(person) ? 'You' : person.name)).join(', ');
  list.innerHTML = html`<p class="muted">${people}</p>${bubbles.length ? bubbles : noMessages}`.text;
  list.dataset['count'] = String(messages.length);
  list.scrollTo(0, list.scrollHeight);
  markSeen(roomId);
}

export async function _teamChatLoad(roomId: string): Promise<void> {
  const answer = listOf(roomId) && (await ask(roomChat, { roomId }));
  if (answer?.ok) _teamChatRender(roomId, answer.messages, answer.me, answer.participants);
}

/** The same conversation may also stand on a page that was left: only the one on screen goes by the ids. */
function takeIds(roomId: string): void {
  const input = `teamChatInput_${roomId}`;
  for (const id of [`teamChatMsgs_${roomId}`, `teamChatNew_${roomId}`, input, `mchips_${input}`]) {
    const copies = [...document.querySelectorAll<HTMLElement>(`[id="${id}"], [data-chat-part="${id}"]`)];
    const onScreen = copies.find(({ parentElement }) => parentElement?.checkVisibility());
    if (onScreen) for (const one of copies) Object.assign(one, { id: one === onScreen ? id : '' }).dataset['chatPart'] = id;
  }
}

export function _teamChatStart(roomId: string): void {
  if (!roomId) return;
  takeIds(roomId);
  clearInterval(timer);
  timer = setInterval(() => {
    if (!listOf(roomId)?.checkVisibility()) clearInterval(timer);
    // What comes while the window is hidden is not read yet.
    else if (!document.hidden) void _teamChatLoad(roomId);
  }, 4000);
  void _teamChatLoad(roomId);
}

export function _teamChatTyped(roomId: string, text: string): void {
  if (text) unsent.set(roomId, text);
  else unsent.delete(roomId);
}

/** Sends what a field holds; what does not go through is put back. */
export async function sendTyped(roomId: string, input: HTMLInputElement, mentions: object[] = []): Promise<boolean> {
  const text = input.value.trim();
  if (!text && !mentions.length) return false;
  Object.assign(input, { value: '', disabled: true });
  const answer = await ask(sendToRoom, { roomId, text, mentions });
  Object.assign(input, { value: answer.ok ? '' : text, disabled: false });
  input.focus();
  if (answer.ok) {
    markSeen(roomId);
    tellUndelivered({ failed: answer.failed });
  } else say('error', 'Message not sent', answer.error || 'The app could not send it.');
  return answer.ok === true;
}

export async function _teamChatSend(roomId: string): Promise<void> {
  const input = box(`teamChatInput_${roomId}`);
  if (!input) return;
  unsent.delete(roomId);
  const tagged = on._noteMentionsTake(input.id);
  if (await sendTyped(roomId, input, tagged)) return _teamChatToEnd(roomId);
  _teamChatTyped(roomId, input.value);
  on._mentionGet(input.id).unshift(...tagged);
  on._mentionRenderChips(input.id);
}
