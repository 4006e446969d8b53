import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { settingsIn, writeJson } from './json-file.ts';
import type { Notice } from './platform.ts';

/** The app is hidden only where an icon can bring it back. While a backup waits to take the book's place, the next start is to complete that. */
export function shouldKeep({ userData, trayOk }: { userData: string; trayOk: boolean }): boolean {
  return trayOk && !existsSync(join(userData, 'out', 'storage', 'zovira.db.restore')) && settingsIn(userData).keepRunning !== false;
}

/** Tells, once on this computer, where the app went when its window closed. Gives whether it was told now. */
export function noticeOnce(userData: string, notify: (notice: Notice) => unknown, mac: boolean): boolean {
  const marker = join(userData, 'closed-to-menu-bar.json');
  try {
    if (existsSync(marker)) return false;
    writeJson(marker, { at: new Date().toISOString() });
  } catch {
    return false;
  }
  const where = mac
    ? 'It is in the menu bar at the top of the screen; ⌘Q quits it.'
    : 'It is in the tray by the clock; quit it from there.';
  try {
    notify({
      title: 'zovira is still running',
      body: `${where} To have the close button quit zovira instead, turn off Keep running in Settings → System.`,
    });
  } catch {
    // The marker stands: a notice that can't be shown is not tried again.
  }
  return true;
}
