import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { runRule, settleApproval, testRule } from '../shared/routes.ts';
import { sweepTick } from './duplicate-sweeps.ts';
import { waitingApprovals } from './pending-views.ts';

let app: TestApp;
const rule = { id: 'r', name: 'Tidy', enabled: true, trigger: { type: 'schedule' }, actions: ['find_duplicates'] };
const mergeNotes = () => app.store.getAll('note').map(({ text }) => text);

beforeEach(async () => {
  app = await startTestApp(features);
  const companies = [
    ['Birch', 'birch.example'],
    ['Birch Foods', 'birch.example'],
    ['Oak', 'oak.example'],
    ['Oak', 'oaks.example'],
  ];
  for (const [at, [companyName = '', companyUrl = '']] of companies.entries())
    await app.store.put('company', { id: `c${at}`, companyName, companyUrl });
});
afterEach(() => app.close());

test('a rejected merge is not asked again; an approved one names the rule and the evidence', async () => {
  await app.store.put('automation', rule);
  await sweepTick(app);
  await sweepTick(app);
  const waiting = await waitingApprovals(app);
  const [birch, oak] = ['Birch', 'Oak'].map((name) => waiting.find(({ who }) => who?.startsWith(name)));
  expect([waiting.length, app.store.get('automation', 'r')?.runs, birch?.view?.warn]).toEqual([2, 1, '']);
  expect(oak?.view).toMatchObject({
    head: 'Merge “Oak” into Oak',
    warn: expect.stringMatching(/^Same name, different websites/),
    open: [{}, { label: 'Open the duplicate' }],
  });
  await app.api(settleApproval, { op: 'pending', id: oak!.id, dismiss: true, reason: 'bad_timing' });
  expect(await app.api(runRule, { op: 'run', id: 'r' })).toMatchObject({ queued: [{ names: ['Oak', 'Oak'] }] });
  const again = (await waitingApprovals(app)).find(({ who }) => who === 'Oak');
  await app.api(settleApproval, { op: 'pending', id: again!.id, dismiss: true });
  expect(await app.api(settleApproval, { op: 'pending', id: birch!.id })).toMatchObject({ merged: { count: 1 } });
  expect(mergeNotes()).toEqual([expect.stringContaining('the automation “Tidy” (you approved it), on a match of the url')]);
  expect(await app.api(runRule, { op: 'run', id: 'r' })).toMatchObject({ merged: [], queued: [] });
  expect(app.store.count('automation_run')).toBe(2);
});

test('without asking, only hard evidence merges; a trial changes nothing', async () => {
  await app.store.put('automation', { ...rule, approve: false });
  expect(await app.api(testRule, { op: 'test', id: 'r' })).toMatchObject({ wouldMerge: [{}], wouldAsk: [{ reason: 'name' }] });
  expect([app.store.count('company'), app.store.count('automation_pending')]).toEqual([4, 0]);
  await app.store.patch('company', 'c0', { space: 'life' });
  expect(await app.api(testRule, { op: 'test', id: 'r' })).toMatchObject({ wouldMerge: [], wouldAsk: [{}, {}] });
  await app.store.patch('company', 'c0', { space: '', companyName: 'Birch Farms' });
  expect(await app.api(testRule, { op: 'test', id: 'r' })).toMatchObject({ wouldMerge: [], wouldAsk: [{ reason: 'url' }, {}] });
  await app.store.patch('company', 'c0', { companyName: 'Birch' });
  await sweepTick(app);
  expect([app.store.count('company'), mergeNotes()]).toEqual([3, [expect.stringContaining('(ran automatically)')]]);
  await app.store.remove('company', 'c3');
  expect(await waitingApprovals(app)).toEqual([]);
});

test('who was renamed to tell them apart is no duplicate any more, and only who was still there is counted', async () => {
  await app.store.put('automation', { ...rule, lastRunAt: '2999-01-01T10:00:00Z' });
  await app.store.put('company', { id: 'c4', companyName: 'Birch', companyUrl: 'birch.example' });
  await sweepTick(app);
  await app.store.patch('company', 'c3', { companyName: 'Oak Furniture' });
  await app.store.remove('company', 'c4');
  // The counts elsewhere go by the stored rows, and follow by themselves.
  const pending = () => app.store.find('automation_pending', { status: 'pending' });
  await expect.poll(pending).toHaveLength(1);
  const [birch] = await pending();
  expect(await app.api(settleApproval, { op: 'pending', id: birch!.id })).toMatchObject({ merged: { count: 1 } });
});

test('a batch loses the changes that no longer apply', async () => {
  const changes = ['c0', 'c1', 'gone'].map((id) => ({ et: 'company', id, name: id, field: 'companyCity', from: '', to: 'Astoria' }));
  await app.store.put('automation_pending', { id: 'p', kind: 'field_sweep', status: 'pending', changes });
  await app.store.patch('company', 'c1', { companyCity: 'Salem' });
  expect(await waitingApprovals(app)).toMatchObject([{ count: 1, view: { why: '1 × City — e.g. c0: (empty) → Astoria' } }]);
});
