import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Asker, Platform, QuitWork, ShellWindow, WindowPlan } from '../platform.ts';
import { askInWindow } from './ask.ts';
import { startChild } from './child.ts';
import { startBrowser, unheard, type Browser } from './devtools.ts';
import { openOutside } from './open-outside.ts';
import { makeSession, type ChromiumSession } from './session.ts';
import { takeDownloads, takePages, type Windows } from './targets.ts';
import { makeWindow, type ChromiumWindow, type Host } from './window.ts';

export interface ChromiumSettings {
  /** The browser's program. */
  program: string;
  dataDir: string;
  version: string;
  /** Draws no windows: for tests, and for machines without a screen. */
  headless: boolean;
  /** The app has quit. */
  ended(): void;
}

/** The shell's platform where Electron can't be had: windows of an installed Chromium, without tray and shortcuts. */
export async function makeChromium(settings: ChromiumSettings): Promise<Platform> {
  const { dataDir, version } = settings;
  const flags = browserFlags(settings);
  // Without a window at first, the browser stays when its last one closes.
  const browser = startBrowser(settings.program, ['--no-startup-window', ...flags]);
  const answers = new Map<string, (asker: Asker, argument: unknown) => unknown>();
  const notices: (() => void)[] = [];
  const openers = new Set<ChildProcess>();
  const session = makeSession(browser);
  const host: Host = {
    browser,
    userAgent: await ownUserAgent(browser, version),
    async show(url, { id }) {
      const browserContextId = await id;
      // Only the command line opens a window without tabs; the running browser takes it over.
      if (!settings.headless && !browserContextId) openers.add(spawn(settings.program, [...flags, `--app=${url}`], { stdio: 'ignore' }));
      else await browser.send('Target.createTarget', { url, newWindow: true, ...(browserContextId && { browserContextId }) });
    },
    screens: [],
    answer: async (message, asker, argument) => answers.get(message)?.(asker, argument),
    pressed: (id) => notices[id]?.(),
  };
  const windows = makeWindows(host, session);
  takePages(host, windows);
  takeDownloads(browser, windows);
  const looking = setInterval(() => windows.all.forEach((window) => unheard(window.look())), 1000).unref();

  let work: QuitWork = { mayQuit: async () => true, begins() {}, ends: async () => {} };
  let [asking, quitting] = [false, false];
  async function quit(how?: 'at once'): Promise<void> {
    if (quitting || (asking && !how)) return;
    if (!how) {
      asking = true;
      const may = await work.mayQuit().catch(() => true);
      asking = false;
      // It may have been made to end in the meantime.
      if (quitting || !may) return;
    }
    quitting = true;
    clearInterval(looking);
    await Promise.allSettled(windows.all.map((window) => window.look()));
    work.begins();
    for (const window of windows.all.slice()) window.destroy();
    unheard(browser.send('Browser.close'));
    await browser.ended;
    await Promise.all([...openers].map(endOpener));
    // The next launch may start now, and needs the browser's folder.
    await work.ends();
    settings.ended();
  }

  // Nothing of the app could be seen without it.
  void browser.ended.then(() => quit('at once'));

  return {
    os: process.platform,
    version,
    dataDir,
    session,
    open: windows.open,
    windows: () => [...windows.all],
    onWindow: (listener) => void windows.watchers.push(listener),
    privateSession: () =>
      makeSession(
        browser,
        browser.send('Target.createBrowserContext', { disposeOnDetach: true }).then((made) => made.browserContextId),
      ),
    answer: (message, answer) => void answers.set(message, answer),
    workAreas: () => host.screens,
    startChild,
    openOutside,
    noTray: true,
    showTray: () => false,
    showMenu: () => {},
    registerShortcut: () => false,
    notify({ title, subtitle, body, pressed = () => {} }) {
      const id = notices.push(pressed) - 1;
      return windows.all.some(
        (window) => window.session === session && window.page()?.notify(id, title, subtitle ? `${subtitle}\n${body}` : body),
      );
    },
    ask: (question) => askInWindow(windows.open, question),
    showInDock: () => {},
    bringForward: () => {},
    onOpen: () => {},
    quit: (how) => void quit(how),
    onQuit(given) {
      work = given;
    },
  };
}

/** One that finds no running browser any more becomes a browser itself, and would stay. */
async function endOpener(opener: ChildProcess): Promise<void> {
  if (opener.exitCode === null && opener.signalCode === null && opener.kill('SIGKILL')) await once(opener, 'exit');
}

function browserFlags({ dataDir, headless }: ChromiumSettings): string[] {
  const profile = join(dataDir, 'chromium');
  mkdirSync(profile, { recursive: true });
  return [
    `--user-data-dir=${profile}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-quic',
    ...(headless ? ['--headless=new', '--screen-info={1600x1000}'] : []),
    // Chromium refuses to start as root with its sandbox, and then warns in every window.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ];
}

/** Names the app, as Electron does, and not the headless mode. */
async function ownUserAgent(browser: Browser, version: string): Promise<string> {
  const { userAgent } = await browser.send('Browser.getVersion');
  return `${userAgent.replace('Headless', '')} zovira/${version}`;
}

function makeWindows(host: Host, session: ChromiumSession): Windows {
  const windows: Windows = {
    all: [],
    watchers: [],
    add(plan: WindowPlan): ChromiumWindow {
      const window = makeWindow(host, plan, (plan.session as ChromiumSession | undefined) ?? session);
      windows.all.push(window);
      window.events.once('closed', () => windows.all.splice(windows.all.indexOf(window), 1));
      for (const tell of windows.watchers) tell(window);
      return window;
    },
    open(plan): ShellWindow {
      const window = windows.add(plan);
      unheard(host.show(window.label, window.session));
      return window;
    },
  };
  return windows;
}
