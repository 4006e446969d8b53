import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon, isIcon } from '#core/page/icons/icon.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { openFloat } from '#core/page/kit/float.ts';
import { showToast } from '#core/page/toast.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import type { QuickAction } from '../../shared/quick-action.ts';

export async function _qaLoad(): Promise<QuickAction[]> {
  const config = await ask(readConfig, {});
  return 'ok' in config ? [] : (config.quickActions ?? []);
}

export async function _qaSave(list: QuickAction[]): Promise<boolean> {
  const saved = await ask(writeConfig, { quickActions: list });
  if (!saved.ok) showToast({ kind: 'error', title: 'Could not save the quick action', msg: saved.error });
  return saved.ok;
}

/** Changes the list as it is stored now; one that can't be read is not written over. Tells whether it was saved. */
export async function changeSaved(change: (list: QuickAction[]) => QuickAction[]): Promise<boolean> {
  const config = await ask(readConfig, {});
  if (!('error' in config)) return _qaSave(change(config.quickActions ?? []));
  showToast({ kind: 'error', title: 'Could not save the quick action', msg: String(config.error) });
  return false;
}

function line(action: QuickAction, index: number): Html {
  const edit = iconButton({ label: `Edit ${action.label}`, icon: 'pencil', small: true, press: call('_qaEdit', action, index) });
  return html`<div class="quick-action">
    <button type="button" class="btn grow" onclick="${call('_qaRun', action)}">${icon(isIcon(action.icon) ? action.icon : 'zap')}<span class="cut">${action.label}</span></button>${edit}
  </div>`;
}

/** Lists the saved quick actions over the chat box. */
export async function _qaMenu(): Promise<void> {
  const anchor = document.getElementById('dashQuickBtn');
  const saved = await _qaLoad();
  if (!anchor?.isConnected) return;
  const add = html`<button type="button" onclick="${call('_qaEdit', null, -1)}">${icon('plus')}New quick action…</button>`;
  const menu = openFloat(anchor, {
    label: 'Quick actions',
    content: html`<h3>Quick actions</h3>${saved.map(line)}${saved.length > 0 && html`<hr />`}${add}`,
  });
  menu.addEventListener('click', () => menu.hidePopover());
}
