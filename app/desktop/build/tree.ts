import { cpSync, globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { transformWithOxc } from 'vite';

export const root: string = join(import.meta.dirname, '..', '..', '..');
/** Inside the project, where Node finds the installed packages from. */
export const treeFolder: string = join(root, '.cache', 'desktop-app');

/** What runs on a user's computer: no page sources, which the build has gathered, and no tests. */
const left = [
  '**/page/**',
  '**/*.test.ts',
  '**/testing.ts',
  '**/*.d.ts',
  'desktop/build/**',
  'desktop/chromium/**',
  'page-entry.ts',
  'features.page.ts',
  '*.json',
];

/** Writes the app as plain JavaScript in the shape of its source, since Electron reads no TypeScript. Gives the folder. */
export async function buildTree(): Promise<string> {
  const source = join(root, 'app');
  rmSync(treeFolder, { recursive: true, force: true });
  const files = globSync('**/*.*', { cwd: source, exclude: left });
  await Promise.all(files.map((file) => writeModule(join(source, file), join(treeFolder, 'app', file))));
  cpSync(join(root, 'dist'), join(treeFolder, 'dist'), { recursive: true });
  writeFileSync(join(treeFolder, 'package.json'), JSON.stringify(manifest()));
  return treeFolder;
}

async function writeModule(from: string, to: string): Promise<void> {
  mkdirSync(dirname(to), { recursive: true });
  if (!/\.c?ts$/.test(from)) return cpSync(from, to);
  const { code } = await transformWithOxc(readFileSync(from, 'utf8'), from, { sourcemap: false });
  writeFileSync(scriptName(to), namingScripts(code));
}

function scriptName(path: string): string {
  return path.replace(/ts$/, 'js');
}

/** Modules, workers and scripts are named by their path: `./thread.ts` becomes `./thread.js`. */
export function namingScripts(code: string): string {
  return code.replace(/(["'])((?:\.{1,2}\/|#)[^"'\n]*\.)ts\1/g, '$1$2js$1');
}

function manifest(): object {
  const { name, version, type, imports, dependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as Record<
    string,
    unknown
  >;
  return { name, productName: 'zovira', version, type, imports, dependencies, main: 'app/desktop/main.js' };
}
