import { on } from '#core/page/handlers.ts';
import type { Anchor } from '#core/page/kit/float.ts';
import { type MenuEntry, openMenu } from '#core/page/kit/menu.ts';
import { _zvAskModal } from '#core/page/questions.ts';
import { barOf, isShortcut, type NavItem } from '../shared/nav-item.ts';
import { _navItems, _zvNavHide, _zvNavMoveBefore } from './items.ts';
import { _zvUiMode } from './mode.ts';
import { _navShortcutAdd, _navShortcutRemove } from './shortcuts.ts';

async function addApp(beside: NavItem): Promise<void> {
  const fields = [{ key: 'app', label: 'Name', placeholder: 'As your computer calls it', required: true }];
  const typed = await _zvAskModal('Add an application', fields, { ok: 'Add' });
  const app = typed?.['app']?.trim();
  if (app) _navShortcutAdd({ kind: 'app', label: app, app }, barOf(beside), beside.id);
}

/** The address as the browser reads it; one without a scheme is taken as a web site's. */
function addressOf(text: string): URL | null {
  const address = URL.parse(/^[a-z][a-z0-9+.-]*:\/\//i.test(text) ? text : `https://${text}`);
  return address && /^https?:$/.test(address.protocol) ? address : null;
}

/** What is no address is asked for again, as it was typed. */
async function addSite(beside: NavItem, before: Record<string, string> = {}): Promise<void> {
  const hint = before['url'] ? 'This is no web address. One looks like example.com.' : '';
  const fields = [
    { key: 'url', label: 'Address', value: before['url'], hint, required: true },
    { key: 'label', label: 'Name', value: before['label'] },
  ];
  const typed = await _zvAskModal('Add a web site', fields, { ok: 'Add' });
  if (!typed) return;
  const address = addressOf(typed['url']?.trim() ?? '');
  if (!address) return addSite(beside, typed);
  const label = typed['label']?.trim() || address.hostname.replace(/^www\./, '');
  _navShortcutAdd({ kind: 'link', label, url: address.href }, barOf(beside), beside.id);
}

/** Moves an item one place up or down among those of its bar. */
function moveEntries(item: NavItem): MenuEntry[] {
  const beside = _navItems.filter(
    (other) => other.type !== 'divider' && barOf(other) === barOf(item) && Boolean(other.hidden) === Boolean(item.hidden),
  );
  const at = beside.indexOf(item);
  const [back, on] =
    item.hidden || barOf(item) === 'top' || barOf(item) === 'footer' ? (['left', 'right'] as const) : (['up', 'down'] as const);
  return [
    { label: `Move ${back}`, icon: back, disabled: at <= 0, run: () => _zvNavMoveBefore(item.id, beside[at - 1]?.id) },
    {
      label: `Move ${on}`,
      icon: on,
      disabled: at < 0 || at >= beside.length - 1,
      run: () => _zvNavMoveBefore(beside[at + 1]?.id ?? '', item.id),
    },
  ];
}

/** The menu of one item on a bar, opened by a right click or by the keyboard's menu key. */
export function openBarMenu(anchor: Anchor, item: NavItem): void {
  const menu = openMenu(
    anchor,
    [
      { label: 'Add an application…', icon: 'monitor', run: () => addApp(item) },
      { label: 'Add a web site…', icon: 'globe', run: () => addSite(item) },
      'line',
      ...moveEntries(item),
      'line',
      ...(isShortcut(item)
        ? [{ label: 'Remove the shortcut', icon: 'close' as const, run: () => _navShortcutRemove(item.id) }]
        : [
            {
              label: _zvUiMode() === 'life' ? 'Hide in life mode' : 'Hide in work mode',
              icon: 'eyeoff' as const,
              run: () => _zvNavHide(item.id, 'mode'),
            },
            { label: 'Hide everywhere', icon: 'ban' as const, run: () => _zvNavHide(item.id) },
          ]),
      'line',
      { label: 'Menu manager', icon: 'menu', run: () => on.goPanel('menus') },
    ],
    'Menu item',
  );
  menu.id = 'zvNavCtx';
}
