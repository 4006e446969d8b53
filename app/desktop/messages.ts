import type { Shell } from './shell.ts';
import { takeSiteLook } from './site-look.ts';
import type { WindowSession } from './window-session.ts';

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
  platform.answer('zv:site-look', (asker, address) => takeSiteLook(platform, asker, address));
  platform.answer('zv:quit-app', ({ window }) => {
    if (!window.isOpen()) return;
    console.log('[zovira] shut down asked for from the top bar');
    platform.quit();
  });
}
