// Questions to the AI about a shared account. The conversation ends with the page.
import { ask, noServer } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, checked, element, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, icon, openDialog } from '#core/page/kit.ts';
import { askAboutRoom, type RoomTurn } from '../../shared/view-routes.ts';
import { box, typedIn } from '../pieces.ts';
import { signed } from './identity.ts';
import { changed, pushNote } from './push.ts';

type Message = RoomTurn & { searched?: boolean };
export const _roomChatState: Record<string, { messages: Message[] }> = {};
export const _roomChatWeb: Record<string, boolean> = {};

const awaited = '…';
const examples = [
  'Summarize this account and where it came from',
  'What are the next best actions here?',
  'What risks or gaps do you see?',
];
const messagesOf = (roomId: string): Message[] => (_roomChatState[roomId] ??= { messages: [] }).messages;

export function _roomChatExamples(roomId: string): Html {
  const offered = examples.map((label) => button({ label, kind: 'line', small: true, press: call('_roomChatExample', roomId, label) }));
  return html`<p class="muted">Ask me anything about this shared account:</p>${offered}`;
}

export function _roomChatMessagesHtml(roomId: string): Html {
  const bubbles = messagesOf(roomId).map(({ role, content, searched }, at) => {
    const isAnswer = role === 'assistant' && content !== '' && content !== awaited && !content.startsWith('✗');
    const mark = searched && html`<span title="Used web search">${icon('search', 's')}</span> `;
    return html`<div class="room-bubble ${role === 'user' && 'own'}">${mark}${content}</div>
      ${isAnswer && button({ label: '📝 Save as note', small: true, press: call('_roomChatSaveNote', roomId, at) })}`;
  });
  return bubbles.length ? html`${bubbles}` : _roomChatExamples(roomId);
}

export function _roomChatRender(roomId: string): void {
  drawInto(`roomChatMsgs_${roomId}`, _roomChatMessagesHtml(roomId));
  document.getElementById(`roomChatMsgs_${roomId}`)?.lastElementChild?.scrollIntoView({ block: 'nearest' });
}

export function _roomChatOpen(roomId: string): void {
  const [id, key] = [`roomChatInput_${roomId}`, `roomchat_${roomId}`];
  const more = {
    id,
    autofocus: true,
    placeholder: 'Ask, or type @ to mention a record',
    onkeydown: call('_roomEnterSends', event, element),
  };
  const body = html`<div class="room-talk" id="roomChatMsgs_${roomId}" aria-live="polite">${_roomChatMessagesHtml(roomId)}</div>
    <div id="mchips_${key}" class="note-tags"></div>
    <div class="room-line">${field({ label: 'Question', bare: true, more })}${button({ label: 'Ask', kind: 'primary', press: call('_roomChatSend', roomId) })}</div>
    <div class="room-line">${checkbox({ label: 'Search the web', checked: _roomChatWeb[roomId] === true, change: call('_roomChatSetWeb', roomId, checked) })}</div>`;
  // A question that was not sent went with its drawer, and so do its tags.
  on._mentionClear(key);
  openDialog({ title: 'Ask about this account', look: 'drawer', body });
  on._mentionAttach(id, key);
}

/** Enter presses the button beside a field, unless it picks a mention. */
export function _roomEnterSends(press: KeyboardEvent, input: Element): void {
  if (press.key !== 'Enter') return;
  press.preventDefault();
  if (!on._mentionActive) input.closest('.room-line')?.querySelector<HTMLElement>('.btn')?.click();
}

export function _roomChatSetWeb(roomId: string, isOn: boolean): void {
  _roomChatWeb[roomId] = isOn;
}

async function takeTurn(roomId: string, question: string): Promise<void> {
  const [all, key] = [messagesOf(roomId), `roomchat_${roomId}`];
  const reply: Message = { role: 'assistant', content: awaited };
  all.push({ role: 'user', content: question }, reply);
  _roomChatRender(roomId);
  const messages = all
    .filter(({ role, content }) => role === 'user' || content !== awaited)
    .map(({ role, content }) => ({ role, content }));
  const mentions = [...on._mentionGet(key)];
  const answer = await ask(askAboutRoom, { roomId, messages, webSearch: _roomChatWeb[roomId] === true, mentions });
  const isLost = !answer.ok && answer.error === noServer;
  if (!isLost) {
    // The next question may be half written, with tags of its own.
    const later = on._mentionGet(key).filter((one) => !mentions.includes(one));
    on._mentionClear(key);
    on._mentionGet(key).push(...later);
    on._mentionRenderChips(key);
  }
  if (answer.ok) Object.assign(reply, { content: answer.text || '(no response)', searched: answer.webSearchUsed });
  else reply.content = `✗ ${(!isLost && answer.error) || 'failed'}`;
  _roomChatRender(roomId);
}

export function _roomChatExample(roomId: string, text: string): Promise<void> {
  return takeTurn(roomId, text);
}

export async function _roomChatSend(roomId: string): Promise<void> {
  const id = `roomChatInput_${roomId}`;
  const [input, question] = [box(id), typedIn(id)];
  if (!input || !question) return;
  input.value = '';
  await takeTurn(roomId, question);
}

export async function _roomChatSaveNote(roomId: string, index: number): Promise<void> {
  const content = messagesOf(roomId)[index]?.content;
  if (content && (await pushNote(roomId, 'AI answer', { text: `[AI] ${content}`, ...(await signed()) })))
    await changed(roomId, 'Saved as note');
}
