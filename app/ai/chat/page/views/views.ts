import { on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import type { DockView } from '../state.ts';
import { _dashWriteTo, nobodyYet } from '../thread/box.ts';
import { messageList, scrollToEnd, showThread } from '../thread/messages.ts';

const storedUnder = 'zvDockLast';

export function rememberView(view: DockView | 'thread', roomId?: string): void {
  keep(storedUnder, JSON.stringify({ view, ...(roomId && { roomId }) }));
}

/** What the box does in each view. */
export const _ZV_DOCK_BLURB: Record<DockView, string> = {
  chat: 'Ask about this page, or anything else',
  messages: 'Choose a conversation to write in',
  automations: 'Ask about your automations',
  support: 'Ask how something is done',
};

/** A question about the page is offered only where the assistant is told of it. */
function blurbOf(view: DockView): string {
  return view === 'chat' && !on._zvChatCtxOn() ? 'Ask anything, by name' : (_ZV_DOCK_BLURB[view] ?? _ZV_DOCK_BLURB.chat);
}

/** Tells on the chat box where its text goes. */
export function _zvChatSetInputMode(): void {
  const thread = on._zvChatThread;
  const view = on._ZV_DOCK.view ?? 'chat';
  _dashWriteTo(thread?.roomId ?? (view === 'messages' ? nobodyYet : ''));
  const box = document.querySelector<HTMLTextAreaElement>('#dashInput');
  if (box) box.placeholder = thread ? `Message ${thread.title}…` : blurbOf(view);
  document.getElementById('dashInputBox')?.classList.toggle('to-person', Boolean(thread));
  document.getElementById('dashCardRow')?.toggleAttribute('hidden', view !== 'chat');
  const search = document.getElementById('dashWebSearchToggle');
  if (search) search.hidden = Boolean(thread) || view !== 'chat';
  on._zvChatCtxRender();
}

/** Keeps the assistant's conversation while the list shows something else; there is one such hold. */
export function holdConversation(): void {
  if ((on._ZV_DOCK.view ?? 'chat') === 'chat' && !on._zvChatThread) on._zvChatAiHtml = messageList()?.innerHTML ?? '';
}

function releaseConversation(): void {
  const list = messageList();
  if (list && on._zvChatAiHtml !== null) list.innerHTML = on._zvChatAiHtml;
  on._zvChatAiHtml = null;
  scrollToEnd();
}

/** Shows one of the views of the chat; what was said to the assistant comes back with its own. */
export function _zvDockShow(view: DockView = 'chat'): void {
  const list = messageList();
  if (!list) return;
  on._zvThreadHeadSet();
  rememberView(view);
  if (view !== 'chat') holdConversation();
  if (view === 'chat') releaseConversation();
  on._zvChatThread = null;
  on._ZV_DOCK.view = view;
  if (view === 'messages') on._zvDockRenderMessages();
  else if (view === 'automations') void on._zvDockRenderAutomations();
  else if (view === 'support') on._zvDockRenderSupport();
  on.renderQuickActions();
  on._zvChatSetInputMode();
  on._zvChatEmptyRender();
  on._zvChatRenderStrip();
  showThread(view !== 'chat' || list.childElementCount > 0);
}

export function _zvDockPill(view: DockView): void {
  // By name: the start page brings the conversation into view.
  on._zvDockShow(view);
}

/** Goes back to what the dock showed last. */
export function _zvDockReturn(): void {
  let last: { view?: DockView | 'thread'; roomId?: string } = {};
  try {
    last = JSON.parse(kept(storedUnder) ?? '{}') ?? {};
  } catch {}
  if (last.view === 'thread' && last.roomId) return void on._zvChatOpenThread(last.roomId);
  const view = last.view && last.view in _ZV_DOCK_BLURB ? (last.view as DockView) : 'chat';
  if (view !== (on._ZV_DOCK.view ?? 'chat')) _zvDockShow(view);
  else on._zvChatSetInputMode();
}
