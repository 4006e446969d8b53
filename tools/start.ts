// Opens the app: `npm start`.
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { portTakenExit } from '#core/shared/exit-codes.ts';
import { readJson } from '../app/desktop/json-file.ts';
import { openDesktop } from '../app/desktop/launch.ts';
import { makeLog } from '../app/desktop/log.ts';
import { buildApp, serverBundle } from './build-server.ts';
import { keepServer } from './keep-server.ts';
import { chromium, findProgram } from './programs.ts';

const { ZOVIRA_DATA_DIR = 'data', ZOVIRA_PORT = '3131', DISPLAY, WAYLAND_DISPLAY } = process.env;
const settings = { dataDir: resolve(ZOVIRA_DATA_DIR), port: Number(ZOVIRA_PORT) };
const say = (line: string): void => console.log(line);
/** A shell that fails sooner has shown no window. */
const firstWindowMs = 15_000;

if (!existsSync(serverBundle)) say('Building the app, which takes half a minute the first time…');
await buildApp();
const hasScreen = process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY;
const shell = hasScreen ? await openDesktop({ ...settings, browser: findProgram(chromium), say }) : undefined;
if (shell) {
  const opened = performance.now();
  // The shell saves its windows and stops the server first.
  const pass = (signal: NodeJS.Signals): unknown => shell.kill(signal);
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;
  for (const signal of signals) process.on(signal, pass);
  const [code, signal] = (await once(shell, 'exit')) as [number | null, NodeJS.Signals | null];
  process.exitCode = code ?? 1;
  if (code !== 0 && signal !== 'SIGTERM' && signal !== 'SIGINT' && performance.now() - opened < firstWindowMs) {
    for (const one of signals) process.off(one, pass);
    say(`The app could not open a window of its own here (it ended with ${signal ?? code}), so a browser has to show it.`);
    await serveBrowser();
  }
} else {
  if (!hasScreen) say('This session has no screen to open a window on, so a browser has to show the app.');
  await serveBrowser();
}

async function serveBrowser(): Promise<void> {
  process.exitCode = 0;
  const { version } = readJson(join(import.meta.dirname, '..', 'package.json')) as { version: string };
  // As the shell does, so that support can be sent it. The address that lets a browser in stays out of it.
  const file = makeLog(settings.dataDir);
  file._logInit([], version, process.platform);
  const log = (line: string): void => (say(line), file._logWrite(line));
  await keepServer({ ...settings, script: serverBundle, log }).catch(({ message, cause }: Error) => {
    const beside = `Quit that one first, or open another book beside it, as with ZOVIRA_PORT=${settings.port + 1} ZOVIRA_DATA_DIR=data2.`;
    console.error(cause === portTakenExit ? beside : message);
    process.exit(1);
  });
}
