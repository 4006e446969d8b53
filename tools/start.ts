// Opens the app: `npm start`.
import { spawn } from 'node:child_process';
import { join, resolve } from 'node:path';
import { buildPage } from './build-page.ts';
import { chromium, findProgram } from './programs.ts';
import { runServer } from './run-server.ts';

const { ZOVIRA_DATA_DIR = 'data', ZOVIRA_PORT = '3131' } = process.env;
const dataDir = resolve(ZOVIRA_DATA_DIR);

await buildPage();
const server = await runServer({ dataDir, port: Number(ZOVIRA_PORT), log: (line) => console.log(line) }).catch((error: Error) => {
  console.error(error.message);
  process.exit(1);
});
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void server.stop());

const address = await server.invite();
const browser = findProgram(chromium);
const hasScreen = process.platform !== 'linux' || process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY'];
if (browser && hasScreen) {
  const flags = [`--user-data-dir=${join(dataDir, 'browser')}`, '--no-first-run', '--no-default-browser-check'];
  // Chromium refuses to start as root with its sandbox.
  if (process.getuid?.() === 0) flags.push('--no-sandbox');
  spawn(browser, [`--app=${address}`, ...flags], { stdio: 'ignore' });
} else console.log(`Open ${address} in a browser.`);
