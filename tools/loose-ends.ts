// Lists what is declared and leads nowhere: `npm run loose-ends`, or `npm run loose-ends -- app/mail` for a part. The routes
// without an answer and the services without a provider are exact, and fail `npm run check`. The rest goes by names in the
// source, so each line is a place to look.
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './build-page.ts';
import type { Route } from '#core/shared/route.ts';
import { features } from '#features.server.ts';
import { exportReader } from './second-half-names.ts';

interface Source {
  file: string;
  /** Without comments, imports and lists of exports: what is left uses a name or defines it. */
  code: string;
}
interface Named {
  name: string;
  file: string;
}

const paths = globSync(['app/**/*.{ts,html}', 'index.html'], { cwd: root, exclude: ['**/*.test.ts', '**/testing.ts', '**/shots.ts'] });
const sources: Source[] = paths.map((path) => ({
  file: path.replaceAll('\\', '/'),
  code: readFileSync(join(root, path), 'utf8').replace(/^\s*(?:\/?\*|\/\/).*$|^(?:import|export) (?:type )?\{[^}]*\}[^;]*;/gm, ''),
}));

const mentions = new Map<string, number>();
for (const { code } of sources) for (const [word] of code.matchAll(/[\w$]+/g)) mentions.set(word, (mentions.get(word) ?? 0) + 1);

/** What the pattern's first group names, in the files that fit. */
function named(pattern: RegExp, files = /./): Named[] {
  return sources
    .filter(({ file }) => files.test(file))
    .flatMap(({ file, code }) => [...code.matchAll(pattern)].map(([, name = '']) => ({ name, file })));
}
const namesOf = (pattern: RegExp): Set<string> => new Set(named(pattern).map(({ name }) => name));
const times = (name: string): number => mentions.get(name) ?? 0;

const answered = namesOf(/\banswer\(\s*(?:\w+\.)?(\w+)/g);
const asMember = namesOf(/(?:\.|[{,] (?=[\w, ]*\}(?: = |[,)]|: \w)))(\w+)/g);
/** Others stand on the page under a name that only their handlers file gives them. */
const declared = namesOf(/\b(?:function\*?|const|let|class) (\w+)/g);
const { exportsOf } = exportReader(root);
const pageFunctions = sources
  .filter(({ file }) => /^app\/[^/]+\/[^/]+\/page\/handlers\.ts$/.test(file))
  .flatMap(({ file }) => [...exportsOf(join(root, file))].flatMap(([name, isFunction]) => (isFunction ? { name, file } : [])));

/** What the modules export that `isOne`, in the files that fit. */
async function exported(pattern: string, isOne: (value: object) => boolean): Promise<(Named & { value: object })[]> {
  const files = globSync(pattern, { cwd: root, exclude: ['**/*.test.ts'] });
  const modules = await Promise.all(files.map(async (file) => ({ file, exports: (await import(join(root, file))) as object })));
  return modules.flatMap(({ file, exports }) =>
    Object.entries(exports).flatMap(([name, value]) =>
      typeof value === 'object' && value !== null && isOne(value) ? { name, file, value } : [],
    ),
  );
}
const hasOnly =
  (...keys: string[]) =>
  (value: object): boolean =>
    Object.keys(value).join() === keys.join();
const addressOf = (route: object): string => `${(route as Route<unknown, unknown>).method} ${(route as Route<unknown, unknown>).path}`;
const answers = new Set(features.flatMap(({ routes = [] }) => routes.map(addressOf)));
const unanswered = (await exported('app/*/*/shared/**/*.ts', hasOnly('method', 'path'))).filter(
  ({ value }) => !answers.has(addressOf(value)),
);
const provided = new Set<object>(features.flatMap(({ services = [] }) => services.map((one) => one.service)));
const unprovided = (await exported('app/*/*/server/door.ts', hasOnly('name'))).filter(({ value }) => !provided.has(value));

const looseEnds: Record<string, Named[]> = {
  'Routes that nobody answers': unanswered,
  'Routes that nobody asks': named(/^export const (\w+): Route</gm).filter(({ name }) => times(name) <= (answered.has(name) ? 2 : 1)),
  'Services that nobody provides': unprovided,
  'Methods of doors that nobody calls': named(/^ {2}([a-z_]\w*)[(<]/gm, /\/door\.ts$/).filter(({ name }) => !asMember.has(name)),
  'Page functions that nobody calls': pageFunctions.filter(({ name }) => times(name) <= (declared.has(name) ? 1 : 0)),
};

if (process.argv.includes('--strict')) {
  for (const { name, file } of [...unanswered, ...unprovided]) console.error(`${file}: nobody stands behind ${name}.`);
  process.exit(unanswered.length + unprovided.length && 1);
}

const within = process.argv.slice(2);
for (const [title, all] of Object.entries(looseEnds)) {
  const ends = all.filter(({ file }) => !within.length || within.some((folder) => file.startsWith(folder)));
  console.log(`\n${title}: ${ends.length}`);
  for (const [file, own] of Map.groupBy(ends, (end) => end.file)) console.log(`  ${file}: ${own.map(({ name }) => name).join(', ')}`);
}
