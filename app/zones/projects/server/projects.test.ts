import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { setRef } from '#book/records/shared/ref-routes.ts';
import { readPrefill, type Prefill } from '#zones/builder/shared/routes.ts';
import { _roomDefaultTitle } from '#zones/builder/shared/title.ts';
import { accountOf } from '#zones/hub/server/door.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { projectPhotos } from '../shared/project.ts';
import { applyApprovals, customerBlocks, gather, projectBlocks, renewBlocks, renewCustomerBlocks } from './project-zone.ts';

const [project, log, order, bid] = [tableName('project'), tableName('daily_log'), tableName('change_order'), tableName('bid')];

async function start() {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { store } = app;
  await store.put('company', { id: 'sea', companyName: 'Marsvik Seafood' });
  await store.put('contact', { id: 'elin', name: 'Elin Berg', companyId: 'sea' });
  await store.put(project, { id: 'p1', name: 'Cold Room 4', client: 'marsvik seafood', phase: 'Framing', targetCompletion: '2026-05-01' });
  await store.put(log, { id: 'l1', project: 'COLD room 4', date: '2026-02-03', notes: 'Walls up' });
  await store.put(log, { id: 'l2', projectId: 'p2', notes: 'Elsewhere' });
  await store.put(order, { id: 'c1', name: 'Thicker door', projectId: 'p1', amount: 900, status: 'Waiting for approval' });
  await store.put(order, { id: 'c2', name: 'Window', project: 'p1', status: 'Approved', approvedDate: '2026-01-01' });
  await store.put(bid, { id: 'b1', name: 'Floor', project: 'p1' });
  return app;
}

test('a project’s page starts with what waits on the customer, for the people of its client', async () => {
  const app = await start();
  expect(await gather(app, 'p1')).toMatchObject({
    client: { id: 'sea' },
    contacts: [{ id: 'elin' }],
    daily_log: [{ id: 'l1' }],
    change_order: [{ id: 'c1' }, { id: 'c2' }],
  });
  await app.store.put(project, { id: 'p3', name: 'Shed', client: 'Marsvik Seafood', clientId: 'gone' });
  expect((await gather(app, 'p3'))?.client).toBeUndefined();
  expect(await gather(app, 'none')).toBeNull();
  const prefill = await app.api(readPrefill, { entityType: 'project', entityId: 'p1' });
  expect(prefill).toMatchObject({ company: { id: 'sea' }, contacts: [{ id: 'elin' }] });
  // A customer with two jobs has two pages.
  expect(_roomDefaultTitle(prefill as Prefill)).toMatch(/^Cold Room 4 × /);
  const blocks = 'start' in prefill ? prefill.start : [];
  expect(blocks.map(({ title }) => title)).toEqual([
    'Where the job stands',
    'Waiting on you',
    'Daily log',
    'Punch list',
    'Permits and inspections',
    'Site photos',
  ]);
  expect(blocks[1]?.rows).toMatchObject([{ id: 'co_c1', label: 'Approve the change: Thicker door — $900' }, { id: 'bid_b1' }]);
  for (let at = 0; at < 10; at += 1)
    await app.store.put('document', {
      id: `d${at}`,
      entityId: at % 2 ? 'l1' : 'p1',
      mimeType: 'image/jpeg',
      filename: `${at}.jpg`,
      uploadedAt: `2026-02-0${at}`,
      createdAt: `2026-02-0${at}`,
    });
  expect(await app.api(projectPhotos, { projectId: 'p1' })).toMatchObject({
    photos: [{ id: 'd9' }, ...Array.from({ length: 7 }, () => ({}))],
  });
});

