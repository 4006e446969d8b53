import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { replaceFile } from './files.ts';

test('where the disk was unplugged, or the folder moved, a save fails as a write', () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-files-'));
  rmSync(folder, { recursive: true });
  expect(() => replaceFile(join(folder, 'kept.json'), 'new')).toThrow(expect.objectContaining({ code: 'ENOENT', syscall: 'write' }));
});

test.skipIf(process.platform === 'win32')('a text that finds room for only a part of itself leaves the old one', () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-files-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'kept.json');
  replaceFile(path, 'old');
  // The system takes the first blocks and refuses the rest, as a disk does that gets full.
  const script = `import { replaceFile } from ${JSON.stringify(join(import.meta.dirname, 'files.ts'))}; replaceFile(${JSON.stringify(path)}, 'new'.repeat(100_000))`;
  const limited = `trap '' XFSZ; ulimit -f 8; exec "$0" --input-type=module -e "$1"`;
  expect(spawnSync('sh', ['-c', limited, process.execPath, script]).status).toBe(1);
  expect(readFileSync(path, 'utf8')).toBe('old');
});
