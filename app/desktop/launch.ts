import { spawn, spawnSync, type ChildProcess } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';

export interface DesktopSettings {
  dataDir: string;
  port: number;
  /** The installed Chromium, for where Electron can't be had. */
  browser?: string | undefined;
  say(line: string): void;
}

/** Starts the desktop shell. Gives nothing where neither Electron nor Chromium can show it. */
export async function openDesktop({ dataDir, port, browser, say }: DesktopSettings): Promise<ChildProcess | undefined> {
  const env = { ...process.env, ZOVIRA_DATA_DIR: dataDir, ZOVIRA_PORT: String(port) };
  const electron = electronProgram(say);
  if (electron) {
    const { buildTree } = await import('./build/tree.ts');
    return spawn(electron, [...rootFlags, await buildTree()], { env, stdio: 'inherit' });
  }
  if (!browser) return undefined;
  return spawn(process.execPath, [join(import.meta.dirname, 'main.ts')], { env: { ...env, CHROMIUM: browser }, stdio: 'inherit' });
}

/** Electron refuses to start as root with its sandbox. */
const rootFlags = process.getuid?.() === 0 ? ['--no-sandbox'] : [];

/** Electron's program, fetched on the first start; nothing where it can't be fetched or doesn't run. */
function electronProgram(say: (line: string) => void): string | undefined {
  const folder = dirname(createRequire(import.meta.url).resolve('electron/package.json'));
  const known = installedIn(folder);
  if (known) return known;
  // It goes with the next `npm ci`, which makes another try.
  const tried = join(folder, 'not-to-be-had');
  if (existsSync(tried)) return undefined;
  say('Fetching Electron, which shows the app (about 110 MB, only this once)…');
  spawnSync(process.execPath, [join(folder, 'install.js')], { stdio: 'ignore' });
  const program = installedIn(folder);
  if (program) return program;
  writeFileSync(tried, '');
  say('Electron can’t be had here, so the installed browser shows the app. After "npm ci" it is tried again.');
  return undefined;
}

function installedIn(folder: string): string | undefined {
  const named = join(folder, 'path.txt');
  if (!existsSync(named)) return undefined;
  const program = join(folder, 'dist', readFileSync(named, 'utf8'));
  // It may lack libraries of the system's.
  return spawnSync(program, [...rootFlags, '--version']).status === 0 ? program : undefined;
}
