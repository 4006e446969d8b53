import { join } from 'node:path';
import { _trayGet } from './ask-server.ts';
import { _trayFront, runInFront } from './main-window.ts';
import type { MenuItem } from './platform.ts';
import { _qfToggle } from './quick-find.ts';
import { messageOf, type Shell } from './shell.ts';
import { manualUpdateCheck } from './updater.ts';

/** The glyph is black, for macOS to tint; elsewhere it would be lost on a dark taskbar. */
const iconsFor = (os: NodeJS.Platform): string[] =>
  [...(os === 'darwin' ? ['trayTemplate.png'] : []), 'icon.png'].map((name) => join(import.meta.dirname, 'icons', name));

/** Puts the icon into the menu bar or the tray. Without it the close button closes. */
export function startTray(shell: Shell): void {
  try {
    shell.trayOk = shell.platform.showTray({
      icons: iconsFor(shell.platform.os),
      tooltip: 'zovira — Quorvel',
      menu: () => trayMenu(shell),
    });
  } catch (error) {
    console.error(`[tray] ${messageOf(error)}`);
  }
}

async function trayMenu(shell: Shell): Promise<MenuItem[]> {
  return [
    { label: await stateLine(shell), enabled: false },
    { type: 'separator' },
    { label: 'Open zovira', click: () => void _trayFront(shell) },
    { label: 'Find…', click: () => void _qfToggle(shell) },
    { label: 'Settings…', click: () => void runInFront(shell, `void window.goPanel?.('config')`) },
    { type: 'separator' },
    { label: 'Check for updates…', click: () => void manualUpdateCheck(shell.platform) },
    { label: 'Quit zovira', click: () => shell.platform.quit() },
  ];
}

async function stateLine(shell: Shell): Promise<string> {
  const answer = (await _trayGet(shell, '/api/version')) as { version?: string; locked?: boolean } | null;
  if (answer?.locked) return 'zovira is locked';
  return answer?.version ? `zovira ${answer.version}` : 'zovira is starting…';
}
