import { existsSync, globSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { build, type Rolldown } from 'vite';

export const root: string = join(import.meta.dirname, '..');

const sources = ['app/**/{page,shared}/**', 'app/*.ts', '*.html', 'tools/build-page.ts', 'vite.config.ts', 'package-lock.json'];

/** Whether a file was built after the last change of any of its sources. */
export function isFresh(built: string, from: string[]): boolean {
  if (!existsSync(built)) return false;
  const since = statSync(built).mtimeMs;
  return globSync(from, { cwd: root }).every((file) => statSync(join(root, file)).mtimeMs < since);
}

/**
 * A page for people outside is one document that needs no further request: `NAME.html` anywhere in a feature's `page`,
 * with the script that it names and that script's styles, fonts and pictures written into it.
 */
export async function buildDocument(file: string): Promise<string> {
  const source = readFileSync(file, 'utf8');
  const [tag, script = ''] = /<script type="module" src="([^"]+)"><\/script>/.exec(source) ?? [];
  if (!tag) return source;
  const lib = { entry: join(file, '..', script), formats: ['iife' as const], name: 'page', cssFileName: 'page' };
  const built = await build({ root, configFile: false, logLevel: 'error', build: { lib, write: false, target: 'es2022' } });
  const output = [built as Rolldown.RolldownOutput].flat().flatMap((one) => one.output);
  const code = output.flatMap((part) => (part.type === 'chunk' ? part.code : [])).join('\n');
  const styles = output.flatMap((part) => (part.type === 'asset' && part.fileName.endsWith('.css') ? String(part.source) : [])).join('\n');
  return source
    .replace(tag, '')
    .replace('</head>', () => `<style>${styles}</style></head>`)
    .replace('</body>', () => `<script>${code.replace(/<(?=\/script|!--)/gi, '\\x3C')}</script></body>`);
}

/** Builds what the windows show into `dist`, and each page for people outside into `dist/pages`, unless nothing has changed. */
export async function buildPage(): Promise<void> {
  if (isFresh(join(root, 'dist/index.html'), sources)) return;
  const documents = globSync(join(root, 'app/*/*/page/**/*.html'));
  const texts = await Promise.all(documents.map(buildDocument));
  await build({ root, logLevel: 'error' });
  mkdirSync(join(root, 'dist/pages'), { recursive: true });
  for (const [at, file] of documents.entries()) writeFileSync(join(root, 'dist/pages', basename(file)), texts[at] ?? '');
}
