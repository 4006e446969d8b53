import { generateKeyPairSync } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { features } from '#features.server.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { signPacks } from '../../../../services/cloud/packs/sign.ts';
import { installPack, type PackType } from '../shared/pack.ts';
import { cmp, newerThanApp } from '../shared/version.ts';
import { packReads, packs } from './door.ts';
import { _packLoadLocal, _packSync } from './downloads.ts';

test('versions are compared by their numbers', () => {
  const rows: [unknown, unknown, number][] = [
    ['v1.4.1', '1.4.1', 0],
    ['1.4.1.1', '1.4.1', 1],
    ['1.10.0', '1.9.9', 1],
    ['1.4', '1_4-0.0', 0],
    ['1.4.1-beta2', '1.4.1', 1],
    ['', null, 0],
    ['word', 1, -1],
  ];
  for (const [a, b, order] of rows) expect([a, b, cmp(a, b), cmp(b, a)]).toEqual([a, b, order, order ? -order : 0]);
  expect([newerThanApp('1.4.9', '1.4.9'), newerThanApp('x', ''), newerThanApp('0.1', 'x')]).toEqual([false, false, true]);
});

test('a pack that the maker signed stands in at once and after a restart; one with a byte changed, or an old one, does not', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'packs-'));
  const keys = generateKeyPairSync('ed25519', {
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });
  const typesOf = (...names: string[]): PackType[] => names.map((type) => ({ type, label: type, labelSingular: type }));
  const write = (id: string, version: string, types = typesOf('boat', 'berth')): void =>
    writeFileSync(join(folder, `${id}.json`), JSON.stringify({ id, version, data: { id, label: `${id} ${version}`, types } }));
  write('harbour', '900.1');
  write('quay', '900.1');
  write('old', '0.0.1');
  signPacks(folder, keys.privateKey);
  const listed = JSON.parse(readFileSync(join(folder, 'index.json'), 'utf8'));
  listed.packs.old.version = '900.2';
  delete listed.packs.quay.sha256;
  writeFileSync(join(folder, 'index.json'), JSON.stringify(listed));
  writeFileSync(join(folder, 'quay.json'), readFileSync(join(folder, 'quay.json'), 'utf8').replace('quay 9', 'quay 8'));

  const more = { PACKS: folder };
  const ours = { id: 'harbour', label: 'Ours', types: typesOf('boat', 'berth') };
  await using world = await startWorld([...features, { verticalPacks: [ours] }], ['ann@quill.example'], { more });
  const [ann] = world.installs;
  await ann.api(installPack, { id: 'harbour', types: ['boat'] });
  const { getPack, setPackOverride, loaded } = ann.use(packs);
  expect(await _packSync(ann)).toMatchObject({ ok: true, updated: [] });
  await ann.saveConfig({ packSigningKey: keys.publicKey });
  // A type that Ann did without is no news to her.
  expect(await _packSync(ann)).toMatchObject({ updated: ['harbour v900.1'], skipped: [], pending: [] });
  expect([getPack('harbour')?.label, getPack('quay'), getPack('old')]).toEqual(['harbour 900.1', undefined, undefined]);
  expect(await _packSync(ann)).toMatchObject({ updated: [], skipped: ['harbour'] });

  setPackOverride('harbour', null);
  (loaded as Map<string, unknown>).clear();
  expect(getPack('harbour')?.label).toBe('Ours');
  await _packLoadLocal(ann);
  expect(getPack('harbour')?.label).toBe('harbour 900.1');

  write('harbour', '900.2', typesOf('boat', 'berth', 'crane'));
  signPacks(folder, keys.privateKey);
  expect(await _packSync(ann)).toMatchObject({ pending: [{ id: 'harbour', adds: 1 }] });

  write('harbour', '0.0.1');
  signPacks(folder, keys.privateKey);
  expect(await _packSync(ann)).toMatchObject({ skipped: expect.arrayContaining(['harbour']) });
  expect([getPack('harbour')?.label, loaded.has('harbour')]).toEqual(['Ours', false]);
});

test('readings are counted by month and task, and one without a service says so', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [ann] = world.installs;
  const { _packRead, _packStat } = ann.use(packReads);
  await ann.saveConfig({ statPackReads: { '2001-01': { area: 9 } } });
  await _packStat('area');
  await _packStat('area');
  expect(Object.values(ann.loadConfig().statPackReads!)).toEqual([{ area: 2 }]);
  expect(await _packRead('area', '', { people: 900 }, 200)).toMatchObject({ ok: false, error: expect.stringContaining('offers no AI') });
  await ann.saveConfig({ aiMode: 'local' });
  expect(await _packRead('area', '', {}, 200)).toMatchObject({ ok: false, error: expect.stringContaining('AI mode = LOCAL') });
});
