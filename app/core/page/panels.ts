import { place } from './frame.ts';
import { call, expose, on } from './handlers.ts';
import { html } from './html.ts';
import type { IconKey } from './icons/icon.ts';
import { empty, tryAgain, waitingRows } from './kit/waiting.ts';
import { completePage, isWhole } from './whole-page.ts';

/** A page of the app, shown in the main area one at a time. */
export interface Panel {
  key: string;
  label: string;
  /** Other words under which people look for it. */
  also?: string;
  icon: IconKey;
  /**
   * Draws the page into its place, each time the page is shown. Import the screen in here, so that it loads when
   * first opened: `open: async (place) => (await import('./screen.ts')).open(place)`. `again` when it was up already, as
   * when its menu item is pressed once more.
   */
  open(place: HTMLElement, again?: boolean): unknown;
  /** It needs no feature's second half, and shows before that is there. */
  early?: boolean;
  /**
   * The tables that the page shows; when one changes while the page is up, it is opened again, or `refresh` is asked. So it is
   * on a new day, also with an empty list: for figures up to today that no single write should have worked out anew.
   */
  tables?: string[];
  refresh?(place: HTMLElement, changed: Set<string>): unknown;
  /** Whether anything on a page without `tables`, which follows changes by itself, is among those that changed. */
  shows?(changed: Set<string>): boolean;
  /** Shows what belongs to other pages, such as one of their records: no menu leads here, and they mark the page it names. */
  within?(): string;
}

const known = new Map<string, Panel>();
const awaited = new Map<string, PromiseWithResolvers<void>>();
const followers: (() => void)[] = [];
let shown = '';

/** Adds a page. Its element gets the id `panel-` and the key. */
export function panel(given: Panel): void {
  if (known.has(given.key)) throw new Error(`there is a page ${given.key} already`);
  known.set(given.key, given);
  awaited.get(given.key)?.resolve();
}

/** Resolves once there is a page of this key: those of packs and of record types come when these have been read. */
export function panelAdded(key: string): Promise<void> {
  const there = awaited.get(key) ?? Promise.withResolvers<void>();
  awaited.set(key, there);
  if (known.has(key)) there.resolve();
  return there.promise;
}

export function removePanel(key: string): void {
  known.delete(key);
  document.getElementById(`panel-${key}`)?.remove();
  if (shown === key) shown = '';
}

/** Every page that a menu may lead to, in the order of being added. */
export function panels(): Panel[] {
  return [...known.values()].filter(({ within }) => !within);
}

export function panelOf(key: string): Panel | undefined {
  return known.get(key);
}

/** The key of the page that shows, or an empty text. */
export function shownPanel(): string {
  return shown;
}

/** Calls `work` each time a page has come into view, also when it shows something else than before. */
export function followPages(work: () => void): void {
  followers.push(work);
}

function elementOf(key: string): HTMLElement {
  const found = document.getElementById(`panel-${key}`);
  if (found) return found;
  const made = document.createElement('section');
  made.id = `panel-${key}`;
  made.className = 'panel';
  place('pages').append(made);
  return made;
}

async function draw(given: Panel, into: HTMLElement, again?: boolean): Promise<void> {
  const patience = setTimeout(() => {
    // A screen may have put up the one place that it fills.
    const bare = into.childElementCount === 1 && into.firstElementChild ? into.firstElementChild : into;
    if (!bare.childElementCount && !bare.textContent) bare.innerHTML = waitingRows({ title: `Loading ${given.label}…`, rows: 8 }).text;
  }, 120);
  try {
    if (!given.early && !isWhole()) await completePage();
    await given.open(into, again);
  } catch (error) {
    console.error(`[page] ${given.key}:`, error);
    const again = tryAgain(call('_panelAgain', given.key));
    into.innerHTML =
      html`<header class="head"><h1>${given.label}</h1></header>${empty({ text: `${given.label} could not be opened.`, action: again, alert: true })}`.text;
  } finally {
    clearTimeout(patience);
  }
}

/** Whether one of `tables` was written; `*` stands for all, when nobody knows which. */
export function touches(changed: Set<string>, tables: string[]): boolean {
  return changed.has('*') || tables.some((table) => changed.has(table));
}

/** Whether the page that is up would look different with what changed. */
export function isNews(changed: Set<string>): boolean {
  const given = known.get(shown);
  return given?.tables ? touches(changed, given.tables) : given?.shows?.(changed) === true;
}

/** Shows what is new on the page that is up, unless it shows none of the tables that changed. */
export async function refreshPanel(changed: Set<string>): Promise<void> {
  const given = known.get(shown);
  if (!given?.tables || !touches(changed, given.tables)) return;
  await draw(given.refresh ? { ...given, open: (into) => given.refresh?.(into, changed) } : given, elementOf(shown));
}

/** Draws a page before it is first shown, so that what stands on it can be found. */
export function preparePanel(key: string): void {
  const given = known.get(key);
  if (given && !document.getElementById(`panel-${key}`)) void draw(given, elementOf(key));
}

/** The next Tab leads to what the page holds. */
function beginAt(into: HTMLElement): void {
  into.tabIndex = -1;
  into.focus({ preventScroll: true });
  into.blur();
  into.removeAttribute('tabindex');
}

/** Whoever was on another page goes on in this one, and who stands in a menu stays there. The browser would go on from the page that was left, past this one. */
function takeAlong(into: HTMLElement): void {
  const focused = document.activeElement;
  const left = focused?.closest('.panel');
  if (focused === document.body || (left && left !== into)) beginAt(into);
}

/** The next Tab leads from wherever the focus is to the page that shows. */
export function tabIntoPage(): void {
  const into = document.getElementById(`panel-${shown}`);
  if (into) beginAt(into);
}

/** Whatever lay over the page is gone, and the focus with it: the next Tab leads to the page, not to the top of the window. */
export function goOnInPage(): void {
  const into = document.getElementById(`panel-${shown}`);
  if (into && document.activeElement === document.body) beginAt(into);
}

/** Puts a page in view as it was left, without drawing it; its place, when there is such a page. */
export function revealPanel(key: string): HTMLElement | undefined {
  if (!known.has(key)) return undefined;
  const into = elementOf(key);
  for (const other of place('pages').querySelectorAll(':scope > .panel.active')) if (other !== into) other.classList.remove('active');
  into.classList.add('active');
  if (shown !== key) takeAlong(into);
  shown = key;
  // Whoever brought it into view first notes where the window is now.
  for (const follow of followers) queueMicrotask(follow);
  return into;
}

/** Shows a page, at once; false when there is none of that key. Resolves when its screen is drawn. */
export async function showPanel(key: string): Promise<boolean> {
  const again = shown === key;
  const into = revealPanel(key);
  const given = known.get(key);
  if (!into || !given) return false;
  await draw(given, into, again);
  return true;
}

/** Goes to a page as the user would, with its stop in the history. */
export function goTo(key: string): void {
  if (on.goPanel) on.goPanel(key);
  else void showPanel(key);
}

export function _panelAgain(key: string): void {
  document.getElementById(`panel-${key}`)?.replaceChildren();
  void showPanel(key);
}

declare module './handlers.ts' {
  interface Handlers {
    _panelAgain: typeof _panelAgain;
  }
}
expose({ _panelAgain });
