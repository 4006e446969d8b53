import { ask } from '#core/page/ask.ts';
import { say, typed } from '#core/page/form-lines.ts';
import { call, element } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, field } from '#core/page/kit.ts';
import { openVault, saveVaultConfig, syncVault, vaultConfig } from '../shared/vault.ts';
import { tell, whilePressed } from './tell.ts';

/** Opens the Documents folder in the file manager, or the folder of a record type within it. */
export async function _vaultOpenFolder(sub = ''): Promise<void> {
  const answer = await ask(openVault, { sub });
  if (answer.ok) tell.done('Opened in Finder', answer.root);
  else tell.failed('Could not open the folder', answer.error);
}

export async function _vaultSettingsLoad(): Promise<void> {
  const answer = await ask(vaultConfig, {});
  const path = document.querySelector<HTMLInputElement>('#cfgVaultRoot');
  if (!answer.ok || !path) return;
  path.value ||= answer.root;
  say('cfgVaultRootNow', `current: ${answer.root}`);
}

export async function _vaultRootSave(control: HTMLButtonElement): Promise<void> {
  const root = typed('cfgVaultRoot');
  if (!root) return tell.failed('Enter a folder path');
  const saved = await whilePressed(control, 'Saving…', ask(saveVaultConfig, { root }));
  if (!saved.ok) return tell.failed('Save failed', saved.error);
  const synced = await whilePressed(control, 'Mirroring files…', ask(syncVault, {}));
  tell.done('Documents folder updated', synced.ok ? `${synced.mirrored} file(s) mirrored to ${saved.root}` : saved.root);
  await _vaultSettingsLoad();
}

export async function _vaultCardOpen(place: HTMLElement): Promise<void> {
  const hint = 'Every file lies here under its account, so that you find it without the app.';
  place.innerHTML = card({
    title: 'Documents folder',
    actions: button({ label: 'Open', icon: 'folder', small: true, press: call('_vaultOpenFolder') }),
    body: html`${field({ label: 'Folder', hint, more: { id: 'cfgVaultRoot', placeholder: '~/Documents/zovira', spellcheck: 'false' } })}
      <p id="cfgVaultRootNow" class="says muted" role="status"></p>
      <div class="acts">${button({ label: 'Save & mirror files', kind: 'line', small: true, press: call('_vaultRootSave', element) })}</div>`,
  }).text;
  await _vaultSettingsLoad();
}
