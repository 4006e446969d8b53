/** The one chat of the window stands on the stage while it is needed there, and goes back as it was. */
import { on } from '#core/page/handlers.ts';
import { type Place, ST, stage } from './state.ts';

let watching: MutationObserver | undefined;

const find = (id: string): HTMLElement | null => document.getElementById(id);

function placeOf(node: Element): Place | undefined {
  return node.parentElement ? { parent: node.parentElement, next: node.nextSibling } : undefined;
}

function putBack(node: Element, { parent, next }: Place): void {
  parent.insertBefore(node, next?.parentNode === parent ? next : null);
}

/** Brings the assistant's conversation onto the stage, which then follows the answer as it comes. */
export function adoptThread(box: Element | null): void {
  const thread = find('dashThread');
  if (!thread || !box) return;
  ST.th ??= placeOf(thread);
  box.append(thread);
  const toEnd = (): void => {
    const shown = stage();
    if (shown) shown.scrollTop = shown.scrollHeight;
  };
  watching?.disconnect();
  watching = new MutationObserver(toEnd);
  const messages = find('dashMessages');
  if (messages) watching.observe(messages, { childList: true, subtree: true, characterData: true });
  toEnd();
}

export function restoreThread(): void {
  watching?.disconnect();
  const thread = find('dashThread');
  if (thread && ST.th) putBack(thread, ST.th);
  ST.th = undefined;
}

/** The side panels hold widgets too: they show beside the main area, and are put away with it. */
function showSides(isShown: boolean): void {
  for (const side of document.querySelectorAll<HTMLElement>('#dashCenter > .dash-panel[data-zvs-hid]')) {
    const before = side.dataset['zvsHid'] ?? '-';
    side.style.display = !isShown ? 'none' : before === '-' ? '' : before;
  }
}

/** Brings the dashboard's main area onto the stage. */
export function adoptMain(host: Element): HTMLElement | undefined {
  const main = find('dashMain');
  const place = main && placeOf(main);
  if (!place) return undefined;
  ST.bm ??= { ...place, css: main.style.cssText };
  main.style.display = '';
  host.append(main);
  showSides(true);
  return main;
}

export function restoreBlocks(): void {
  const main = find('dashMain');
  find('zvsBlocksMid')?.remove();
  for (const marked of document.querySelectorAll('.zvs-bcenter, .zvs-bside')) marked.classList.remove('zvs-bcenter', 'zvs-bside');
  if (main && ST.bm) {
    putBack(main, ST.bm);
    main.style.cssText = ST.bm.css;
    showSides(false);
  }
  ST.bm = undefined;
}

/** Brings the chat box under the stage, unless the dock carries it over another page. */
export function adoptInput(): void {
  const [area, host] = [find('dashInputArea'), find('zvsInHost')];
  if (!area || !host || on._ZV_CHAT.open) return;
  if (area.parentElement !== host) {
    ST.ia ??= placeOf(area);
    host.append(area);
    on.renderQuickActions();
  }
  on._zvChatSetInputMode();
}

/** Gives the chat box back; one that the dock holds returns to its first place when that closes. */
export function restoreInput(): void {
  const [area, host, own] = [find('dashInputArea'), find('zvsInHost'), ST.ia];
  ST.ia = undefined;
  if (!area || !own) return;
  const held = on._ZV_CHAT.held?.input;
  if (held && held.parent === host) Object.assign(held, own);
  else if (area.parentElement === host) putBack(area, own);
  on._zvChatSetInputMode();
}
