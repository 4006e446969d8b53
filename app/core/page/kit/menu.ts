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
  const classes = [on && 'on', danger && 'danger'].filter(Boolean).join(' ');
  const own = {
    id,
    type: 'button',
    role,
    tabindex: -1,
    disabled,
    class: classes || undefined,
    'data-at': at,
    'aria-checked': on === undefined ? undefined : String(on),
    'aria-haspopup': items && 'menu',
  };
  return html`<button${attributes(own)}>${icon && draw(icon)}${words}<span class="grow"></span>${on && draw('check', 's')}${hint && keyHint(hint)}${items && draw('right', 's')}</button>`;
}

function follow(menu: HTMLElement, key: string): boolean {
  const items = [...menu.querySelectorAll<HTMLElement>(':scope > button:not([disabled])')];
  const now = items.indexOf(document.activeElement as HTMLElement);
  const steps: Record<string, number> = {
    ArrowDown: now + 1,
    ArrowUp: now <= 0 ? items.length - 1 : now - 1,
    Home: 0,
    End: items.length - 1,
  };
  const named =
    key.length === 1
      ? [...items.slice(now + 1), ...items].find((item) => item.textContent.trim().toLowerCase().startsWith(key.toLowerCase()))
      : undefined;
  const next = named ?? (key in steps ? items[(steps[key] ?? 0) % items.length] : undefined);
  next?.focus();
  return next !== undefined;
}

/** Opens a menu at an element or at the pointer. Arrows, Home, End and first letters move; Enter runs. */
export function openMenu(anchor: Anchor, entries: MenuEntry[], label = 'Menu', side: Side = 'below', id?: string): HTMLElement {
  const menu = openFloat(anchor, { content: html`${entries.map(entryHtml)}`, label, id, look: 'menu', side });
  const choose = (button: HTMLElement): void => {
    const entry = entries[Number(button.dataset['at'])];
    if (typeof entry !== 'object' || 'heading' in entry) return;
    if (entry.items) return void openMenu(button, entry.items, entry.label, 'beside');
    for (const open of document.querySelectorAll<HTMLElement>('.menu:popover-open')) open.hidePopover();
    entry.run?.();
  };
  menu.addEventListener('click', (press) => {
    const button = (press.target as Element).closest<HTMLElement>('button[data-at]');
    if (button?.parentElement === menu) choose(button);
  });
  menu.addEventListener('keydown', (press) => {
    if ((press.target as Element).parentElement !== menu) return;
    const inner = press.key === 'ArrowRight' && (press.target as Element).ariaHasPopup;
    if (inner) choose(press.target as HTMLElement);
    else if (press.key === 'ArrowLeft' && side === 'beside') menu.hidePopover();
    else if (press.ctrlKey || press.metaKey || !follow(menu, press.key)) return;
    press.preventDefault();
  });
  return menu;
}
