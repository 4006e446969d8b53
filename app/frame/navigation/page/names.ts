import { on } from '#core/page/handlers.ts';
import { panelOf } from '#core/page/panels.ts';
import { _navResolvePanelId, defaultLabel } from '../shared/default-items.ts';
import type { NavItem } from '../shared/nav-item.ts';
import { labelFromId } from '../shared/page-label.ts';
import { _navItems } from './items.ts';

/** A page under the name that the user gave it, else under its own; nothing when only its id is known. */
export function knownLabel(id: string): string | undefined {
  const named = _navItems.find((item) => item.id === id) ?? _navItems.find((item) => _navResolvePanelId(item.id) === id);
  const type = id.startsWith('custom:') ? on._edtDef(id.slice(7)) : undefined;
  return named?.label || type?.label || panelOf(id)?.label || defaultLabel(id);
}

export function pageLabel(id: string): string {
  return knownLabel(id) ?? labelFromId(id);
}

/** What an item of the menus is called: one whose name was cleared goes by that of its page. */
export function itemLabel({ id, type, label, app, url }: NavItem): string {
  return label || app || url || (type === 'divider' ? 'the line' : pageLabel(id));
}
