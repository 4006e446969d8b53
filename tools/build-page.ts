import { existsSync, globSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'vite';

export const root: string = join(import.meta.dirname, '..');

const sources = ['app/**/{page,shared}/**', 'app/*.ts', '*.html', 'vite.config.ts', 'package-lock.json'];

function isFresh(): boolean {
  const built = join(root, 'dist/index.html');
  if (!existsSync(built)) return false;
  const since = statSync(built).mtimeMs;
  return globSync(sources, { cwd: root }).every((file) => statSync(join(root, file)).mtimeMs < since);
}

/** Builds what the windows show, unless nothing has changed since the last time. */
export async function buildPage(): Promise<void> {
  if (!isFresh()) await build({ root, logLevel: 'error' });
}
