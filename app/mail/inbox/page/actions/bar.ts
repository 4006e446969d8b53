/** The bar of actions over the open conversation. */
import { call, checked, event, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button, checkbox, icon, iconButton, type IconKey, openMenu } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { _inboxLiveHash, _inboxThreadData, threadIds } from '../conversation/context.ts';
import { _inboxFitHeight, byId, layoutOfView } from '../lists/frame.ts';
import { eventsTip, inviteTip, refreshTip, syncTip } from '../lists/tips.ts';
import { inbox } from '../state.ts';
import { _inboxBarItems, _inboxBarItemsSave, type Arranged, barItems, isOffered } from './bar-items.ts';
import { below, openPopover, refillPopover } from './popover.ts';

const styleKey = 'zovira_inbox_barstyle';
const styles = { both: 'icons + text', icons: 'icons only', text: 'text only' };
type Style = 'both' | 'icons' | 'text';
const nextStyle: Record<Style, Style> = { both: 'icons', icons: 'text', text: 'both' };

export function _inboxBarStyle(): Style {
  const style = kept(styleKey);
  return style === 'icons' || style === 'text' ? style : 'both';
}

export function _inboxBarRun(key: string, given: string, msgId: string, press: MouseEvent): unknown {
  const hash = _inboxLiveHash(given);
  const context = _inboxThreadData[hash];
  const message = context?.msgs.find(({ id }) => id === msgId) ?? context?.msgs.at(-1) ?? inbox._inboxOpenMsgObj;
  if (!message) return showToast({ kind: 'warning', title: 'Thread not loaded' });
  // The list beside it writes the conversation's context anew with each new mail, and that names no message.
  if (context) context.replyToId = message.id;
  const ids = context?.msgs.length ? threadIds(context) : [message.id];
  return barItems[key]?.run({ hash, title: context?.title ?? message.subject, ids, message }, press);
}

/** What the top bar offers too while a bucket's mail doesn't show. */
function general(label: string, key: IconKey, press: Call, title: string, mark: Record<string, string>): Html {
  const style = _inboxBarStyle();
  const own = { class: 'btn small zvBSL-b', title, 'aria-label': label, onclick: press, ...mark };
  return html`<button type="button"${attributes(own)}>${style !== 'text' && icon(key, 's')}${style !== 'icons' && html`<span class="zvAbLbl">${label}</span>`}</button>`;
}

/** The bar over a conversation, beside an account's mail with the verbs of mail in general; without a conversation, these alone. */
export function _inboxActionBarHtml(hash: string, msgId: string): Html {
  inbox._inboxBarLast = { hash, msgId };
  const style = _inboxBarStyle();
  const isOpen = Boolean(hash || msgId);
  const one = ({ k }: Arranged): Html => {
    const { label, tip, danger, icon: key } = barItems[k]!;
    const own = {
      class: danger ? 'btn small danger' : 'btn small',
      title: tip ?? label,
      'aria-label': label,
      onclick: call('_inboxBarRun', k, hash, msgId, event),
    };
    return html`<button type="button"${attributes(own)}>${style !== 'text' && icon(key, 's')}${style !== 'icons' && html`<span class="zvAbLbl">${label}</span>`}</button>`;
  };
  const pinned = isOpen ? _inboxBarItems().filter((item) => item.on && isOffered(item)) : [];
  const isBucket = layoutOfView() === 'buckets';
  const fetching =
    isBucket &&
    html`${general('Refresh', 'refresh', call('loadInboxPage'), refreshTip, { 'data-zv-bsl': '1' })}${general('Sync', 'download', call('_inboxSync'), syncTip, { 'data-zv-bsl': '1' })}`;
  const events =
    isBucket &&
    on._zvUiMode() !== 'life' &&
    general('Events', 'calendar', call('_evtListToggle', event), eventsTip, { 'data-zv-bslx': 'evt' });
  const hasInvite = pinned.some(({ k }) => k === 'invite');
  const invite = isBucket && !hasInvite && general('Invite', 'calendarday', call('_zvInviteNew'), inviteTip, { 'data-zv-bslx': 'inv' });
  const first = Math.max(
    0,
    pinned.findIndex(({ k }) => k === 'reply'),
  );
  return html`<div class="inb-bar-row" data-style="${style}" role="toolbar" aria-label="Actions on this conversation">
    ${pinned.slice(0, first).map(one)}${fetching}${pinned.slice(first).map((item) => html`${one(item)}${item.k === 'invite' && events}`)}${!hasInvite && [invite, events]}
    ${isOpen && iconButton({ label: 'More', icon: 'more', small: true, press: call('_inboxBarMore', event, hash, msgId) })}<span class="grow"></span>
    ${button({ label: 'Aa', kind: 'quiet', small: true, press: call('_inboxBarStyleCycle'), more: { title: 'Icons, text or both' } })}
  </div>`;
}

