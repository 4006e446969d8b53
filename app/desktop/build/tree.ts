import { cpSync, globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { transformWithOxc } from 'vite';

export const root: string = join(import.meta.dirname, '..', '..', '..');
/** Inside the project, where Node finds the installed packages from. */
export const treeFolder: string = join(root, '.cache', 'desktop-app');

/** What the shell needs on a user's computer: no sources of the page or the server, which the build has gathered, and no tests. */
const left = [
  '**/page/**',
  '**/server/**',
  '**/*.test.ts',
  '**/testing.ts',
  '**/*.d.ts',
  'desktop/build/**',
  'desktop/chromium/**',
  '*.ts',
  '*.json',
];

/** Writes the shell as plain JavaScript in the shape of its source, since Electron reads no TypeScript. Gives the folder. */
export async function buildTree(): Promise<string> {
  const source = join(root, 'app');
  rmSync(treeFolder, { recursive: true, force: true });
  const files = globSync('**/*.*', { cwd: source, exclude: left });
  await Promise.all(files.map((file) => writeModule(join(source, file), join(treeFolder, 'app', file))));
  for (const built of ['dist', 'bundle']) cpSync(join(root, built), join(treeFolder, built), { recursive: true });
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
