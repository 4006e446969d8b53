// Compiles docs/help into the table that the server answers from: node tools/node.js tools/build-docs.ts
import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { compileDocsPage, type DocsRow } from '#frame/help/shared/docs.ts';

const root = join(import.meta.dirname, '..');

export function compileDocs(): DocsRow[] {
  const pages = globSync('docs/help/*.md', { cwd: root }).toSorted();
  return pages.flatMap((page) => compileDocsPage(readFileSync(join(root, page), 'utf8')));
}

if (process.argv[1] === import.meta.filename) {
  const rows = compileDocs();
  const module = `// Compiled from docs/help by tools/build-docs.ts. Change the pages there, never this file.
import type { DocsRow } from '../shared/docs.ts';

export const DOCS_KB_VER = 1;

// prettier-ignore
const DOCS_KB: readonly DocsRow[] = [
${rows.map((row) => `  ${JSON.stringify(row)},`).join('\n')}
];
export default DOCS_KB;
`;
  writeFileSync(join(root, 'app/frame/help/server/docs-kb.ts'), module);
  console.log(`${rows.length} passages`);
}
