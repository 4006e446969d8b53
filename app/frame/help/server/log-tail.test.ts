import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { _supportLogTail } from './log-tail.ts';

test('the end of the log is given in whole lines', () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-log-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  expect(_supportLogTail(folder)).toBe('');
  mkdirSync(join(folder, 'out', 'logs'), { recursive: true });
  const write = (text: string): void => writeFileSync(join(folder, 'out', 'logs', 'zovira.log'), text);
  write('one\ntwo\n');
  expect([_supportLogTail(folder), _supportLogTail(folder, 1), _supportLogTail(folder, -5)]).toEqual(['one\ntwo', 'two', 'two']);
  write(`${'x'.repeat(999)}\n`.repeat(300));
  expect(
    _supportLogTail(folder, 0)
      .split('\n')
      .map(({ length }) => length),
  ).toEqual(Array(122).fill(999));
});
