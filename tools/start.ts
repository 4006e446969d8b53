// Opens the app: `npm start`.
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { openDesktop } from '../app/desktop/launch.ts';
import { buildApp, serverBundle } from './build-server.ts';
import { keepServer } from './keep-server.ts';
import { chromium, findProgram } from './programs.ts';

const { ZOVIRA_DATA_DIR = 'data', ZOVIRA_PORT = '3131', DISPLAY, WAYLAND_DISPLAY } = process.env;
const settings = { dataDir: resolve(ZOVIRA_DATA_DIR), port: Number(ZOVIRA_PORT) };
const say = (line: string): void => console.log(line);

if (!existsSync(serverBundle)) say('Building the app, which takes half a minute the first time…');
await buildApp();
const hasScreen = process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY;
const shell = hasScreen ? await openDesktop({ ...settings, browser: findProgram(chromium), say }) : undefined;
if (shell) {
  // The shell saves its windows and stops the server first.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => shell.kill(signal));
  process.exitCode = ((await once(shell, 'exit')) as [number | null])[0] ?? 1;
} else {
  await keepServer({ ...settings, script: serverBundle, log: say }).catch((error: Error) => {
    console.error(error.message);
    process.exit(1);
  });
}
