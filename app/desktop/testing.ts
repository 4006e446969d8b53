import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, findProgram } from '../../tools/programs.ts';
import { makeChromium } from './chromium/platform.ts';
import type { Notice, Platform, ShellWindow, TrayPlan } from './platform.ts';
import { becomeOnlyShell } from './running.ts';
import { startShell } from './start-shell.ts';

export interface TestShell extends Platform {
  /** The main window once its page stands. */
  main: ShellWindow;
  tray?: TrayPlan;
  shortcuts: Map<string, () => void>;
  notices: Notice[];
  /** Addresses that were handed to the system. */
  outside: string[];
  /** Done once the app has quit. */
  ended: Promise<void>;
}

export function makeFolder(): { dataDir: string; [Symbol.dispose](): void } {
  const dataDir = mkdtempSync(join(tmpdir(), 'zovira-shell-'));
  return { dataDir, [Symbol.dispose]: () => rmSync(dataDir, { recursive: true, force: true, maxRetries: 5 }) };
}

/** The whole shell with the real server and real pages; the desktop around it keeps a record in place of showing. */
export async function startTestShell(dataDir: string, port: number, desk: Partial<Platform> = {}): Promise<TestShell> {
  const later = await becomeOnlyShell(port, dataDir, '');
  if (!later) throw new Error('the app is open already');
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  const platform = await makeChromium({
    program: findProgram(chromium) ?? 'chromium',
    dataDir,
    version: '1.2.3',
    headless: true,
    ended: resolve,
  });
  const shortcuts: TestShell['shortcuts'] = new Map();
  const [notices, outside]: [Notice[], string[]] = [[], []];
  let tray: TrayPlan | undefined;
  const shell = {
    ...platform,
    shortcuts,
    notices,
    outside,
    ended,
    showTray(plan: TrayPlan) {
      tray = plan;
      return true;
    },
    registerShortcut: (keys: string, pressed: () => void) => Boolean(shortcuts.set(keys, pressed)),
    notify: (notice: Notice) => Boolean(notices.push(notice)),
    openOutside: (address: string) => void outside.push(address),
    ...desk,
  };
  await startShell(shell, { port, server: fileURLToPath(new URL('../server-entry.ts', import.meta.url)), later });
  const main = shell.windows().find((window) => window.address().startsWith(`http://127.0.0.1:${port}/`));
  if (!main) throw new Error('the main window did not open');
  await main.run('0');
  return { ...shell, main, ...(tray && { tray }) };
}
