import { expect, onTestFinished, test } from 'vitest';
import { type Asked, assistant, type Said } from '#ai/models/server/door.ts';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { customTypes, type CustomTypes } from '#book/records/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { findDeals, isCompetitorType, linkDeals, researchCompetitor } from '../shared/competitor.ts';
import { competitors } from './index.ts';
import { names } from './known.ts';
import { _compCleanFold } from './research.ts';

test('what names a competitor, and which types hold them', () => {
  expect(['Crate, again', 'their (crate)', 'all crates', 'Crate2', 'éCrate'].map(names('Crate'))).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
  expect(names('C++')('we use c++.')).toBe(true);
  expect(names(' ')('  ')).toBe(false);
  const labels = [
    ['Vendor', {}],
    ['rival', { label: 'Competitors' }],
    ['shop', { label: 'Vendors' }],
    ['x', { fields: ['researchedDate'] }],
  ] as const;
  expect(
    labels.map(([type, definition]) =>
      isCompetitorType(type, { ...definition, fields: [...('fields' in definition ? definition.fields : [])] }),
    ),
  ).toEqual([true, true, false, true]);
  const given = { pricing: ['a', '', { title: 'Pro', text: '$40 a seat' }], strengths: ' x \n y ', hacked: 'z' };
  expect(_compCleanFold(given)).toEqual({ pricing: 'a; Pro: $40 a seat', strengths: 'x y' });
});

test('the deals that mention a competitor are linked to it, and its profile is filled where it is blank', async () => {
  const type = tableName('competitor');
  const asked: Asked[] = [];
  const said: Said = { ok: true, text: '{"pricing":"high","strengths":"cheap","extra":"no"}' };
  const services = [
    provide(assistant, () => ({ answer: (question: Asked) => (asked.push(question), said) })),
    provide(customTypes, () => ({ all: () => new Map() }) as unknown as CustomTypes),
    provide(wall, () => ({ errands: async () => () => false }) as never),
  ];
  const app = await startTestApp([{ services }, competitors]);
  const { store } = app;
  await store.put(type, { id: 'nord', name: 'Nordlight', strengths: 'typed by hand' });
  await store.put('opportunity', { id: 'won', name: 'Loggers', stage: 'Closed Won', dealSummary: { competition: 'Nordlight, others' } });
  await store.put('opportunity', { id: 'lost', name: 'Probes', stage: 'Closed Lost' });
  await store.put('opportunity', { id: 'other', name: 'Nordlights', stage: 'Proposal' });
  await store.put('opportunity', { id: 'open', name: 'Gates', stage: 'Proposal', notes: 'Nordlight offers too' });
  await store.put('note', { id: 'n1', opportunityId: 'lost', text: 'They chose nordlight' });

  expect(await app.api(findDeals, { type, id: 'nord' })).toMatchObject({
    name: 'Nordlight',
    candidates: [{ id: 'won', outcome: 'won' }, { id: 'lost', outcome: 'lost' }, { id: 'open' }],
    alreadyLinked: 0,
  });
  expect(await app.api(linkDeals, { type, id: 'nord', oppIds: ['lost', 'gone'] })).toEqual({
    ok: true,
    linked: 1,
    counts: { faced: 2, won: 1, lost: 1, winRate: 50 },
  });
  expect(store.get(type, 'nord')).toMatchObject({ dealsFaced: 2, winRate: 50, status: 'Faced' });
  expect(await app.api(findDeals, { type, id: 'nord' })).toMatchObject({ candidates: [{ id: 'won' }, { id: 'open' }], alreadyLinked: 1 });

  expect(await app.api(researchCompetitor, { type, id: 'nord', web: false, overwrite: false })).toEqual({
    ok: true,
    filled: ['pricing'],
    kept: ['strengths'],
    sources: 3,
    web: false,
  });
  expect(store.get(type, 'nord')).toMatchObject({ pricing: 'high', strengths: 'typed by hand', researchSources: 3 });
  expect(store.get(type, 'nord')).not.toHaveProperty('extra');
  await store.put(type, { id: 'new', name: 'Frostek' });
  Object.assign(said, { text: '{"pricing":"low","whyWeWin":"they are slow"}' });
  expect(await app.api(researchCompetitor, { type, id: 'new', web: true, overwrite: false })).toMatchObject({ filled: ['pricing'] });
  expect(asked[0]?.context).toContain('They chose nordlight');
  expect(await app.api(findDeals, { type: tableName('company'), id: 'nord' })).toMatchObject({ ok: false });
  expect(await app.api(linkDeals, { type, id: 'nord', oppIds: ['lost'], unlink: true })).toMatchObject({ counts: { faced: 1, lost: 0 } });
  await app.close();
});

