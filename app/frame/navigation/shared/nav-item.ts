export type Mode = 'work' | 'life';
export type Bar = 'top' | 'footer' | 'left' | 'right';

/** One entry of the menus, in the order they are drawn: a page, a shortcut out of the app, or a line between groups. */
export interface NavItem {
  id: string;
  label?: string;
  icon?: string;
  /** What its record type was called when the entry took that name over; any other `label` is the user's own. */
  typeLabel?: string;
  /** The bar it lives on; `top` when absent. */
  bar?: Bar;
  /** Together with `hidden`: pinned to the header's row of icons. */
  topbar?: boolean;
  hidden?: boolean;
  hiddenWork?: boolean;
  hiddenLife?: boolean;
  /** Put away by an industry pack; stronger than every other flag until a person brings the item back. */
  packHidden?: boolean;
  packShown?: boolean;
  type?: 'divider';
  kind?: 'app' | 'link';
  app?: string;
  url?: string;
}

export interface Shortcut {
  kind: 'app' | 'link';
  label: string;
  app?: string;
  url?: string;
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    navItems: NavItem[];
    navPlacement: Bar;
    navIconsOnly: boolean;
  }
}

/** The pages that the header carries itself, in words, whatever the list says. */
const fixedTop = new Set(['summary', 'inbox']);

export function _navFixedTop(id: string): boolean {
  return fixedTop.has(id);
}

export function isShortcut(item: NavItem): boolean {
  return item.kind === 'app' || item.kind === 'link';
}

export function barOf({ id, bar }: NavItem): Bar {
  return (!_navFixedTop(id) && bar) || 'top';
}

export function placement(value: unknown): Bar {
  return value === 'left' || value === 'right' || value === 'footer' ? value : 'top';
}

export function hideFlag(mode: Mode): 'hiddenLife' | 'hiddenWork' {
  return mode === 'life' ? 'hiddenLife' : 'hiddenWork';
}

export function isHidden(item: NavItem | null | undefined, mode: Mode): boolean {
  if (!item || item.packHidden || _navFixedTop(item.id) || item.hidden) return true;
  return Boolean(item[hideFlag(mode)]);
}

/** Whether an item stands in the header's row of icons, where `hidden` keeps it out of the menus alone. */
export function isPinned(item: NavItem, mode: Mode): boolean {
  return Boolean(item.topbar && item.hidden && !item.packHidden && !item[hideFlag(mode)]);
}

/**
 * Takes an item out of the list and puts it before another, whose bar and flags it adopts; order alone never moves an
 * item between bars. Without a target that can be one (a divider can't) it goes to the end. False when nothing changed.
 */
export function moveBefore(items: NavItem[], dragId: string, targetId?: string): boolean {
  if (!dragId || dragId === targetId) return false;
  const find = (id?: string): NavItem | undefined => items.find((item) => item && item.type !== 'divider' && item.id === id);
  const dragged = find(dragId);
  const target = targetId ? find(targetId) : undefined;
  if (!dragged) return false;
  items.splice(items.indexOf(dragged), 1);
  if (target) Object.assign(dragged, { bar: barOf(target), topbar: Boolean(target.topbar), hidden: Boolean(target.hidden) });
  items.splice(target ? items.indexOf(target) : items.length, 0, dragged);
  return true;
}

/** A new shortcut as it stands on a bar; `now` and the random tail keep two of them apart. */
export function makeShortcut(spec: Shortcut, hint: unknown, now: number): NavItem {
  const bar = placement(hint);
  const tail = Math.random().toString(36).slice(2, 5).padEnd(3, '0');
  return {
    id: `${spec.kind === 'app' ? 'zvapp-' : 'zvlink-'}${now.toString(36)}${tail}`,
    hidden: false,
    bar,
    topbar: bar === 'top',
    ...spec,
  };
}