test('a page that is opened again has what came since, and keeps what its owner wrote or took off', async () => {
  const app = await start();
  const { store } = app;
  const key = { entityType: 'project', entityId: 'p1' };
  const open = async (): Promise<{ blocks: Block[]; news: string[] | undefined }> => {
    const answer = await app.api(readPrefill, key);
    return 'start' in answer ? { blocks: answer.room?.rawBlocks ?? answer.start, news: answer.news } : { blocks: [], news: [] };
  };
  const stepsOf = (blocks: Block[]): unknown[] =>
    blocks.find(({ kind }) => kind === 'tasks')?.rows?.map(({ id, done }) => [id, done]) ?? [];
  const { blocks } = await open();
  const steps = blocks.find(({ kind }) => kind === 'tasks')!;
  const diary = blocks.find(({ title }) => title === 'Daily log')!;
  steps.rows = steps.rows?.filter(({ id }) => id !== 'bid_b1');
  diary.body = 'We started.';
  await store.put('prospect_room', { id: 'z', ...key, rawBlocks: blocks });
  expect((await open()).news).toEqual([]);

  await store.put(order, { id: 'c3', name: 'Two outlets', projectId: 'p1', amount: 650, status: 'Waiting for approval' });
  await store.put(order, { id: 'c4', name: 'A skylight', projectId: 'p1', status: 'Declined' });
  await store.patch(order, 'c1', { status: 'Approved' });
  await store.patch(project, 'p1', { phase: 'Finishes' });
  await store.put(log, { id: 'l3', project: 'p1', logDate: '2026-02-04', workDone: 'Roof on' });
  const later = await open();
  expect(later.news).toEqual(['Where the job stands', 'Approve the change: Two outlets — $650']);
  expect(later.blocks[0]?.body).toContain('Finishes');
  expect(later.blocks.find(({ title }) => title === 'Daily log')?.body).toBe('We started.');
  expect(stepsOf(later.blocks)).toEqual([
    ['co_c1', true],
    ['co_c3', false],
  ]);
  await store.put('prospect_room', { id: 'z', ...key, rawBlocks: later.blocks });
  await store.patch(order, 'c3', { amount: 700 });
  expect((await open()).news).toEqual(['Approve the change: Two outlets — $700']);
  await store.patch(order, 'c3', { status: 'Declined' });
  const last = await open();
  expect([last.news, stepsOf(last.blocks)]).toEqual([[], [['co_c1', true]]]);

  // Opened again, each asks anew: one that the page had as done, and one that a reader's tick still marks.
  for (const id of ['c1', 'c3']) await store.patch(order, id, { status: 'Pending' });
  const tick = { kind: 'task', taskId: 'co_c3', done: true, name: 'Elin', at: '2026-02-05T10:00:00Z' } as const;
  await store.patch('prospect_room', 'z', { activity: [tick] });
  const again = await open();
  expect([again.news, stepsOf(again.blocks)]).toEqual([
    ['Approve the change: Thicker door — $900', 'Approve the change: Two outlets — $700'],
    [
      ['co_c1', false],
      ['co_c3', false],
    ],
  ]);
  await store.patch('prospect_room', 'z', { rawBlocks: again.blocks });
  expect((await open()).news).toEqual([]);
});

test('a day that is no date shows as it was written, and what is still to be approved is asked for', async () => {
  const app = await start();
  const { store } = app;
  await store.patch(project, 'p1', { targetCompletion: 'Spring 2027' });
  await store.put(log, { id: 'l3', projectId: 'p1', logDate: '04.02.2026', workDone: 'Roof on' });
  const states = ['To be approved', 'Not approved yet', 'Approved, to be scheduled', 'Not approved'];
  for (const [at, status] of states.entries()) await store.put(order, { id: `s${at}`, name: status, projectId: 'p1', status });
  const blocks = projectBlocks((await gather(app, 'p1'))!);
  expect([blocks[0]?.body, blocks[2]?.body]).toEqual([
    'Cold Room 4 · Framing · finish Spring 2027',
    '**Feb 4, 2026**\nRoof on\n\n**Feb 3, 2026**\nWalls up',
  ]);
  expect(blocks[1]?.rows?.map(({ id }) => id)).toEqual(['co_c1', 'co_s0', 'co_s1', 'bid_b1']);
  await store.patch(order, 's0', { status: 'Not approved' });
  await store.patch(order, 's1', { status: 'Approved' });
  const { blocks: later } = renewBlocks(blocks, (await gather(app, 'p1'))!);
  expect(later[1]?.rows?.map(({ id, done }) => [id, done])).toEqual([
    ['co_c1', false],
    ['co_s1', true],
    ['bid_b1', false],
  ]);
});

test('a client who was picked is found, and jobs or customers of one name see nothing of each other', async () => {
  const app = await start();
  const { store } = app;
  await store.put('company', { id: 'other', companyName: 'Marsvik Seafood' });
  await store.put(project, { id: 'p4', name: 'Cold Room 4' });
  await app.api(setRef, { entityType: project, entityId: 'p4', key: 'clientId', refType: 'company', refId: 'other' });
  await store.patch(project, 'p4', { client: 'Marsvik Seafood' });
  await app.api(setRef, { entityType: order, entityId: 'c2', key: 'project', refType: 'project', refId: 'p4' });
  const [first, second] = await Promise.all(['p1', 'p4'].map((id) => gather(app, id)));
  expect([first?.client?.id, second?.client?.id]).toEqual(['sea', 'other']);
  expect([first, second].map((job) => job?.change_order.map(({ id }) => id))).toEqual([['c1'], ['c2']]);
  expect((await customerBlocks(app, 'sea', [])).projects).toBe(1);
  expect(await app.api(readPrefill, { entityType: 'project', entityId: 'p4' })).toMatchObject({ company: { id: 'other' }, contacts: [] });
  expect(accountOf(app, { entityType: 'project', entityId: 'p4' })?.id).toBe('other');
  await app.api(setRef, { entityType: project, entityId: 'p4', key: 'client', refType: 'contact', refId: 'elin' });
  await store.patch(project, 'p4', { clientId: '', clientIdRef: '' });
  expect(await gather(app, 'p4')).toMatchObject({ client: undefined, contacts: [{ id: 'elin' }] });
});