test('a competitor is counted anew wherever it was linked to a deal or taken off it', async () => {
  const type = tableName('competitor');
  const services = [
    provide(customTypes, () => ({ all: () => new Map([['competitor', {}]]) }) as unknown as CustomTypes),
    provide(wall, () => ({ errands: async () => () => false }) as never),
  ];
  const app = await startTestApp([{ services }, competitors]);
  onTestFinished(() => app.close());
  const { store } = app;
  await store.put(type, { id: 'nord', name: 'Nordlight' });
  for (const id of ['one', 'two']) await store.put('opportunity', { id, name: id, stage: 'Closed Lost' });
  await Promise.all([store.link('one', 'nord'), store.link('nord', 'two')]);
  await expect.poll(() => store.get(type, 'nord')).toMatchObject({ dealsFaced: 2, dealsLost: 2 });
  await store.unlink('nord', 'one');
  await expect.poll(() => store.get(type, 'nord')).toMatchObject({ dealsFaced: 1, dealsLost: 1 });

  // Who closes a deal may say against whom.
  await store.put('opportunity', { id: 'three', name: 'three', stage: 'Proposal' });
  await store.patch('opportunity', 'three', { stage: 'Closed Lost', lostReason: 'Nordlight undercut us' });
  await expect.poll(() => store.get(type, 'nord')).toMatchObject({ dealsFaced: 2, dealsLost: 2 });
});

test('a competitor is counted by the deals that named it before it was on file, and no more by one that was deleted', async () => {
  const type = tableName('competitor');
  const services = [
    provide(customTypes, () => ({ all: () => new Map([['competitor', { fields: ['researchedDate'] }]]) }) as unknown as CustomTypes),
    provide(wall, () => ({ errands: async () => () => false }) as never),
  ];
  const app = await startTestApp([{ services }, competitors]);
  onTestFinished(() => app.close());
  const { store } = app;
  const deal = (id: string, competition: string, stage: string): Promise<unknown> =>
    store.put('opportunity', { id, name: id, stage, dealSummary: { competition } });
  await deal('one', 'Nordlight', 'Closed Won');
  await deal('two', 'Frostek', 'Closed Lost');
  await deal('linked', '', 'Closed Lost');
  await store.put(type, { id: 'nord', name: 'Nordlight', dealsFaced: '' });
  await expect.poll(() => store.get(type, 'nord')).toMatchObject({ dealsFaced: 1, dealsWon: 1 });
  await store.patch(type, 'nord', { name: 'Frostek' });
  await expect.poll(() => store.get(type, 'nord')).toMatchObject({ dealsFaced: 1, dealsWon: 0, dealsLost: 1 });
  await store.link('nord', 'linked');
  await expect.poll(() => store.get(type, 'nord')).toMatchObject({ dealsFaced: 2 });
  await store.remove('opportunity', 'linked');
  await expect.poll(() => store.get(type, 'nord')).toMatchObject({ dealsFaced: 1 });
  await store.remove('opportunity', 'two');
  await expect.poll(() => store.get(type, 'nord')).toMatchObject({ dealsFaced: 0 });
  for (const lostReason of ['Velm undercut us', 'Velm Plus had the better terms'])
    await store.put('opportunity', { id: lostReason, name: 'Pumps', stage: 'Closed Lost', lostReason });
  await store.put(type, { id: 'plus', name: 'Velm Plus' });
  await store.put(type, { id: 'velm', name: 'Velm' });
  await expect.poll(() => store.get(type, 'velm')).toMatchObject({ dealsFaced: 1, dealsLost: 1 });
  const supplier = tableName('vendor');
  await store.put(supplier, { id: 'foam', name: 'Frostek' });
  await deal('three', 'Frostek', 'Proposal');
  await expect.poll(() => store.get(type, 'nord')).toMatchObject({ dealsFaced: 1, status: 'In play' });
  expect(store.get(supplier, 'foam')).not.toHaveProperty('dealsFaced');
});
