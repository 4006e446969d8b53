import { rememberFocus } from '#core/page/focus-again.ts';
import { call, on } from '#core/page/handlers.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { topmost } from '#core/page/kit/float.ts';
import { looksLike } from './paint.ts';

/** The card that is shown large, and all it takes to put it back as it was. */
interface Drawer {
  card: HTMLElement;
  /** Stands in the card's place on the page. */
  slot: HTMLElement;
  wrap: HTMLDialogElement;
  css: string;
  caps: { element: HTMLElement; maxHeight: string; overflowY: string }[];
  obs: MutationObserver;
  onKey(press: KeyboardEvent): void;
  bodyOv: string;
  focusAgain: ReturnType<typeof rememberFocus>;
}
export let _zvDrawer: Drawer | null = null;

/** Lets inner lists show all they hold; the drawer scrolls in their stead. */
function liftCaps(card: HTMLElement): Drawer['caps'] {
  const capped = [...card.querySelectorAll<HTMLElement>('*')].filter(
    (one) => getComputedStyle(one).maxHeight !== 'none' && one.scrollHeight > one.clientHeight,
  );
  return capped.map((element) => {
    const { maxHeight, overflowY } = element.style;
    Object.assign(element.style, { maxHeight: 'none', overflowY: 'visible' });
    return { element, maxHeight, overflowY };
  });
}

/** A folded card is open for as long as it is shown large. */
function setFolded(card: HTMLElement, isFolded: boolean): void {
  const body = card.querySelector<HTMLElement>(':scope > [data-cardbody]');
  if (body) body.hidden = isFolded;
}

function lift(card: HTMLElement, wrap: HTMLElement): Pick<Drawer, 'card' | 'slot' | 'css' | 'caps'> {
  const css = card.style.cssText;
  const slot = document.createElement('div');
  slot.className = 'card-slot';
  slot.style.cssText = `${css};height:${card.offsetHeight}px`;
  card.replaceWith(slot);
  card.style.cssText = '';
  card.dataset['expanded'] = '1';
  setFolded(card, false);
  wrap.append(card);
  return { card, slot, css, caps: liftCaps(card) };
}

/** Opens the card around a button in a drawer over the page. It is the same element: what is typed in it stays. */
export function _cardDrawerOpen(btn: HTMLElement): void {
  const card = btn.closest<HTMLElement>('.card');
  if (!card || _zvDrawer) return _cardDrawerClose();
  const wrap = document.createElement('dialog');
  wrap.className = 'dialog drawer card-drawer';
  wrap.ariaLabel = card.querySelector('h2')?.textContent ?? 'Card';
  wrap.innerHTML = iconButton({ label: 'Close', icon: 'close', press: call('_cardDrawerClose') }).text;
  const onKey = (press: KeyboardEvent): void => {
    // A field that is being changed in the card takes the key for itself.
    if (press.key !== 'Escape' || topmost() !== wrap || document.querySelector(':popover-open') || on._zvInlineActive) return;
    press.preventDefault();
    _cardDrawerClose();
  };
  const obs = new MutationObserver(() => _cardDrawerResync());
  const page = on._entityDetailState?.mountEl;
  const bodyOv = document.body.style.overflow;
  const focusAgain = rememberFocus();
  topmost().append(wrap);
  _zvDrawer = { ...lift(card, wrap), wrap, obs, onKey, bodyOv, focusAgain };
  document.body.style.overflow = 'hidden';
  document.addEventListener('keydown', onKey, { capture: true });
  wrap.addEventListener('click', (press) => press.target === wrap && _cardDrawerClose());
  // The browser closes it by itself where the key above was left to something else, such as a tip in view.
  wrap.addEventListener('close', _cardDrawerClose);
  wrap.showModal();
  if (page) obs.observe(page, { childList: true });
}

/** Runs every step, also after one that failed. */
function inTurn(...steps: (() => unknown)[]): void {
  for (const step of steps) {
    try {
      step();
    } catch (error) {
      console.warn('[page] the drawer:', error);
    }
  }
}

function putBack({ card, slot, css, caps }: Drawer): void {
  for (const { element, ...style } of caps) Object.assign(element.style, style);
  card.style.cssText = css;
  card.dataset['expanded'] = '0';
  setFolded(card, card.dataset['folded'] === '1');
  // Without its slot the page was drawn anew, and has a fresh copy of the card already.
  if (slot.isConnected) slot.replaceWith(card);
  else card.remove();
}

export function _cardDrawerClose(): void {
  const drawer = _zvDrawer;
  if (!drawer) return;
  _zvDrawer = null;
  inTurn(
    () => drawer.obs.disconnect(),
    () => document.removeEventListener('keydown', drawer.onKey, { capture: true }),
    () => putBack(drawer),
    () => drawer.wrap.remove(),
    () => (document.body.style.overflow = drawer.bodyOv),
    () => drawer.focusAgain(document),
  );
}

/** After the page was drawn anew: the drawer takes over the fresh copy of its card, unless that looks the same. */
export function _cardDrawerResync(): void {
  const drawer = _zvDrawer;
  if (!drawer || drawer.slot.isConnected) return;
  const root = on._entityDetailState?.mountEl ?? document;
  const fresh = root.querySelector<HTMLElement>(`.card[data-edkey="${CSS.escape(drawer.card.dataset['edkey'] ?? '')}"]`);
  if (!fresh) return _cardDrawerClose();
  if (looksLike(drawer.card, fresh)) return fresh.replaceWith(drawer.slot);
  const { scrollTop } = drawer.wrap;
  const focusAgain = rememberFocus();
  drawer.card.remove();
  Object.assign(drawer, lift(fresh, drawer.wrap));
  drawer.wrap.scrollTop = scrollTop;
  focusAgain(drawer.wrap);
}
