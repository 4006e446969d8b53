import { on } from '#core/page/handlers.ts';
import type { Turn } from '#ai/models/shared/assistant.ts';
import { html, type Html } from '#core/page/html.ts';

/** What was said to the assistant and by it; it lives as long as the page. */
export const _dashHistory: Turn[] = [];

export function messageList(): HTMLElement | null {
  return document.getElementById('dashMessages');
}

/** Brings the last message into view without moving the page. */
export function scrollToEnd(): void {
  const list = messageList();
  if (list) list.scrollTop = list.scrollHeight;
}

export function showThread(isShown: boolean): void {
  const thread = document.getElementById('dashThread');
  if (thread) thread.hidden = !isShown;
}

/** Changes the assistant's conversation, which is held as text while the list shows something else. */
export function changeConversation(change: (list: ParentNode) => void): void {
  const held = on._zvChatAiHtml;
  const list = messageList();
  if (held === null) {
    if (list) change(list);
    return;
  }
  const holder = document.createElement('template');
  holder.innerHTML = held;
  change(holder.content);
  on._zvChatAiHtml = holder.innerHTML;
}

/** Adds a message; `user` stands at the right, anyone else at the left. A loading one only holds the place of an answer. */
export function _dashAddMsg(role: string, text: string | Html, isLoading = false): HTMLElement | undefined {
  showThread(true);
  const isAnswer = role !== 'user' && !isLoading;
  if (isAnswer) {
    const thread = document.getElementById('dashThread');
    if (thread) on._hintOnce('chat_first', thread);
    if (!on._zvChatHomeShowing()) on._zvChatNotify(1);
  }
  if (!messageList()) return undefined;
  const message = document.createElement('div');
  message.className = role === 'user' ? 'dash-msg-user' : `dash-msg-ai${isLoading ? ' loading' : ''}`;
  message.innerHTML = html`${text}`.text;
  changeConversation((list) => list.append(message));
  on._zvChatEmptyRender();
  scrollToEnd();
  return message;
}

/** Leads back to the greeting: from another view by way of the assistant's, whose conversation ends with the next press. */
export function _dashLeaveThread(): void {
  if ((on._ZV_DOCK.view ?? 'chat') === 'chat' && !on._zvChatThread) _dashClearThread();
  else on._zvDockShow('chat');
}

/** Ends the conversation with the assistant and leaves the box ready for another. */
export function _dashClearThread(): void {
  _dashHistory.length = 0;
  messageList()?.replaceChildren();
  showThread(false);
  on._zvChatEmptyRender();
  const box = document.querySelector<HTMLTextAreaElement>('#dashInput');
  if (!box) return;
  box.value = '';
  box.focus();
}
