import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { _armLaunchKey } from './launch-key.ts';
import { openMainWindow } from './main-window.ts';
import { showAppMenu } from './menu.ts';
import { answerPages } from './messages.ts';
import { openedWith, queryOf } from './opened-with.ts';
import { pageRules } from './page-rules.ts';
import type { Platform } from './platform.ts';
import { startQuickFind } from './quick-find.ts';
import { bringRunningForward, listenForLaunches } from './running.ts';
import { makeServerChild, type ServerChild } from './server-child.ts';
import { _sheetNotify } from './sheet-notice.ts';
import { messageOf, type Shell } from './shell.ts';
import { createSplash } from './splash.ts';
import { startTray } from './tray.ts';
import { initAutoUpdate } from './updater.ts';
import { waitForServer } from './wait-for-server.ts';
import { makeWindowSession, type WindowSession } from './window-session.ts';
import { saveWinState } from './window-state.ts';
import { makeZoom } from './zoom.ts';

/** A large book on a slow disk may take this long to open. */
const patienceMs = 60_000;

export interface Launch {
  port: number;
  /** The script that runs the server. */
  server: string;
  /** The link or the file that the app was opened with. */
  opened?: string;
}

/** Starts the app: the server, then the windows. Where another shell has the port, that one comes forward and this one ends. */
export async function startShell(platform: Platform, { port, server: script, opened = '' }: Launch): Promise<void> {
  if (await bringRunningForward(port, opened)) return platform.quit();
  const shell = makeShell(platform, port);
  const session = makeWindowSession(shell);
  const server = makeServerChild(shell, script, {
    quitAsked: () => platform.quit(),
    sheetOffered: (offer) => _sheetNotify(shell, offer),
    portTaken: () => void yieldTo(shell),
  });
  endWell(shell, session, server);
  followWindows(platform, session);
  const splash = createSplash(platform, !existsSync(join(platform.dataDir, 'zovira.config.json')));
  platform.session.govern(pageRules(shell));
  _armLaunchKey(shell, platform.session);
  server.startServer();
  if (!(await isUp(shell, server))) return;
  openMainWindow(shell, queryOf(opened));
  splash.destroy();
  await accompany(shell, session);
  platform.onOpen((what) => openedWith(shell, what));
  if (opened && !queryOf(opened)) openedWith(shell, opened);
}

function makeShell(platform: Platform, port: number): Shell {
  const key = randomBytes(32).toString('base64url');
  return { platform, port, address: `http://127.0.0.1:${port}`, key, trayOk: false, _quitting: false, shuttingDown: false };
}

function followWindows(platform: Platform, session: WindowSession): void {
  platform.onWindow((window) => {
    session.follow(window);
    window.events.once('closed', () => {
      if (!platform.windows().length) platform.quit();
    });
  });
}

/** However the app is asked to end, its windows are saved first, and no server stays behind. */
function endWell(shell: Shell, session: WindowSession, server: ServerChild): void {
  const { platform } = shell;
  const launches = listenForLaunches(shell.port, (what) => openedWith(shell, what));
  platform.onQuit({
    begins() {
      shell._quitting = true;
      session.captureSession();
      if (shell.mainWindow) saveWinState(platform.dataDir, shell.mainWindow);
      launches.close();
      void server.stopServer();
    },
    ends: () => server.stopServer(),
  });
}

/** Waits for the server, and lets the user decide when it takes too long. */
async function isUp(shell: Shell, server: ServerChild): Promise<boolean> {
  while (!shell._quitting) {
    try {
      await waitForServer(shell.port, patienceMs);
      return !shell._quitting;
    } catch (error) {
      const detail = [messageOf(error), '', ...server.recentLines().slice(-8)].join('\n');
      const pressed = await shell.platform.ask({ kind: 'error', message: 'zovira could not start yet', detail, buttons: ['Keep waiting', 'Quit'] });
      if (pressed === 1) shell.platform.quit();
    }
  }
  return false;
}

/** What runs beside the main window once it is open. */
async function accompany(shell: Shell, session: WindowSession): Promise<void> {
  const { platform } = shell;
  const zoom = makeZoom(platform);
  zoom._zvZoomWire();
  answerPages(shell, session);
  showAppMenu(platform, zoom);
  session.restoreSession();
  startTray(shell);
  initAutoUpdate(platform);
  await startQuickFind(shell);
}

/** The server found a live one on its port: a shell that comes forward, or a plain server, shown in the browser. */
async function yieldTo({ platform, port, address }: Shell): Promise<void> {
  if (!(await bringRunningForward(port, ''))) platform.openOutside(address);
  platform.quit();
}
