import { on } from '#core/page/handlers.ts';
import type { Anchor } from '#core/page/kit/float.ts';
import { type MenuEntry, openMenu } from '#core/page/kit/menu.ts';
import { _zvAskModal } from '#core/page/questions.ts';
import { domOf } from '#core/shared/domain.ts';
import { _navFixedTop, barOf, isShortcut, type NavItem } from '../shared/nav-item.ts';
import { rowWith } from './bars.ts';
import { _zvNavHide, takePlaceOf } from './items.ts';
import { _zvUiMode } from './mode.ts';
import { _navShortcutAdd, _navShortcutRemove } from './shortcuts.ts';

async function addApp(beside: NavItem): Promise<void> {
  const fields = [{ key: 'app', label: 'Name', placeholder: 'As your computer calls it', required: true }];
  const typed = await _zvAskModal('Add an application', fields, { ok: 'Add' });
  const app = typed?.['app']?.trim();
  if (app) _navShortcutAdd({ kind: 'app', label: app, app }, barOf(beside), beside.id);
}

/** The address as the browser reads it; one without a scheme is taken as a website's. */
function addressOf(text: string): URL | null {
  const address = URL.parse(/^[a-z][a-z0-9+.-]*:\/\//i.test(text) ? text : `https://${text}`);
  // Chromium takes words for a host: "our intranet" is "our%20intranet".
  return address && /^https?:$/.test(address.protocol) && !address.hostname.includes('%') ? address : null;
}

/** What is no address is asked for again, as it was typed. */
async function addSite(beside: NavItem, before: Record<string, string> = {}): Promise<void> {
  const hint = before['url'] ? 'This is no web address. One looks like example.com.' : '';
  const fields = [
    { key: 'url', label: 'Address', value: before['url'], hint, required: true },
    { key: 'label', label: 'Name', value: before['label'] },
  ];
  const typed = await _zvAskModal('Add a website', fields, { ok: 'Add' });
  if (!typed) return;
  const address = addressOf(typed['url']?.trim() ?? '');
  if (!address) return addSite(beside, typed);
  const label = typed['label']?.trim() || domOf(typed['url']);
  _navShortcutAdd({ kind: 'link', label, url: address.href }, barOf(beside), beside.id);
}

/** Moves an item past the one drawn before or after it, be that a line. */
function moveEntries(item: NavItem): MenuEntry[] {
  const row = rowWith(item);
  const at = row.indexOf(item);
  const lies = item.hidden || barOf(item) === 'top' || barOf(item) === 'footer';
  const entry = (to: 'left' | 'right' | 'up' | 'down', other: NavItem | undefined): MenuEntry => ({
    label: `Move ${to}`,
    icon: to,
    disabled: !other,
    run: () => other && takePlaceOf(item.id, other.id),
  });
  return [entry(lies ? 'left' : 'up', row[at - 1]), entry(lies ? 'right' : 'down', row[at + 1])];
}

function hideEntries(item: NavItem): MenuEntry[] {
  // the header always shows its own two
  if (_navFixedTop(item.id)) return [];
  if (isShortcut(item)) return ['line', { label: 'Remove the shortcut', icon: 'close', run: () => _navShortcutRemove(item.id) }];
  const here = _zvUiMode() === 'life' ? 'Hide in life mode' : 'Hide in work mode';
  return [
    'line',
    { label: here, icon: 'eyeoff', run: () => _zvNavHide(item.id, 'mode') },
    { label: 'Hide everywhere', icon: 'ban', run: () => _zvNavHide(item.id) },
  ];
}

/** The menu of one item on a bar, opened by a right click or by the keyboard's menu key. */
export function openBarMenu(anchor: Anchor, item: NavItem): void {
  const menu = openMenu(
    anchor,
    [
      { label: 'Add an application…', icon: 'monitor', run: () => addApp(item) },
      { label: 'Add a website…', icon: 'globe', run: () => addSite(item) },
      'line',
      ...moveEntries(item),
      ...hideEntries(item),
      'line',
      { label: 'Menu manager', icon: 'menu', run: () => on.goPanel('menus') },
    ],
    'Menu item',
  );
  menu.id = 'zvNavCtx';
}
