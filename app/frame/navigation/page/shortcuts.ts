import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { openApp } from '../shared/app-routes.ts';
import { makeShortcut, type NavItem, type Shortcut } from '../shared/nav-item.ts';
import { _navItems, _zvNavMoveBefore, saveNavItems } from './items.ts';

/** What a press on an item does, on every bar. */
export function _navActivate(item: NavItem): void {
  if (item.kind === 'app') return void _navOpenApp(item.app || item.label || '');
  if (item.kind !== 'link') return void on.goPanel(item.id);
  try {
    open(new URL(item.url ?? ''), '_blank', 'noopener');
  } catch (error) {
    showToast({ kind: 'error', title: 'Could not open it', msg: (error as Error).message });
  }
}

export async function _navOpenApp(name: string): Promise<void> {
  const opened = await ask(openApp, { name });
  if (!opened.ok) showToast({ kind: 'error', title: `Could not open ${name}`, msg: opened.error });
}

export function _navShortcutAdd(spec: Shortcut, barHint?: string, beforeId?: string): void {
  const item = makeShortcut(spec, barHint, Date.now());
  _navItems.push(item);
  if (beforeId) _zvNavMoveBefore(item.id, beforeId);
  else {
    void saveNavItems();
    on.applyNav();
  }
  const click = spec.kind === 'app' ? 'Click it to bring the app to the front.' : 'Click it to open the site in your browser.';
  showToast({ kind: 'success', title: `Added ${spec.label}`, msg: `${click} Drag it to move it, right-click to remove it.` });
}

export function _navShortcutRemove(id: string): void {
  document.getElementById('zvNavCtx')?.hidePopover();
  const gone = _navItems.filter((item) => item.id === id);
  for (const item of gone) _navItems.splice(_navItems.indexOf(item), 1);
  void saveNavItems();
  on.applyNav();
  if (gone[0])
    showToast({ kind: 'success', title: `Removed ${gone[0].label || 'the shortcut'}`, msg: 'It is off every bar. Nothing else changed.' });
}
