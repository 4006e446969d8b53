// Going places: the sections of a customer zone are folds on one long page, those of a Work Zone are pages of their own.
import { gliding } from '#core/page/gliding.ts';
import { tabOf } from '#zones/hub/shared/tabs.ts';
import { tabNamed } from '../shared/markdown.ts';
import { beacon } from './base/beacons.ts';
import { redraw, zone } from './base/state.ts';

export const homeKey = 'tab-home';
const currentKey = (key: string): string => (key === 'sec-qa' ? 'qa' : key);
const labelOf = (key: string): string | undefined => zone.drawn.panes.find((pane) => pane.key === key)?.label;
/** The business case counts as a document that was opened: its owner hears of who took it up. */
const tellOpened = (key: string): void => beacon(key === 'case' ? 'doc' : 'tab', labelOf(key));
const paneOf = (key: string): Element | null => document.querySelector(`[data-pane="${CSS.escape(key)}"]`);

export function zrOpen(key: string, scroll: boolean = false): void {
  zone.open?.add(key);
  redraw();
  if (scroll) paneOf(key)?.scrollIntoView({ behavior: gliding(), block: 'start' });
}

export function zrToggle(key: string): void {
  if (zone.open?.delete(key)) return redraw();
  zone.active = zone.inView = key;
  zrOpen(key);
  tellOpened(key);
}

export function switchTab(wanted: string): void {
  if (zone.PAYLOAD?.work) return wzShow(wanted, true);
  const key = currentKey(wanted);
  if (key !== zone.active) tellOpened(key);
  zone.active = zone.inView = key;
  [isChosen, hasMoved] = [true, false];
  const isPressed = document.activeElement?.matches('[data-tab], [data-zjump]');
  zrOpen(key, true);
  // Whoever went there by keyboard goes on there. Nobody else's focus is taken, such as that of a seller beside the preview.
  if (isPressed) paneOf(key)?.querySelector<HTMLElement>('.zp-pane-head')?.focus({ preventScroll: true });
}

/** The section that reached the reading line last, of those that are there. */
let reached = '';
const atLine = new Set<Element>();
/** The section that was pressed, or that the page opened with, is read until its reader scrolls on: a short one stays above the line. */
let isChosen = true;
let hasMoved = false;

let shownInStrip = '';

/** On a phone the tabs stand in a strip that is wider than the screen. It goes along with the reader, who may also move it. */
export function showLitTab(): void {
  const tab = document.querySelector<HTMLElement>('.zp-rail [aria-current="true"]');
  const key = tab?.dataset['tab'] ?? '';
  if (!tab || key === shownInStrip) return;
  shownInStrip = key;
  const strip = tab.parentElement!;
  if (strip.scrollWidth > strip.clientWidth)
    strip.scrollTo({ left: tab.offsetLeft - (strip.clientWidth - tab.offsetWidth) / 2, behavior: gliding() });
}

function lightReached(): void {
  if (!reached || isChosen) return;
  zone.inView = reached;
  for (const tab of document.querySelectorAll<HTMLElement>('[data-tab]')) tab.ariaCurrent = String(tab.dataset['tab'] === reached);
  showLitTab();
}

for (const movement of ['wheel', 'touchmove', 'pointerdown', 'keydown'])
  addEventListener(movement, () => (hasMoved = true), { capture: true, passive: true });
// The way to the section that was pressed is a scroll too, but nobody's movement.
addEventListener(
  'scroll',
  () => {
    if (!isChosen || !hasMoved) return;
    isChosen = false;
    lightReached();
  },
  { passive: true },
);

const readingLine = new IntersectionObserver(
  (entries) => {
    for (const { isIntersecting, target } of entries) atLine[isIntersecting ? 'add' : 'delete'](target);
    reached = [...atLine].at(-1)?.getAttribute('data-pane') ?? reached;
    lightReached();
  },
  { rootMargin: '-35% 0px -55% 0px' },
);

/** Lights the rail's tab of the section that is being read; a section that is watched already stays so. */
export function zrWatch(): void {
  if (zone.PAYLOAD?.work) return readingLine.disconnect();
  for (const pane of document.querySelectorAll('[data-pane]')) readingLine.observe(pane);
}

/** A jump link in a text. It answers false, so that the browser does not follow the link's own address. */
export function zGo(link: HTMLElement): false {
  const tab = tabNamed(zone.drawn.panes, link.dataset['zjump'] ?? '');
  if (tab) switchTab(tab.key);
  return false;
}

/** Opens the section in which something stands, scrolls to it and marks it for a moment. */
export function reveal(target: Element, block: ScrollLogicalPosition): void {
  const key = target.closest('[data-pane]')?.getAttribute('data-pane');
  if (key) zrOpen(key);
  if (target instanceof HTMLDetailsElement) target.open = true;
  target.scrollIntoView({ behavior: gliding(), block });
  target.animate({ outline: ['2px solid var(--accent)', '2px solid var(--accent)', '2px solid transparent'] }, 1800);
}

/** From an event of the timeline to the notes of its call. */
export function aeGo(callId: string): void {
  const entry = document.querySelector(`[data-call="${CSS.escape(callId)}"]`);
  const target = entry ?? document.querySelector(`[data-calls~="${CSS.escape(callId)}"]`);
  if (target) reveal(target, entry ? 'center' : 'start');
}

const reported = new Set([homeKey]);

/** Shows one page of a Work Zone. */
export function wzShow(wanted: string = homeKey, scroll: boolean = false): void {
  const key = labelOf(currentKey(wanted)) === undefined ? homeKey : currentKey(wanted);
  zone.active = zone.inView = key;
  redraw();
  const fragment = key === homeKey ? '' : `#p=${encodeURIComponent(key)}`;
  try {
    if (location.hash !== fragment) history.replaceState(null, '', location.pathname + location.search + fragment);
  } catch {
    // A sandboxed frame may not touch its address.
  }
  const bodyTop = Math.max(0, scrollY + (document.querySelector('.zp-body')?.getBoundingClientRect().top ?? 0) - 72);
  if (scroll && scrollY > bodyTop) scrollTo({ top: bodyTop, behavior: gliding() });
  if (!reported.has(key)) beacon('tab', labelOf(key));
  reported.add(key);
}

/** A tile or a row leads to its page; the keyboard goes on from there. */
export function wzGo(key: string): void {
  wzShow(key, true);
  document.querySelector<HTMLElement>('[data-pane]')?.focus({ preventScroll: true });
}

export function openAddressedPage(): void {
  const asked = new URLSearchParams(location.hash.slice(1));
  if (zone.PAYLOAD?.work) return wzShow(asked.get('p') ?? homeKey);
  // A link from a mail leads to one section, or to a kind of them, whatever its owner calls it.
  const [wanted, blocks = []] = [asked.get('section'), zone.PAYLOAD?.blocks];
  const block = blocks.find(({ id }) => id === wanted) ?? blocks.find(({ kind }) => kind === wanted);
  const key = wanted === 'qa' || block?.kind === 'qa' ? 'qa' : block && `sec-${tabOf(block)}`;
  if (key && labelOf(key) !== undefined) switchTab(key);
}
