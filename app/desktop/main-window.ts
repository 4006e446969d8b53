import { noticeOnce, shouldKeep } from './close-keeps.ts';
import type { ShellWindow } from './platform.ts';
import type { Shell } from './shell.ts';
import { leastSize, loadWinState, saveWinState } from './window-state.ts';

const settleMs = 500;

/** Opens the main window where it was left, on the app's address with this query. */
export function openMainWindow(shell: Shell, query = ''): ShellWindow {
  const { platform, address } = shell;
  const { bounds = usualPlace(shell), ...state } = loadWinState(platform.dataDir, platform.workAreas()) ?? {};
  const window = platform.open({
    ...bounds,
    ...state,
    address: `${address}/${query}`,
    bridge: true,
    minWidth: leastSize.width,
    minHeight: leastSize.height,
    mayClose: () => mayClose(shell, window),
  });
  shell.mainWindow = window;
  // The system may end the app without asking it to quit, as when the computer is shut down.
  let settling: NodeJS.Timeout | undefined;
  window.events.on('placed', () => {
    clearTimeout(settling);
    settling = setTimeout(saveWinState, settleMs, platform.dataDir, window).unref();
  });
  window.events.once('closed', () => delete shell.mainWindow);
  return window;
}

/** Brings the main window forward from wherever it is, and opens it anew when it is gone. */
export function _trayFront(shell: Shell): ShellWindow {
  const { platform, mainWindow } = shell;
  if (!mainWindow?.isOpen()) return openMainWindow(shell);
  mainWindow.raise();
  platform.showInDock(true);
  platform.bringForward();
  return mainWindow;
}

/** Runs code in the main window's page, brought forward first. A page that fails or is gone does nothing. */
export async function runInFront(shell: Shell, code: string): Promise<void> {
  await _trayFront(shell)
    .run(code)
    .catch(() => {});
}

function usualPlace({ platform }: Shell): { width: number; height: number } {
  const { width = 1440, height = 900 } = platform.workAreas()[0] ?? {};
  return { width: Math.max(leastSize.width, Math.min(1440, width)), height: Math.max(leastSize.height, Math.min(920, height)) };
}

/** The close button hides the app where the user can bring it back, and closes the window otherwise. */
function mayClose(shell: Shell, window: ShellWindow): boolean {
  const { platform, trayOk } = shell;
  const isEnding = shell._quitting || shell.shuttingDown;
  saveWinState(platform.dataDir, window);
  if (isEnding || !shouldKeep({ userData: platform.dataDir, trayOk })) return true;
  void hide(shell, window);
  return false;
}

async function hide({ platform }: Shell, window: ShellWindow): Promise<void> {
  if (window.isFullscreen()) await window.leaveFullscreen();
  window.hide();
  platform.showInDock(false);
  noticeOnce(platform.dataDir, (notice) => platform.notify(notice), platform.os === 'darwin');
}
