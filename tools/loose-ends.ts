// Lists what is declared and leads nowhere: `npm run loose-ends`, or `npm run loose-ends -- app/mail` for a part. It goes by
// names in the source, so each line is a place to look.
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './build-page.ts';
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

const routes = named(/^export const (\w+): Route</gm);
const answered = namesOf(/\banswer\(\s*(?:\w+\.)?(\w+)/g);
/** Routes that differ only by an `action` in what is sent share one answer. */
const addresses = new Map(
  sources.flatMap(({ code }) =>
    [...code.matchAll(/^export const (\w+): Route<[^]*?= route\(([^)]*)\)/gm)].map(([, name = '', at = '']) => [
      name,
      at.replace(/\s/g, ''),
    ]),
  ),
);
const answeredAt = new Set([...answered].map((name) => addresses.get(name)));
const provided = namesOf(/\bprovide\(\s*(?:door\.)?(\w+?)(?:Service|Door)?,/g);
const asMember = namesOf(/(?:\.|[{,] (?=[\w, ]*\} = ))(\w+)/g);
const { exportsOf } = exportReader(root);
const pageFunctions = sources
  .filter(({ file }) => /^app\/[^/]+\/[^/]+\/page\/handlers\.ts$/.test(file))
  .flatMap(({ file }) => [...exportsOf(join(root, file))].flatMap(([name, isFunction]) => (isFunction ? { name, file } : [])));

const looseEnds: Record<string, Named[]> = {
  'Routes that nobody answers': routes.filter(({ name }) => !answeredAt.has(addresses.get(name))),
  'Routes that nobody asks': routes.filter(({ name }) => times(name) <= (answered.has(name) ? 2 : 1)),
  'Services that nobody provides': named(/^export const (\w+): Service</gm).filter(({ name }) => !provided.has(name)),
  'Methods of doors that nobody calls': named(/^ {2}(\w+)[(<]/gm, /\/door\.ts$/).filter(({ name }) => !asMember.has(name)),
  'Page functions that nobody calls': pageFunctions.filter(({ name }) => times(name) <= 1),
  'Names that wait for a feature': named(/^ {2}(?:readonly )?([\w$]+)\??[(:<]/gm, /^app\/(?!core).*\/neighbours\.ts$/),
};

const within = process.argv.slice(2);
for (const [title, all] of Object.entries(looseEnds)) {
  const ends = all.filter(({ file }) => !within.length || within.some((folder) => file.startsWith(folder)));
  console.log(`\n${title}: ${ends.length}`);
  for (const [file, own] of Map.groupBy(ends, (end) => end.file)) console.log(`  ${file}: ${own.map(({ name }) => name).join(', ')}`);
}
