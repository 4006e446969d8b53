import { realpath } from 'node:fs/promises';
import { join, sep } from 'node:path';
import type { Shell } from './shell.ts';
import { takeSiteLook } from './site-look.ts';
import { makeTouchId } from './touch-id.ts';
import type { WindowSession } from './window-session.ts';

/** A page may hand out what the server wrote for that, and no other file of this computer. */
async function stagedFile(dataDir: string, path: string): Promise<string | undefined> {
  const [folder, file] = await Promise.all([join(dataDir, 'out/exports'), path].map((one) => realpath(one).catch(() => '')));
  return folder && file?.startsWith(folder + sep) ? file : undefined;
}

/** Answers what the app's pages tell the shell about themselves. */
export function answerPages(shell: Shell, session: WindowSession): void {
  const { platform } = shell;
  platform.answer('zv:focus-self', ({ window }) => {
    window.raise();
    platform.bringForward();
  });
  platform.answer('zv:win-panel', ({ window }, panel) => {
    if (window.isOpen()) session.panelShown(window, String(panel));
  });
  platform.answer('zv:drag-file', async ({ window }, path) => {
    const file = await stagedFile(platform.dataDir, String(path));
    if (file) window.dragFile?.(file, join(import.meta.dirname, 'icons/icon.png'));
  });
  platform.answer('zv:site-look', (asker, address) => takeSiteLook(platform, asker, address));
  if (platform.fingerprints) {
    const touchId = makeTouchId(platform.fingerprints, platform.dataDir, shell);
    platform.answer('zv:touch-id-status', touchId.status);
    platform.answer('zv:touch-id-enroll', (_, passphrase) => touchId.enroll(String(passphrase)));
    platform.answer('zv:touch-id-unlock', touchId.unlock);
  }
  platform.answer('zv:quit-app', ({ window }) => {
    if (!window.isOpen()) return;
    console.log('[zovira] shut down asked for from the top bar');
    platform.quit();
  });
}
