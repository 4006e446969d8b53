import { attributes, html, type Html } from '../html.ts';
import { icon as draw, type IconKey } from '../icons/icon.ts';
import { type Anchor, openFloat, type Side } from './float.ts';
import { keyHint } from './marks.ts';

export interface MenuItem {
  label: string;
  /** A second line, for what the label can't say. */
  detail?: string;
  icon?: IconKey | undefined;
  /** The id of its element, for those who look for it. */
  id?: string;
  /** The key that does the same without the menu. */
  hint?: string;
  on?: boolean;
  danger?: boolean;
  /** It can't be chosen now. The keys still lead to it, for its words say why. */
  disabled?: boolean;
  run?(): unknown;
  /** A menu of its own, opened at the side. */
  items?: MenuEntry[];
}
export type MenuEntry = MenuItem | { heading: string } | 'line';

function entryHtml(entry: MenuEntry, at: number): Html {
  if (entry === 'line') return html`<hr />`;
  if ('heading' in entry) return html`<h3 role="presentation">${entry.heading}</h3>`;
  const { id, label, detail, icon, hint, on, danger, disabled, items } = entry;
  const words = detail ? html`<span class="two-lines">${label}<small>${detail}</small></span>` : label;
  const role = on === undefined ? 'menuitem' : 'menuitemradio';
  const classes = [on && 'on', disabled ? 'muted' : danger && 'danger'].filter(Boolean).join(' ');
  const own = {
    id,
    type: 'button',
    role,
    tabindex: -1,
    'aria-disabled': disabled && 'true',
    class: classes || undefined,
    'data-at': at,
    'aria-checked': on === undefined ? undefined : String(on),
    'aria-haspopup': items && 'menu',
  };
  return html`<button${attributes(own)}>${icon && draw(icon)}${words}<span class="grow"></span>${on && draw('check', 's')}${hint && keyHint(hint)}${items && draw('right', 's')}</button>`;
}

/** So soon after a letter, the next one goes on with its word. */
const typingMs = 1000;

interface Typed {
  word: string;
  at: number;
}

const nameOf = (item: HTMLElement | undefined): string => item?.textContent.trim().toLowerCase() ?? '';

/** The item whose name begins with what is being typed, with its blanks or without; the same letter again leads to the next one. */
function named(items: HTMLElement[], now: number, key: string, typed: Typed): HTMLElement | undefined {
  const goesOn = typed.word && performance.now() - typed.at < typingMs;
  // Else the space bar chooses.
  if (key.length !== 1 || (key === ' ' && !(goesOn && nameOf(items[now]).startsWith(`${typed.word} `)))) return undefined;
  const letter = key.toLowerCase();
  Object.assign(typed, { word: goesOn ? typed.word + letter : letter, at: performance.now() });
  const begins = (word: string, from: number): HTMLElement | undefined =>
    [...items.slice(from), ...items].find((item) => [nameOf(item), nameOf(item).replaceAll(' ', '')].some((name) => name.startsWith(word)));
  const { word } = typed;
  if (word.length === 1) return begins(word, now + 1);
  return begins(word, Math.max(0, now)) ?? (word === letter.repeat(word.length) ? begins(letter, now + 1) : undefined);
}

function follow(menu: HTMLElement, key: string, typed: Typed): boolean {
  const items = [...menu.querySelectorAll<HTMLElement>(':scope > button')];
  const now = items.indexOf(document.activeElement as HTMLElement);
  const steps: Record<string, number> = {
    ArrowDown: now + 1,
    ArrowUp: now <= 0 ? items.length - 1 : now - 1,
    Home: 0,
    End: items.length - 1,
  };
  const next = named(items, now, key, typed) ?? (key in steps ? items[(steps[key] ?? 0) % items.length] : undefined);
  next?.focus();
  return next !== undefined;
}

/** Opens a menu at an element or at the pointer. Arrows, Home, End and the letters of a name move; Enter runs. */
export function openMenu(anchor: Anchor, entries: MenuEntry[], label = 'Menu', side: Side = 'below', id?: string): HTMLElement {
  const menu = openFloat(anchor, { content: html`${entries.map(entryHtml)}`, label, id, look: 'menu', side });
  menu.querySelector<HTMLElement>(':scope > button:not([aria-disabled])')?.focus();
  const choose = (button: HTMLElement): void => {
    const entry = entries[Number(button.dataset['at'])];
    if (typeof entry !== 'object' || 'heading' in entry || entry.disabled) return;
    if (entry.items) return void openMenu(button, entry.items, entry.label, 'beside');
    for (const open of document.querySelectorAll<HTMLElement>('.menu:popover-open')) open.hidePopover();
    entry.run?.();
  };
  menu.addEventListener('click', (press) => {
    const button = (press.target as Element).closest<HTMLElement>('button[data-at]');
    if (button?.parentElement === menu) choose(button);
  });
  const typed: Typed = { word: '', at: 0 };
  menu.addEventListener('keydown', (press) => {
    if ((press.target as Element).parentElement !== menu) return;
    const inner = press.key === 'ArrowRight' && (press.target as Element).ariaHasPopup;
    if (inner) choose(press.target as HTMLElement);
    else if (press.key === 'ArrowLeft' && side === 'beside') menu.hidePopover();
    else if (press.ctrlKey || press.metaKey || !follow(menu, press.key, typed)) return;
    press.preventDefault();
  });
  return menu;
}
