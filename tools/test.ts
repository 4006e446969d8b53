// Runs every test: `npm test`, or `npm test -- app/mail/mailbox --project server` for a part of them.
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { parseCLI, startVitest } from 'vitest/node';
import { buildPage, root } from './build-page.ts';
import { chromium, ffmpeg, findOnPath, findProgram, imapServer, type Program } from './programs.ts';

const needed = [chromium, imapServer, ffmpeg];

/** Installs where nobody has to be asked: as root on Debian, and in CI. */
function install(missing: Program[]): void {
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo', '-n'];
  if (!findOnPath('apt-get') || (asRoot.length && !process.env['CI'])) return;
  console.log(`Installing ${missing.map(({ name }) => name).join(' and ')} …`);
  const apt = (...args: string[]): void => {
    const [command = '', ...rest] = [...asRoot, 'env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-qq', ...args];
    spawnSync(command, rest, { stdio: ['ignore', 'ignore', 'inherit'] });
  };
  apt('update');
  apt('install', '--no-install-recommends', ...missing.map(({ debian }) => debian));
}

function commandFor(missing: Program[]): string {
  if (process.platform === 'darwin') return missing.map(({ brew }) => `brew install ${brew}`).join(' && ');
  return `sudo apt-get install ${missing.map(({ debian }) => debian).join(' ')}`;
}

const missing = needed.filter((program) => !findProgram(program));
if (missing.length) install(missing);
const still = needed.filter((program) => !findProgram(program));
if (still.length) {
  console.error(`The tests need ${still.map(({ name }) => name).join(' and ')}: type "${commandFor(still)}", then start them again.`);
  process.exit(1);
}

// Tests of the server open the pages for people outside. Journeys build what is not up to date by themselves.
if (!existsSync(join(root, 'dist/pages'))) await buildPage();

const { filter, options } = parseCLI(['vitest', 'run', ...process.argv.slice(2)]);
const vitest = await startVitest(filter, options);
const states = vitest.state
  .getTestModules()
  .flatMap((module) => [...module.errors().map(() => 'failed'), ...[...module.children.allTests()].map((test) => test.result().state)]);
const count = (state: string): number => states.filter((each) => each === state).length;
console.log(`${count('passed')} passed, ${count('failed')} failed${count('skipped') ? `, ${count('skipped')} skipped` : ''}`);
await vitest.exit();
