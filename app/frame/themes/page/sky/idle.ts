import { keep, kept } from '#core/page/kept.ts';
import { on } from '#core/page/handlers.ts';
import { topmost } from '#core/page/kit/float.ts';
import { html } from '#core/page/html.ts';
import { tickOption } from '../frame/options.ts';
import { _zvSpaceDeep, hold, mirrorTo } from './deep.ts';

const storedUnder = 'zovira_sky_idle';
const prefix = 'spaceidle:';
const choices: [seconds: number, label: string][] = [
  [0, 'Never'],
  [60, 'After 1 minute'],
  [120, 'After 2 minutes'],
  [300, 'After 5 minutes'],
  [600, 'After 10 minutes'],
  [1800, 'After 30 minutes'],
];
/** As long as the veil takes to cover the app; the style sheet fades by the same time. */
const fadeMs = 4000;

let up = false;
let roseAt = 0;
let firstMove: MouseEvent | undefined;
let lastTouch = Date.now();
let ownsSky = false;

const delay = (): number => Number(kept(storedUnder)) || 0;
const veil = (): HTMLElement | null => document.getElementById('zvSpaceVeil');

function hideBackdrop(hidden: boolean): void {
  const canvas = document.getElementById('zvSpaceDeep');
  if (canvas) canvas.style.visibility = hidden ? 'hidden' : '';
}

/** The veil stands in the topmost dialog, where it covers that too. */
function raiseVeil(): void {
  veil()?.remove();
  const made = document.createElement('div');
  const canvas = document.createElement('canvas');
  made.id = 'zvSpaceVeil';
  made.popover = 'manual';
  made.ariaHidden = 'true';
  made.append(canvas);
  topmost().append(made);
  made.showPopover();
  mirrorTo((picture) => {
    canvas.width = picture.width;
    canvas.height = picture.height;
    canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(picture);
  });
  // The fade runs only from a style that was in force.
  void made.offsetWidth;
  made.classList.add('on');
}

/** Raises the sky over the app. */
function rise(): void {
  if (up || document.hidden) return;
  if (!_zvSpaceDeep.isOn()) {
    ownsSky = hold(true);
    if (!ownsSky) return void hold(false);
    hideBackdrop(true);
  }
  up = true;
  roseAt = Date.now();
  firstMove = undefined;
  raiseVeil();
}

/** Brings the app back. The sky goes with the veil unless it has become the backdrop meanwhile. */
function fall(): void {
  if (!up) return;
  up = false;
  mirrorTo(null);
  veil()?.classList.remove('on');
  setTimeout(() => up || veil()?.remove(), 600);
  if (!ownsSky) return;
  ownsSky = false;
  hold(false);
  hideBackdrop(false);
}

/** A mouse that only trembles has not moved. */
function travelled(move: MouseEvent): boolean {
  firstMove ??= move;
  return Math.abs(move.clientX - firstMove.clientX) + Math.abs(move.clientY - firstMove.clientY) >= 6;
}

/** Any input brings the app back. What woke it from under the veil does nothing else. */
function touch(input: Event): void {
  lastTouch = Date.now();
  if (!up) return;
  if (input.type === 'mousemove' && !travelled(input as MouseEvent)) return;
  const isCovered = (Date.now() - roseAt) / fadeMs > 0.25;
  if (input.type !== 'mousemove' && isCovered) {
    input.stopImmediatePropagation();
    if (input.type === 'keydown' || input.type === 'mousedown') input.preventDefault();
  }
  fall();
}

function tickChoice(): void {
  tickOption(`option[value^="${prefix}"]`, `${prefix}${delay()}`, 'l');
}

/** Adds the choice of a delay to the theme list. */
function menu(): void {
  const list = document.getElementById('themeSelectBtn');
  if (!list || list.querySelector('[data-zv-idle]')) return;
  const options = choices.map(([seconds, label]) => html`<option value="${prefix}${seconds}" data-l="${label}">${label}</option>`);
  list.insertAdjacentHTML('beforeend', html`<optgroup label="Sky fades in when idle" data-zv-idle="1">${options}</optgroup>`.text);
  tickChoice();
}

function choose(change: Event): void {
  const { value } = change.target as HTMLSelectElement;
  if (!value.startsWith(prefix)) return;
  change.stopImmediatePropagation();
  const seconds = Number(value.slice(prefix.length)) || 0;
  keep(storedUnder, String(seconds));
  lastTouch = Date.now();
  tickChoice();
  on._themeSelSync();
  const title = seconds
    ? `The sky fades in after ${seconds / 60} ${seconds === 60 ? 'minute' : 'minutes'} untouched`
    : 'The sky stays behind the app';
  on.showToast({ kind: 'info', title, msg: seconds ? 'Move the mouse or press a key to come back.' : undefined });
}

function listen(to: Window): void {
  for (const type of ['mousemove', 'mousedown', 'keydown']) to.addEventListener(type, touch, { capture: true });
  // Scrolling never waits for these; the veil itself has nothing to scroll.
  for (const type of ['wheel', 'touchstart']) to.addEventListener(type, touch, { capture: true, passive: true });
}

const heard = new WeakSet<Document>();

/** What happens in a frame, such as a mail's or that of a page beside this one, never reaches the page's own listeners. */
function listenInFrames(within: Document): void {
  for (const { contentDocument, contentWindow } of within.querySelectorAll('iframe')) {
    if (!contentDocument || !contentWindow) continue;
    if (!heard.has(contentDocument)) listen(contentWindow);
    heard.add(contentDocument);
    listenInFrames(contentDocument);
  }
}

/** Watches for a window that is left untouched. */
export function bootIdle(): void {
  menu();
  document.getElementById('themeSelectBtn')?.addEventListener('change', choose, { capture: true });
  // A page that is read beside another lies under the veil of that one.
  if (new URLSearchParams(location.search).has('zvsplit')) return;
  listen(window);
  document.addEventListener('visibilitychange', () => {
    lastTouch = Date.now();
    if (document.hidden) fall();
  });
  addEventListener('storage', ({ key }) => key === storedUnder && tickChoice());
  setInterval(() => {
    const seconds = delay();
    if (seconds) listenInFrames(document);
    if (seconds && Date.now() - lastTouch >= seconds * 1000) rise();
  }, 1000);
}
