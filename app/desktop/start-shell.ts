import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isServedByApp, tellServer } from './ask-server.ts';
import { _armLaunchKey } from './launch-key.ts';
import { openMainWindow } from './main-window.ts';
import { startMeetingWatch } from './meetings/watch.ts';
import { showAppMenu } from './menu.ts';
import { mayQuit } from './may-quit.ts';
import { answerPages } from './messages.ts';
import { openedWith, queryOf } from './opened-with.ts';
import { pageRules } from './page-rules.ts';
import type { Platform } from './platform.ts';
import { startQuickFind } from './quick-find.ts';
import type { LaterLaunches } from './running.ts';
import { makeServerChild, type ServerChild } from './server-child.ts';
import { _sheetNotify } from './sheet-notice.ts';
import { isOwn, messageOf, type Shell } from './shell.ts';
import { createSplash } from './splash.ts';
import { startTray } from './tray.ts';
import { initAutoUpdate } from './updater.ts';
import { waitForServer } from './wait-for-server.ts';
import { makeWindowSession, type WindowSession } from './window-session.ts';
import { saveWinState } from './window-state.ts';
import { makeZoom } from './zoom.ts';

/** A large book on a slow disk may take this long to open. */
const patienceMs = 60_000;

/** A server that ends this often at its start says why: the disk is full, say, or its data is damaged. */
const mostFailedStarts = 3;

const firstRestMs = 500;
/** A page that held for so long crashed for another reason than before. */
const soundMs = 10 * 60_000;

/** How long to wait before a page that crashed is loaded again. One that ends each time it is loaded must not keep the computer busy. */
export function makeRests(now: () => number = Date.now): () => number {
  let [rest, last] = [firstRestMs, -Infinity];
  return () => {
    rest = now() - last > soundMs ? firstRestMs : Math.min(rest * 2, patienceMs);
    last = now();
    return rest;
  };
}

export interface Launch {
  port: number;
  /** The script that runs the server. */
  server: string;
  /** The link or the file that the app was opened with. */
  opened?: string;
  later: LaterLaunches;
}

/** Starts the app: the server, then the windows. */
export async function startShell(platform: Platform, { port, server: script, opened = '', later }: Launch): Promise<void> {
  const shell = makeShell(platform, port);
  const session = makeWindowSession(shell);
  const server = makeServerChild(shell, script, {
    quitAsked: () => platform.quit(),
    sheetOffered: (offer) => _sheetNotify(shell, offer),
    screenAsked: () => platform.screen?.requestAccess(),
    portTaken: () => void giveWay(shell, server),
  });
  endWell(shell, session, server, later);
  followWindows(shell, session);
  const splash = createSplash(platform, !existsSync(join(platform.dataDir, 'zovira.config.json')));
  platform.session.govern(pageRules(shell));
  _armLaunchKey(shell, platform.session);
  server.startServer();
  if (!(await isUp(shell, server))) return;
  openMainWindow(shell, queryOf(opened));
  splash.destroy();
  await accompany(shell, session);
  later.hear((what) => openedWith(shell, what));
  platform.onOpen((what) => openedWith(shell, what));
  if (opened && !queryOf(opened)) openedWith(shell, opened);
}

function makeShell(platform: Platform, port: number): Shell {
  const key = randomBytes(32).toString('base64url');
  return { platform, port, address: `http://127.0.0.1:${port}`, key, trayOk: false, _quitting: false, shuttingDown: false };
}

function followWindows(shell: Shell, session: WindowSession): void {
  const { platform } = shell;
  platform.onWindow((window) => {
    session.follow(window);
    // Reloaded while the server was coming back, a page would stay an error for good.
    window.events.on('failed', async (address) => {
      if (!isOwn(shell, address)) return;
      await waitForServer(shell.port, patienceMs).catch(() => {});
      if (window.isOpen() && !shell._quitting) window.load(address);
    });
    const nextRest = makeRests();
    window.events.on('crashed', async () => {
      const rest = nextRest();
      console.log(`[shell] the page of a window ended, loading it again in ${rest} ms`);
      await sleep(rest, undefined, { ref: false });
      if (window.isOpen() && !shell._quitting && isOwn(shell, window.address())) window.load(window.address());
    });
    window.events.once('closed', () => {
      if (!shell._quitting && !platform.windows().length) platform.quit();
    });
  });
}

/** However the app is asked to end, its windows are saved first, and no server stays behind: it has their last writes to take. */
function endWell(shell: Shell, session: WindowSession, server: ServerChild, later: LaterLaunches): void {
  const { platform } = shell;
  platform.onQuit({
    mayQuit: () => mayQuit(shell),
    begins() {
      shell._quitting = true;
      session.captureSession();
      if (shell.mainWindow) saveWinState(platform.dataDir, shell.mainWindow);
      later.hear();
    },
    ends: () => server.stopServer().finally(later.end),
  });
}

/** Waits for the server, and lets the user decide when it takes too long. */
async function isUp(shell: Shell, server: ServerChild): Promise<boolean> {
  while (!shell._quitting) {
    const before = server.failedStarts();
    try {
      await waitForServer(shell.port, patienceMs, () => server.failedStarts() - before >= mostFailedStarts);
      if (server.listens()) return !shell._quitting;
      // Another one still has the port: ours waits for it, or gives way.
      await sleep(250);
    } catch (error) {
      // Each start that fails says the same.
      const detail = [messageOf(error), '', ...new Set(server.recentLines().slice(-8))].join('\n');
      const pressed = await shell.platform.ask({
        kind: 'error',
        message: 'zovira could not start yet',
        detail,
        buttons: ['Keep waiting', 'Quit'],
      });
      if (pressed !== 1) continue;
      shell.platform.quit();
      return false;
    }
  }
  return false;
}

/** Another program has the port. A server of the app's own that someone runs by itself is shown in the browser. */
async function giveWay(shell: Shell, server: ServerChild): Promise<void> {
  const { platform, port, address } = shell;
  if (await isServedByApp(address)) platform.openOutside(address);
  else {
    const detail = 'Quit that program and try again, or start zovira with another port in ZOVIRA_PORT.';
    const pressed = await platform.ask({
      kind: 'error',
      message: `Another program uses port ${port}`,
      detail,
      buttons: ['Try again', 'Quit'],
    });
    if (pressed === 0) return server.startServer();
  }
  platform.quit();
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
  initAutoUpdate(platform, (version) => tellServer(shell, '/api/share/new-version', { version }));
  startMeetingWatch(shell);
  await startQuickFind(shell);
}
