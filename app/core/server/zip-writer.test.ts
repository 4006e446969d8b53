import { randomBytes } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { unzipSync } from 'fflate';
import { afterAll, expect, test } from 'vitest';
import { openZip } from './zip-reader.ts';
import { writeZip } from './zip-writer.ts';

const folder = mkdtempSync(join(tmpdir(), 'zip-'));
afterAll(() => rmSync(folder, { recursive: true }));
const at = (name: string): string => join(folder, name);

test('a zip has the fixed layout, opens in other programs and reads back', async () => {
  const big = Buffer.from(randomBytes(1_200_000).toString('hex'));
  writeFileSync(at('big.bin'), big);
  const key = Buffer.from('plain:v1:0f');
  const entries = [
    { name: 'zovira.db', file: at('big.bin') },
    { name: 'é.json', data: Buffer.alloc(5000, 'a') },
    { name: 'secret.key', data: key },
  ];
  const bytes = await writeZip(at('one.zip'), entries);
  await writeZip(at('two.zip'), entries);

  const raw = readFileSync(at('one.zip'));
  expect(raw).toEqual(readFileSync(at('two.zip')));
  expect(raw.length).toBe(bytes);
  const end = raw.subarray(-22);
  const directoryAt = end.readUInt32LE(16);
  expect([end.readUInt32LE(0), end.readUInt16LE(8), end.readUInt16LE(10)]).toEqual([0x06054b50, 3, 3]);
  expect(directoryAt + end.readUInt32LE(12)).toBe(bytes - 22);
  // The short key would grow when packed: it is stored, right before the directory.
  const header = raw.subarray(directoryAt - key.length - 'secret.key'.length - 30);
  expect([header.readUInt16LE(8), header.readUInt32LE(18), header.readUInt32LE(22)]).toEqual([0, key.length, key.length]);

  const opened = unzipSync(raw);
  expect(Object.keys(opened)).toEqual(entries.map(({ name }) => name));
  expect(Buffer.from(opened['zovira.db']!).equals(big)).toBe(true);
  const zip = await openZip(at('one.zip'));
  expect(zip.entries.map((entry) => entry.name)).toEqual(['zovira.db', 'é.json', 'secret.key']);
  expect(await zip.extract(zip.entries[0]!, at('back.bin'))).toBe(true);
  expect(readFileSync(at('back.bin')).equals(big)).toBe(true);
  expect(await zip.read(zip.entries[2]!)).toEqual(key);
  await zip.close();
});

test('a damaged or foreign file gives no entry that could be taken for whole', async () => {
  await writeZip(at('whole.zip'), [
    { name: 'a', data: Buffer.alloc(20_000, 'abc') },
    { name: 'b', data: Buffer.from('short') },
  ]);
  const damaged = readFileSync(at('whole.zip'));
  damaged.fill(0xff, 33, 45);
  damaged.writeUInt8(0x21, damaged.indexOf('short'));
  writeFileSync(at('damaged.zip'), damaged);
  const zip = await openZip(at('damaged.zip'));
  expect(await zip.extract(zip.entries[0]!, at('never'))).toBe(false);
  expect(await zip.read(zip.entries[1]!)).toBeNull();
  await zip.close();
  for (const foreign of ['', 'PK', 'x'.repeat(70_000), `${'x'.repeat(50)}PK\u0005\u0006${'\u00ff'.repeat(18)}`]) {
    writeFileSync(at('foreign.zip'), foreign, 'latin1');
    const none = await openZip(at('foreign.zip'));
    expect(none.entries).toEqual([]);
    await none.close();
  }
});