/** Fills the slot that shows; false when there is none, and the caller draws the bar as a row of its own. */
export function _inboxBarMount(hash: string, msgId: string): boolean {
  const slots = [...document.querySelectorAll('[id=inbBarSlot]')];
  // To ask what shows has the page laid out.
  const slot = (slots.length > 1 && slots.find((one) => one.checkVisibility())) || slots[0];
  if (!slot) return false;
  // What a button does names the message, which is another one after an answer.
  const focused = slot.contains(document.activeElement) ? document.activeElement?.ariaLabel : undefined;
  slot.innerHTML = _inboxActionBarHtml(hash, msgId).text;
  if (focused) slot.querySelector<HTMLElement>(`[aria-label="${CSS.escape(focused)}"]`)?.focus({ preventScroll: true });
  requestAnimationFrame(_inboxFitHeight);
  return true;
}

function redraw(): void {
  const { hash, msgId = '' } = inbox._inboxBarLast ?? {};
  if (hash === undefined || _inboxBarMount(hash, msgId)) return;
  const row = byId('inbThreadBarFallback');
  if (row) row.innerHTML = _inboxActionBarHtml(hash, msgId).text;
}

export function _inboxBarStyleCycle(): void {
  const style = nextStyle[_inboxBarStyle()];
  keep(styleKey, style);
  showToast({ kind: 'success', title: `Action bar: ${styles[style]}` });
  redraw();
}

export function _inboxBarMore(press: MouseEvent, hash: string, msgId: string): void {
  const entries = _inboxBarItems()
    .filter((item) => !item.on && isOffered(item))
    .map(({ k }) => {
      const { label, icon: key, danger = false } = barItems[k]!;
      return { label, icon: key, danger, run: () => _inboxBarRun(k, hash, msgId, press) };
    });
  const customize = { label: 'Customize this bar…', icon: 'sliders', run: () => _inboxBarCustomize(press) } as const;
  openMenu(press.currentTarget as Element, [...entries, ...(entries.length ? ['line' as const] : []), customize], 'More', 'end');
}

export function _inboxBarCustomize(press?: MouseEvent | null, inPlace = false): void {
  const line = ({ k, on }: Arranged): Html => {
    const { label } = barItems[k]!;
    const move = (step: -1 | 1, way: 'up' | 'down'): Html =>
      iconButton({
        label: `Move ${label} ${way}`,
        icon: way,
        small: true,
        press: call('_inboxBarMove', k, step, event),
        more: { id: `inbBar_${k}_${way}` },
      });
    const pin = checkbox({ label, checked: on, change: call('_inboxBarPin', k, checked) });
    return html`<div class="row">${pin}<span class="grow"></span>${move(-1, 'up')}${move(1, 'down')}</div>`;
  };
  const content = html`<h3>On the bar</h3>${_inboxBarItems().filter(isOffered).map(line)}`;
  if (inPlace) refillPopover('zvBarPop', content);
  else openPopover('zvBarPop', below(press, 300, 140), 'Customize the action bar', content);
}

export function _inboxBarPin(key: string, pinned: boolean): void {
  _inboxBarItemsSave(_inboxBarItems().map((item) => (item.k === key ? { ...item, on: pinned } : item)));
  redraw();
}

/** Swaps an item with its neighbour among those that are offered. */
export function _inboxBarMove(key: string, step: -1 | 1, press?: Event): void {
  press?.stopPropagation();
  const items = _inboxBarItems();
  const offered = items.filter(isOffered);
  const at = offered.findIndex(({ k }) => k === key);
  const [one, other] = [offered[at], offered[at + step]];
  if (!one || !other) return;
  _inboxBarItemsSave(items.map((item) => (item === one ? other : item === other ? one : item)));
  _inboxBarCustomize(null, true);
  redraw();
}
