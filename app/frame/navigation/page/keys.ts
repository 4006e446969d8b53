import { latinKey } from '#core/page/latin-key.ts';
import { onMac } from '#core/page/on-mac.ts';
import { on } from '#core/page/handlers.ts';
import { tabIntoPage } from '#core/page/panels.ts';
import { _navGoBack, _navGoFwd } from './history.ts';
import { openBarMenu } from './bar-menu.ts';
import { _navItems } from './items.ts';

/** While a question is open the page behind it waits: no key takes the user elsewhere from under it. */
function unlessAsked(go: () => unknown, among = 'dialog:modal'): () => unknown {
  return () => (document.querySelector(among) ? undefined : go());
}

/** The keys that work on every page; typing in a field keeps all others. */
function commandFor(press: KeyboardEvent): (() => unknown) | undefined {
  const key = latinKey(press);
  // with Alt they are others': a Mac pastes without the look by Command, Option, Shift and V
  const command = (press.metaKey || press.ctrlKey) && !press.altKey;
  if (command && !press.shiftKey && key === 'k') return unlessAsked(() => on._cmdkShow(), 'dialog:modal:not(.cmdk-over)');
  if (command && !press.shiftKey && key === ',') return unlessAsked(() => on.goPanel('config'));
  if (command && press.shiftKey && key === 'v') return () => on._captureOpen();
  if (command && press.shiftKey && key === 'n') return () => on._zvNoteOpen();
  if (onMac ? press.metaKey && key === '[' : press.altKey && key === 'arrowleft') return unlessAsked(_navGoBack);
  if (onMac ? press.metaKey && key === ']' : press.altKey && key === 'arrowright') return unlessAsked(_navGoFwd);
  return undefined;
}

function runKey(press: KeyboardEvent): void {
  const run = commandFor(press);
  if (!run) return;
  press.preventDefault();
  try {
    run();
  } catch (error) {
    console.warn('[nav]', error);
  }
}

/** Up and down walk along a side bar, as Tab does. */
function walk(press: KeyboardEvent): void {
  const button = press.target instanceof Element ? press.target.closest<HTMLElement>('.nav-item') : null;
  const step = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }[press.key];
  if (!button || !step || press.altKey || press.metaKey || press.ctrlKey) return;
  const all = [...(button.closest('nav, #topIcons')?.querySelectorAll<HTMLElement>('.nav-item') ?? [])];
  all[(all.indexOf(button) + step + all.length) % all.length]?.focus();
  press.preventDefault();
}

/** The item that the last key pressed. */
let pressedItem: string | undefined;

/** Who has just opened a page from a menu goes on there by Tab, and not through the rest of the menu. */
function goIntoPage({ key, shiftKey, target }: KeyboardEvent): void {
  const item = target instanceof Element ? target.closest<HTMLElement>('.nav-item') : null;
  const id = item?.dataset['navId'];
  if (key === 'Tab' && !shiftKey && id && id === pressedItem && item.matches('.on')) tabIntoPage();
  pressedItem = key === 'Enter' || key === ' ' ? id : undefined;
}

function openMenuOf(press: MouseEvent): void {
  const button = press.target instanceof Element ? press.target.closest<HTMLElement>('.nav-item') : null;
  const item = _navItems.find(({ id }) => id === button?.dataset['navId']);
  if (!button || !item) return;
  press.preventDefault();
  openBarMenu(button, item);
}

export function watchKeys(): void {
  addEventListener('keydown', runKey);
  document.querySelector('.app')?.addEventListener('keydown', (press) => {
    walk(press as KeyboardEvent);
    goIntoPage(press as KeyboardEvent);
  });
  document.querySelector('.app')?.addEventListener('contextmenu', (press) => openMenuOf(press as MouseEvent));
  // the two side buttons of a mouse
  addEventListener('mouseup', (press) => {
    const go = { 3: _navGoBack, 4: _navGoFwd }[press.button];
    if (!go) return;
    // A browser would go a step of its own.
    press.preventDefault();
    unlessAsked(go)();
  });
}
