import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

const root = join(import.meta.dirname, '..');
const copied = [
  'app',
  'tests',
  'tools',
  'services',
  'bench',
  'index.html',
  'package.json',
  'tsconfig.json',
  'vite.config.ts',
  '.oxlintrc.json',
];

function addLine(path: string, before: string, line: string): void {
  const text = readFileSync(path, 'utf8');
  writeFileSync(path, text.replace(before, `${line}${before}`));
}

test('the feature that the guide builds compiles, keeps the borders and passes its own tests', () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-guide-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  for (const name of copied) cpSync(join(root, name), join(folder, name), { recursive: true });
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'));
  const guide = readFileSync(join(root, 'docs/adding-a-feature.md'), 'utf8');
  for (const [, path = '', code = ''] of guide.matchAll(/```ts\n\/\/ (\S+)\n(.*?)```/gs)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), code);
  }
  addLine(join(folder, 'app/features.server.ts'), 'import type', "import { visits } from '#day/visits/server/index.ts';\n");
  addLine(join(folder, 'app/features.server.ts'), '];', '  visits,\n');
  addLine(join(folder, 'app/features.page.ts'), "import '#day", "import '#day/visits/page/index.ts';\n");
  const run = (tool: string, ...given: string[]): string =>
    execFileSync(process.execPath, [join(root, 'node_modules', tool), ...given], { cwd: folder, encoding: 'utf8', stdio: 'pipe' });
  run('typescript/bin/tsc', '-b');
  run('oxlint/bin/oxlint', '--deny-warnings', 'app/day/visits');
  expect(run('vitest/vitest.mjs', 'run', 'app/day/visits')).toMatch(/2 passed/);
});
