import { rememberFocus } from '#core/page/focus-again.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { preparePanel } from '#core/page/panels.ts';
import { showToast } from '#core/page/toast.ts';
import type { Borrowed } from '../state.ts';
import { scrollToEnd } from '../thread/messages.ts';

export const homePage = 'summary';
const tickMs = 2000;
/** Gives the focus back to what opened the dock. */
let focusAgain: ReturnType<typeof rememberFocus> | undefined;

function dockHtml(): Html {
  const own = on.__zvDockOnly
    ? undefined
    : iconButton({ label: 'Open in its own window', icon: 'external', small: true, press: call('_zvChatPopOut') });
  return html`<section id="zvChatDock" class="dock" role="dialog" aria-label="Ask zovira">
    <header role="none"><span class="strong grow">Ask zovira</span>${own}${iconButton({ label: 'Close', icon: 'close', small: true, press: call('_zvChatClose') })}</header>
    <div id="zvChatNews" hidden></div>
    <div id="zvChatEmpty"><p id="zvChatEmptyWhere"></p></div>
    <div class="talk"></div>
    <div class="about"><button type="button" id="zvChatCtxChip" class="ctx cut" onclick="${call('_zvChatCtxToggle')}"></button></div>
  </section>`;
}

/** Whether the page that holds the chat is the one on screen. It asks the page: the chat may be anywhere in it. */
export function _zvChatHomeShowing(): boolean {
  const chat = on._ZV_CHAT;
  if (!chat.homePanel?.isConnected) {
    const inside = chat.held?.msgs.parent ?? document.getElementById('dashThread') ?? document.getElementById('dashMessages');
    chat.homePanel = inside?.closest('.panel') ?? null;
  }
  return chat.homePanel?.classList.contains('active') ?? false;
}

function borrow(id: string, into: Element): Borrowed | undefined {
  const node = document.getElementById(id);
  const parent = node?.parentElement;
  if (!node || !parent) return undefined;
  const borrowed = { node, parent, next: node.nextSibling, css: node.style.cssText };
  into.append(node);
  return borrowed;
}

/** A list that moved stands at its top, where a conversation is not read on from. */
function readOn(): void {
  if ((on._ZV_DOCK.view ?? 'chat') === 'chat' || on._zvChatThread) scrollToEnd();
}

/** Hands a borrowed element back; true when it stands in its place again. The one chat there is never gets lost. */
export function _zvChatRelease(borrowed: Borrowed | null | undefined): boolean {
  if (!borrowed?.node) return false;
  const { node, parent, next, css } = borrowed;
  if (!parent.isConnected) {
    node.style.display = 'none';
    document.body.append(node);
    return false;
  }
  node.style.cssText = css;
  parent.insertBefore(node, next?.parentNode === parent ? next : null);
  return true;
}

export function _zvChatEsc(press: KeyboardEvent): void {
  const isBusy = press.defaultPrevented || document.querySelector('dialog:modal, :popover-open:not(#zvFastTip)');
  if (press.key === 'Escape' && !isBusy) on._zvChatClose();
}

/** Opens the chat over the page, with the home page's own messages and input in it. */
export function _zvChatOpen(): void {
  const chat = on._ZV_CHAT;
  if (chat.open) return document.getElementById('dashInput')?.focus();
  preparePanel(homePage);
  focusAgain = rememberFocus();
  document.body.insertAdjacentHTML('beforeend', dockHtml().text);
  const dock = document.getElementById('zvChatDock');
  const msgs = dock && borrow('dashMessages', dock.querySelector('.talk') ?? dock);
  const input = dock && borrow('dashInputArea', dock);
  if (!msgs || !input) {
    _zvChatRelease(msgs);
    dock?.remove();
    throw new Error('the chat has no home page to come from');
  }
  const hasAnswer = Boolean(chat.kinds['reply']);
  Object.assign(chat, {
    open: true,
    held: { msgs, input, hero: [], chips: [] },
    unread: 0,
    kinds: {},
    tick: setInterval(on._zvChatCtxRender, tickMs),
  });
  addEventListener('keydown', _zvChatEsc);
  on._zvChatLauncherSync();
  on._footerLogoSignal();
  on._zvChatNewsRender();
  // What the launcher rang for is what its press shows.
  if (hasAnswer) on._zvDockShow('chat');
  else on._zvDockReturn();
  on._zvChatCtxRender();
  readOn();
  document.getElementById('dashInput')?.focus();
}

/** Closes the dock, or the window that is nothing but the dock. */
export function _zvChatClose(): void {
  if (on.__zvDockOnly) return window.close();
  const chat = on._ZV_CHAT;
  if (!chat.open) return;
  const { held } = chat;
  const hadFocus = document.getElementById('zvChatDock')?.contains(document.activeElement);
  const isBack = [_zvChatRelease(held?.input), _zvChatRelease(held?.msgs)].every(Boolean);
  for (const { node, css } of held?.hero ?? []) node.style.cssText = css;
  for (const { node, disp } of held?.chips ?? []) node.style.display = disp;
  clearInterval(chat.tick ?? undefined);
  Object.assign(chat, { held: null, open: false, tick: null });
  document.getElementById('zvChatDock')?.remove();
  on._zvThreadHeadSet();
  removeEventListener('keydown', _zvChatEsc);
  on._zvChatLauncherSync();
  if (hadFocus) {
    focusAgain?.(document);
    // Where the chat is now: in its home when that shows, else behind the launcher.
    if (document.activeElement === document.body)
      ['dashInput', 'zvChatLaunch']
        .map((id) => document.getElementById(id))
        .find((one) => one?.checkVisibility())
        ?.focus();
  }
  if (isBack) return readOn();
  const msg = 'Its original slot is gone. Reload the window to restore it — nothing you typed was sent anywhere.';
  showToast({ kind: 'error', title: 'Chat could not return to the Dashboard', msg });
}
