import type { Config } from '#core/shared/config.ts';
import { _trayGet } from './ask-server.ts';
import { settingsIn } from './json-file.ts';
import { runInFront } from './main-window.ts';
import type { Shell } from './shell.ts';

const usual = 'Alt+Space';
const spare = 'CommandOrControl+Shift+Y';

/** Registers the shortcut that opens the search from anywhere. */
export async function startQuickFind(shell: Shell): Promise<void> {
  const told = (await _trayGet(shell, '/api/config')) as (Config & { locked?: boolean }) | null;
  // With a passphrase the app is locked as it starts, and tells no settings.
  const { quickFindHotkey } = told && !told.locked ? told : settingsIn(shell.platform.dataDir);
  if (quickFindHotkey === false) return console.log('[quickfind] off (cfg.quickFindHotkey=false)');
  // People write spaces around the plus, and the system knows no keys by such a name.
  const wanted = (typeof quickFindHotkey === 'string' && quickFindHotkey.replace(/\s/g, '')) || usual;
  const got = [...new Set([wanted, spare])].find((keys) => register(shell, keys));
  console.log(got ? `[quickfind] hotkey ${got}` : `[quickfind] no hotkey: ${wanted} and Cmd-Shift-Y are taken`);
}

function register(shell: Shell, keys: string): boolean {
  try {
    return shell.platform.registerShortcut(keys, () => void _qfToggle(shell));
  } catch {
    // The user's own text may name no shortcut at all.
    return false;
  }
}

/** Opens the search, bringing the app forward, or closes it when it is open in front of the user. */
export async function _qfToggle(shell: Shell): Promise<void> {
  const { mainWindow } = shell;
  if (!mainWindow?.isVisible() || !mainWindow.isFocused()) return runInFront(shell, openSearch);
  await mainWindow.run(`document.getElementById('cmdkOverlay') && window._cmdkClose ? void _cmdkClose() : ${openSearch}`).catch(() => {});
}

const openSearch = `void window._zvExternalSearch?.('')`;
