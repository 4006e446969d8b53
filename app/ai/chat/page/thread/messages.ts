import { on } from '#core/page/handlers.ts';
import type { Turn } from '#ai/models/shared/assistant.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { chatBox } from './box.ts';

const wideKey = 'zovira_dash_wide';

/** What was said to the assistant and by it; it lives as long as the page. */
export const _dashHistory: Turn[] = [];

export function messageList(): HTMLElement | null {
  return document.getElementById('dashMessages');
}

/** Whether the user has the conversation in view: it stays open in a dock that is closed and a window that is hidden. */
export const isInView = (): boolean => !document.hidden && messageList()?.checkVisibility() === true;

/** Puts a fixed row over the messages, or takes it away. */
export function _zvThreadHeadSet(content?: Html | null): void {
  document.getElementById('zvThreadHead')?.remove();
  if (!content) return;
  messageList()?.insertAdjacentHTML('beforebegin', html`<div id="zvThreadHead">${content}</div>`.text);
}

/** How high each list was when its place was last set right. */
const heights = new WeakMap<Element, number>();

/** How much of a list's last message is above the view. */
const aboveView = (list: Element): number => list.getBoundingClientRect().top - (list.lastElementChild?.getBoundingClientRect().top ?? 0);

/** Lists to which something was added while they were out of view, where nothing scrolls. */
const behind = new WeakSet<Element>();

/** Brings the last message into view without moving the page; of one that is longer than the view, its beginning. */
export function scrollToEnd(): void {
  const list = messageList();
  if (!list) return;
  if (!list.clientHeight) return void behind.add(list);
  behind.delete(list);
  list.scrollTop = list.scrollHeight;
  const above = aboveView(list);
  if (above > 0) list.scrollTop -= above;
  heights.set(list, list.clientHeight);
}

/** A list that gives up room, as to a question of several lines, keeps its last line in view, or the beginning of a long answer. */
const sizes = new ResizeObserver((changes) => {
  for (const { target } of changes) {
    const [before = 0, now] = [heights.get(target), target.clientHeight];
    heights.set(target, now);
    if (now && behind.has(target)) scrollToEnd();
    else if (before && now && Math.abs(aboveView(target)) > 1) target.scrollTop += before - now;
  }
});

export function showThread(isShown: boolean): void {
  const thread = document.getElementById('dashThread');
  if (thread) thread.hidden = !isShown;
  const list = messageList();
  if (list && isShown) sizes.observe(list);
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

export function _dashWideOn(): boolean {
  return kept(wideKey) === '1';
}

/** Gives the thread and its box the reading width that the user chose. */
export function _dashApplyWide(): void {
  const isWide = _dashWideOn();
  for (const id of ['dashThread', 'dashInputArea']) document.getElementById(id)?.classList.toggle('chat-wide', isWide);
  Object.assign(document.getElementById('dashWideBtn') ?? {}, {
    textContent: isWide ? '↔ narrow' : '↔ wide',
    title: isWide ? 'Bring the answer back to a single reading column' : 'Give the answer the full width of the window',
  });
}

export function _dashToggleWide(): void {
  keep(wideKey, _dashWideOn() ? '0' : '1');
  _dashApplyWide();
}

/** Readies the box each time that its home page opens. */
export function _dashChatCtxInit(): void {
  _dashApplyWide();
  on._zvChatCtxRender();
  on._zvChatRenderStrip();
}

/** Leads back to the greeting: from another view by way of the assistant's, whose conversation ends with the next press. */
export function _dashLeaveThread(): void {
  if ((on._ZV_DOCK.view ?? 'chat') === 'chat' && !on._zvChatThread) _dashClearThread();
  else on._zvDockShow('chat');
}

/** Ends the conversation with the assistant and leaves the box ready for another. */
export function _dashClearThread(): void {
  _dashHistory.length = 0;
  on._dashAcctCtx = null;
  on._dashSelectedEntity = null;
  changeConversation((list) => list.replaceChildren());
  showThread(on._zvChatAiHtml !== null);
  // A note that is being written stands in their place.
  if (!document.getElementById('dashNoteWidget')) document.getElementById('dashChips')?.removeAttribute('hidden');
  document.getElementById('dashCardRow')?.replaceChildren();
  on._zvChatEmptyRender();
  const box = chatBox();
  if (!box) return;
  box.value = '';
  box.focus();
}
