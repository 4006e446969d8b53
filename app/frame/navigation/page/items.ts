import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import type { Config } from '#core/shared/config.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { defaultItems } from '../shared/default-items.ts';
import { type Bar, hideFlag, isHidden, isPinned, type Mode, moveBefore, type NavItem, placement } from '../shared/nav-item.ts';
import { _zvUiMode } from './mode.ts';

/** The one list behind every menu. Features add and remove their own entries, then call `applyNav`. */
export const _navItems: NavItem[] = [];
export let _navPlacement: Bar = 'left';
export let _navIconsOnly = false;

/** Nothing is saved over a list that couldn't be read. */
let known = false;

/** Takes over the stored list; a new install starts with the shipped one. What features added meanwhile stays. */
export function takeItems(config: Config | undefined): void {
  known = config !== undefined;
  const added = _navItems.splice(0);
  const stored = Array.isArray(config?.navItems) ? config.navItems.filter(Boolean) : structuredClone(defaultItems);
  _navItems.push(...stored, ...added.filter((item) => !stored.some(({ id }) => id === item.id)));
  _navPlacement = config?.navPlacement ?? 'left';
  _navIconsOnly = Boolean(config?.navIconsOnly);
}

let saving = 0;

async function save(name: string, change: Config): Promise<void> {
  saving++;
  const saved = await ask(writeConfig, change);
  saving--;
  if (!saved.ok) console.warn(`[nav] ${name}: ${saved.error}`);
}

/** Takes over what another window made of the menus; `before` is the list as this one last read it. */
export function followItems(config: Config, before: readonly NavItem[] = defaultItems): void {
  const ours = [_navItems, _navPlacement, _navIconsOnly];
  const theirs = [config.navItems ?? _navItems, config.navPlacement ?? 'left', Boolean(config.navIconsOnly)];
  if (saving || JSON.stringify(ours) === JSON.stringify(theirs)) return;
  const own = _navItems.filter(({ id }) => !before.some((item) => item.id === id));
  _navItems.splice(0, Infinity, ...own);
  takeItems(config);
  on.applyNav();
}

export async function saveNavItems(): Promise<void> {
  if (known) await save('saveNavItems', { navItems: _navItems });
}

/** Whether an item is kept out of the menus, in the current mode or the given one. */
export function _navItemHidden(item: NavItem | null | undefined, mode: Mode = _zvUiMode()): boolean {
  return isHidden(item, mode);
}

/** Puts an item before another, on the bar where that one is; at the end without one. */
export function _zvNavMoveBefore(dragId: string, targetId?: string): void {
  if (!moveBefore(_navItems, dragId, targetId)) return;
  console.debug(`[nav] moved ${dragId} before ${targetId || '(end)'}`);
  void saveNavItems();
  on.applyNav();
}

/** Gives an item the place of another on its bar, which makes room. */
export function takePlaceOf(itemId: string, otherId: string): void {
  const [from, to] = [itemId, otherId].map((id) => _navItems.findIndex((item) => item.id === id)) as [number, number];
  if (from < 0 || to < 0) return;
  _navItems.splice(to, 0, ..._navItems.splice(from, 1));
  void saveNavItems();
  on.applyNav();
}

/** Takes an item off the bars: with the scope `mode` in the current mode alone, else everywhere. */
export function _zvNavHide(id: string, scope?: string): void {
  document.getElementById('zvNavCtx')?.hidePopover();
  const found = _navItems.filter((item) => item.id === id);
  for (const item of found) {
    if (scope === 'mode') item[hideFlag(_zvUiMode())] = true;
    // the icons of the header are out of the menus already
    else if (isPinned(item, _zvUiMode())) item.hiddenWork = item.hiddenLife = true;
    else item.hidden = true;
  }
  if (!found.length) return;
  on.applyNav();
  void saveNavItems();
  showToast({ kind: 'success', title: 'Hidden from menu', msg: 'Bring it back in Settings → menu manager.' });
}

/** Moves every item to one bar, once; each can go elsewhere afterwards. */
export async function saveNavPlacement(value: string): Promise<void> {
  _navPlacement = placement(value);
  for (const item of _navItems) item.bar = _navPlacement;
  on.applyNav();
  await save('saveNavPlacement', { navPlacement: _navPlacement });
  await saveNavItems();
}

export async function saveNavIconsOnly(value: boolean): Promise<void> {
  _navIconsOnly = Boolean(value);
  on.applyNav();
  await save('saveNavIconsOnly', { navIconsOnly: _navIconsOnly });
}
