import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { copyAnew, isTaken } from './move-file.ts';

test('a copy stands under its name only once it is whole, and never over another file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-move-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [from, to, other] = ['from', 'to', 'other'].map((name) => join(folder, name)) as [string, string, string];
  const bytes = 100 * 1024 ** 2;
  writeFileSync(from, '');
  truncateSync(from, bytes);
  writeFileSync(other, 'mine');

  // Two copies that were cut short, of which one may still go on.
  for (const name of ['zovira-00000001.partial', 'zovira-00000002.partial']) writeFileSync(join(folder, name), 'a part');
  utimesSync(join(folder, 'zovira-00000001.partial'), 0, 0);

  const sizes = new Set<number>();
  let isDone = false;
  const copied = copyAnew(from, to).finally(() => (isDone = true));
  while (!isDone) {
    if (existsSync(to)) sizes.add(statSync(to).size);
    await turn();
  }
  await copied;
  expect([...sizes, statSync(to).size].every((size) => size === bytes)).toBe(true);

  await expect(copyAnew(from, other)).rejects.toSatisfy(isTaken);
  expect(readFileSync(other, 'utf8')).toBe('mine');
  expect(readdirSync(folder).toSorted()).toEqual(['from', 'other', 'to', 'zovira-00000002.partial']);
});
