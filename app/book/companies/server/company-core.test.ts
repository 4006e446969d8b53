import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { companyBrief } from '../shared/brief.ts';
import { companyCore, companyFamily } from '../shared/company-core.ts';
import { companyLink } from '../shared/link.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}

test('only what is sent changes, and the answer is the company as it is stored', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', companyState: 'Bavaria', companyCity: 'Munich' });
  const change = app.api(companyCore, {
    id: 'c1',
    fields: { companyRevenue: 100_000_000, companyName: 'Harlow & Sons' },
    extraFields: { region: 'South' },
  });
  const colleague = app.api(companyCore, { id: 'c1', fields: { companyCity: 'Astoria' } });
  expect([await change, await colleague]).toMatchObject([
    { ok: true, record: { name: 'Harlow & Sons', companyState: 'Bavaria' } },
    { ok: true },
  ]);
  expect(app.store.get('company', 'c1')).toMatchObject({
    companyRevenue: 100_000_000,
    companyCity: 'Astoria',
    companyState: 'Bavaria',
    region: 'South',
  });
  expect(await app.api(companyCore, { id: 'gone', fields: {} })).toMatchObject({ ok: false });
  expect(await app.api(companyCore, { id: 'c1', fields: { companyCity: '', companyName: ' ' } })).toMatchObject({
    error: expect.stringContaining('Company can’t be left empty'),
  });
  expect(app.store.get('company', 'c1')?.name).toBe('Harlow & Sons');
});

test('what was typed while a company was merged is saved on the one that stays', async () => {
  const app = await startApp();
  for (const [id, companyName] of Object.entries({ c1: 'Harlow', c2: 'Harlow & Sons' }))
    await app.store.put('company', { id, companyName });
  await app.api(dupesMerge, { type: 'company', keepId: 'c2', mergeIds: ['c1'] });
  expect(await app.api(companyCore, { id: 'c1', fields: { companyCity: 'Astoria' } })).toMatchObject({
    record: { id: 'c2', companyCity: 'Astoria' },
  });
});

test('a company knows who is above it and who is below', async () => {
  const app = await startApp();
  for (const [id, companyName] of [
    ['c1', 'Harlow'],
    ['c2', 'Zephyr'],
    ['c3', 'Marsvik'],
  ] as const)
    await app.store.put('company', { id, companyName });
  for (const otherId of ['c2', 'c3']) await app.api(companyLink, { action: 'addChild', companyId: 'c1', otherId });
  expect(await app.api(companyFamily, { id: 'c1' })).toEqual({
    ok: true,
    divisions: [
      { id: 'c3', name: 'Marsvik' },
      { id: 'c2', name: 'Zephyr' },
    ],
  });
  expect(await app.api(companyFamily, { id: 'c2' })).toEqual({ ok: true, parent: { id: 'c1', name: 'Harlow' }, divisions: [] });
  await app.api(companyLink, { action: 'setParent', companyId: 'c2', otherId: '' });
  expect(await app.api(companyFamily, { id: 'c2' })).toEqual({ ok: true, divisions: [] });
});

test('without an AI there is no description, and a sentence says why', async () => {
  const app = await startApp();
  expect(await app.api(companyBrief, { name: 'Harlow', url: '', industry: '' })).toMatchObject({
    ok: false,
    error: 'No AI provider configured',
  });
});
