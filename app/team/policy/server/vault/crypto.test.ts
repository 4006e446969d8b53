import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { fingerprint, MAGIC, newKey, openFile, parseRecovery, publicOf, readHeader, recoveryCode, sealFile } from './crypto.ts';

let folder: string;
const at = (name: string): string => join(folder, name);
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'zovira-vault-'))));
afterEach(() => rmSync(folder, { recursive: true }));

test('what is sealed opens with the organization’s key alone, and byte for byte', async () => {
  const pair = newKey();
  const plain = Buffer.alloc(2_500_000, 'the secret account of Marsvik ');
  writeFileSync(at('in'), plain);
  const meta = { org: 'quill', name: 'Ann' };
  const { bytes } = await sealFile(at('in'), at('sealed'), pair.publicKey, meta);
  const { header, head } = await readHeader(at('sealed'));
  expect(header).toMatchObject({ v: 1, fp: fingerprint(pair.publicKey), meta });
  expect(bytes).toBe(head.length + plain.length + 16);
  expect(readFileSync(at('sealed')).includes('Marsvik')).toBe(false);
  expect(await openFile(at('sealed'), at('out'), pair.privateKey)).toEqual(meta);
  expect(readFileSync(at('out')).equals(plain)).toBe(true);
  await expect(openFile(at('sealed'), at('other'), newKey().privateKey)).rejects.toThrow(
    `This backup was locked with a different organization key (${fingerprint(pair.publicKey)}).`,
  );
  writeFileSync(at('in'), '');
  await sealFile(at('in'), at('empty'), pair.publicKey);
  expect(await openFile(at('empty'), at('out'), pair.privateKey)).toEqual({});
});

const changed = 'This backup does not open with this key, or it has been changed since it was made.';
test.each<[string, (sealed: Buffer) => Buffer, string]>([
  ['a name in the header', (sealed) => Buffer.from(sealed.toString('latin1').replace('Ann', 'Eve'), 'latin1'), changed],
  ['a byte of the content', (sealed) => flip(sealed, sealed.length - 20), changed],
  ['a byte of the tag', (sealed) => flip(sealed, sealed.length - 1), changed],
  ['the end is missing', (sealed) => sealed.subarray(0, sealed.indexOf(10, MAGIC.length + 1) + 9), 'This backup is cut short.'],
  ['another magic', () => Buffer.from('PK\n{}\n'), 'This is not a zovira organization backup.'],
  ['a head without an end', () => Buffer.from(`${MAGIC}\n${' '.repeat(9000)}\n`), 'This is not a zovira organization backup.'],
  ['a header that is no JSON', () => Buffer.from(`${MAGIC}\n{v\n`), 'This backup’s header cannot be read.'],
  ['a later version', () => Buffer.from(`${MAGIC}\n{"v":2}\n`), 'This backup was made by a newer zovira.'],
])('changed: %s; it is refused, and what stood at the path stays', async (_name, change, error) => {
  const pair = newKey();
  writeFileSync(at('in'), 'x'.repeat(60));
  await sealFile(at('in'), at('sealed'), pair.publicKey, { name: 'Ann' });
  writeFileSync(at('sealed'), change(readFileSync(at('sealed'))));
  writeFileSync(at('out'), 'an earlier one');
  await expect(openFile(at('sealed'), at('out'), pair.privateKey)).rejects.toThrow(error);
  expect([readFileSync(at('out'), 'utf8'), existsSync(at('out.partial'))]).toEqual(['an earlier one', false]);
});
function flip(bytes: Buffer, place: number): Buffer {
  const copy = Buffer.from(bytes);
  copy[place]! ^= 1;
  return copy;
}

test('the recovery key is read however it is typed, and a mistake in it is told', () => {
  const { publicKey, privateKey } = newKey();
  const code = recoveryCode(privateKey);
  expect(code).toMatch(/^ZVV1(-[A-Z2-9]{4}){3}(-[A-Z2-9]{5}){9}$/);
  for (const typed of [code, code.toLowerCase().replaceAll('-', ' '), code.replace('ZVV1-', '')])
    expect(publicOf(parseRecovery(typed))).toBe(publicKey);
  const swap = (place: number, letter: string): string => code.slice(0, place) + letter + code.slice(place + 1);
  expect(() => parseRecovery(code.slice(0, -1))).toThrow('not a whole recovery key');
  expect(() => parseRecovery(swap(8, '1'))).toThrow('a character that cannot be in one');
  expect(() => parseRecovery(swap(8, code[8] === 'A' ? 'B' : 'A'))).toThrow('a character is wrong somewhere');
});
