import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { logPath, makeLog } from './log.ts';
import { makeFolder } from './testing.ts';

const time = String.raw`\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z`;

test('what the shell writes is kept line by line with its time, in a file that never grows too large', () => {
  using folder = makeFolder();
  const file = logPath(folder.dataDir);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, 'x'.repeat(2 * 1024 * 1024));
  const written: string[] = [];
  const stream = { write: (text: string) => Boolean(written.push(text)) };
  const log = makeLog(folder.dataDir);
  log._logInit([stream as never], '1.2.3', 'linux');
  stream.write('\n\n');
  stream.write('one\ntwo\n');
  expect(written).toEqual(['\n\n', 'one\ntwo\n']);
  expect(readFileSync(file, 'utf8')).toMatch(new RegExp(`^\n${time} ── zovira 1\\.2\\.3 starting on linux ──\n(${time}) one\n\\1 two\n$`));
  expect(statSync(`${file}.1`).size).toBe(2 * 1024 * 1024);
});

test('a log that cannot be written leaves the streams alone', () => {
  const stream = { write: () => true };
  const log = makeLog('/dev/null');
  expect(() => log._logInit([stream as never], '1', 'linux')).not.toThrow();
  expect(stream.write()).toBe(true);
});