test('a tick approves what its page offers and nothing else, once', async () => {
  const app = await start();
  const ticks = {
    co_c1: { done: true, at: new Date(2026, 1, 4, 10).toISOString(), name: 'Elin' },
    co_c2: { done: true, at: '2026-02-04T10:00:00Z' },
    bid_b1: { done: true, at: new Date(2026, 1, 5, 10).toISOString() },
    t1: { done: true },
  };
  // It was $800 when the page was published, and is $900 now.
  const shown = (...ids: string[]): Map<string, string> => new Map(ids.map((id) => [id, 'Approve the change: Thicker door — $800']));
  expect(await applyApprovals(app, ticks, shown('co_c1', 'co_c2', 't1'))).toEqual(['change_order:c1']);
  expect(app.store.get(order, 'c1')).toMatchObject({
    status: 'Approved',
    approvedDate: '2026-02-04',
    signedBy: 'Elin (Project Zone), for $800',
  });
  expect(app.store.get(order, 'c2')).toMatchObject({ approvedDate: '2026-01-01' });
  expect(await applyApprovals(app, ticks, shown('co_c1', 'bid_b1'))).toEqual(['bid:b1']);
  // The estimate had no price of its own when it was published.
  expect(app.store.get(bid, 'b1')).toMatchObject({
    status: 'Accepted',
    outcome: 'Won',
    decisionDate: '2026-02-05',
    signedBy: 'Approved in the Project Zone, for $800',
  });
});

test('a customer’s own page names their projects, and leads to those with a page', async () => {
  const app = await start();
  for (const id of ['p2', 'p3']) await app.store.put(project, { id, name: id, companyId: 'sea' });
  const room = { id: 'r', entityType: 'project', entityId: 'p1', url: 'https://zones.example/r/1', roomToken: 't' } as Zone;
  const { blocks, notLive } = await customerBlocks(app, 'sea', [room]);
  expect([notLive, blocks.map(({ title }) => title), blocks[0]?.rows]).toEqual([
    2,
    ['Your projects', 'Also underway'],
    [{ id: 'pj_p1', label: 'Cold Room 4 · Framing · finish May 1, 2026', url: room.url }],
  ]);
  const held = [{ id: 'o', kind: 'overview', body: 'Hello' }, ...blocks.map((block) => ({ ...block, audIds: ['elin'] }))];
  expect(await renewCustomerBlocks(app, 'sea', held)).toMatchObject({ news: ['Your projects'] });
  await app.store.put('prospect_room', room);
  expect(await renewCustomerBlocks(app, 'sea', held)).toBeUndefined();
  await app.store.put('prospect_room', { ...room, id: 'r2', entityId: 'p2', url: 'https://zones.example/r/2' });
  await app.store.patch(project, 'p1', { phase: 'Roof' });
  const renewed = (await renewCustomerBlocks(app, 'sea', held))?.blocks ?? [];
  expect(renewed.map(({ title, body, rows, audIds }) => [title, body ?? rows?.map(({ label }) => label), audIds])).toEqual([
    [undefined, 'Hello', undefined],
    ['Your projects', ['Cold Room 4 · Roof · finish May 1, 2026', 'p2'], ['elin']],
    ['Also underway', '• p3', ['elin']],
  ]);
  // A page from before the first project gets the list; one that was published since has lost it by its owner's hand.
  const hello = held.slice(0, 1);
  expect(await renewCustomerBlocks(app, 'sea', hello, '2020-01-01T00:00:00Z')).toMatchObject({ blocks: [{ id: 'o' }, {}, {}] });
  expect(await renewCustomerBlocks(app, 'sea', hello, '2999-01-01T00:00:00Z')).toBeUndefined();
  const written = held.map((block) => (block.kind === 'section' ? { ...block, body: 'Soon: p3' } : block));
  expect(await renewCustomerBlocks(app, 'sea', written)).toBeUndefined();
  // Whoever took the jobs without a page off doesn't get them back with the next change.
  const fewer = await renewCustomerBlocks(
    app,
    'sea',
    held.filter(({ kind }) => kind !== 'section'),
  );
  expect(fewer?.blocks.map(({ title }) => title)).toEqual([undefined, 'Your projects']);
  expect(await renewCustomerBlocks(app, 'sea', fewer?.blocks ?? [])).toBeUndefined();
  expect((await customerBlocks(app, 'sea', [{ ...room, unpublishedAt: '2026-01-01' }])).blocks).toMatchObject([
    { kind: 'section', title: 'Your projects' },
  ]);
});
