import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { zoneActivity } from '#zones/hub/server/door.ts';
import { watchZones } from './index.ts';
import { RECIPES } from './recipes.ts';

test('every zone recipe makes its task, once, and a teammate’s visit makes none', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const inDays = (days: number): string => new Date(Date.now() + days * 86_400_000).toISOString();
  for (const { id, build } of RECIPES) await app.store.put('automation', { id, name: id, enabled: true, ...build({ minutes: 'soon' }) });
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  const viewers = { d: { name: 'Dana' }, b: { name: 'Ben', kind: 'team' } };
  await app.store.put('prospect_room', { id: 'z', entityId: 'Comp-1', roomToken: 't', expiresAt: inDays(9), content: { viewers } });
  const fired = (): string[] =>
    app.store
      .getAll('automation_run')
      .flatMap(({ ruleId, results }) => (results[0]?.ok ? ruleId : []))
      .sort();

  let count = 0;
  async function bring(ref: string, kinds: string[], minutes: number): Promise<void> {
    const items = kinds.map((kind) => ({ kind, ref, requested: true, at: inDays(-1 + ++count / 100) }));
    await app
      .use(zoneActivity)
      ._roomMergeItems(app.loadConfig(), { id: 'z' }, { items, viewLog: { [ref]: inDays(0) }, engage: { [ref]: minutes * 60_000 } });
    await watchZones(app);
  }
  await bring('b', ['view'], 30);
  expect(fired()).toEqual([]);
  await bring('d', ['view', 'question', 'form', 'quote'], 2);
  for (const days of [6, 5]) {
    await app.store.patch('prospect_room', 'z', { expiresAt: inDays(days) });
    await bring('d', ['view'], 12 - days);
  }
  expect(fired()).toEqual(RECIPES.map(({ id }) => id).sort());
});

test('an account’s zone that is about to expire names its latest reader to the rules', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const action = { type: 'flag_hot' } as const;
  await app.store.put('automation', { id: 'r', name: 'Ask them', enabled: true, trigger: { type: 'zone.expiring' }, actions: [action] });
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  const people = ['ann', 'dana', 'ben'].map((name) => ({
    id: name,
    firstName: name,
    email: `${name}@marsvik.example`,
    companyId: 'Comp-1',
  }));
  for (const person of people) await app.store.put('contact', person);
  const viewers = Object.fromEntries(people.map(({ id, email }) => [id, { name: id, email, ...(id === 'ben' && { kind: 'team' }) }]));
  const [viewLog, expiresAt] = [
    { ben: '2026-03-04', dana: '2026-03-03', ann: '2026-03-02' },
    new Date(Date.now() + 5 * 86_400_000).toISOString(),
  ];
  const page = { roomToken: 't', published: true, expiresAt, viewLog, content: { viewers } };
  await app.store.put('prospect_room', { id: 'z', entityType: 'company', entityId: 'Comp-1', ...page });
  await watchZones(app);
  expect(people.filter(({ id }) => app.store.get('contact', id)?.hot).map(({ id }) => id)).toEqual(['dana']);
});

test('on a page on homes a star and a wish to see one reach the rules, for the buyer who gave them', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const homeRules = app
    .gather('automationRecipes')
    .flat()
    .filter(({ gate }) => gate === 're')
    .slice(0, 2);
  for (const { id, build } of homeRules) await app.store.put('automation', { id, name: id, enabled: true, ...build({}) });
  await app.store.put('contact', { id: 'ana', firstName: 'Ana', lastName: 'Whitfield' });
  await app.store.put('buyer_zone', { id: 'Zone-1', name: 'Ana' });
  const content = { viewers: { a: { id: 'ana', name: 'Ana Whitfield' } } };
  await app.store.put('prospect_room', { id: 'z', entityType: 'buyer_zone', entityId: 'Zone-1', roomToken: 't', content });
  const act = (kind: string, done: boolean, at: string): object => ({ kind, done, at, ref: 'a', about: 'listing:h1' });
  const items = [
    act('star', true, '2026-03-02T09:00:00Z'),
    act('star', false, '2026-03-02T09:01:00Z'),
    act('see', true, '2026-03-02T09:02:00Z'),
  ];
  await app.use(zoneActivity)._roomMergeItems(app.loadConfig(), { id: 'z' }, { items } as never);
  const tasks = app.store.getAll('activity').map(({ subject, contactId }) => [subject, contactId]);
  expect(tasks.sort()).toEqual([
    ['Offer Ana Whitfield a showing', 'ana'],
    ['Plan showings for Ana Whitfield', 'ana'],
  ]);
});

test('a question reaches the rules on a page of any kind, with the record that it is about', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { store } = app;
  await store.put('automation', {
    id: 'r',
    enabled: true,
    trigger: { type: 'zone.question' },
    actions: [{ type: 'notify', text: '{name}' }],
  });
  await store.put('company', { id: 'c1', companyName: 'Marsvik' });
  await store.put('partner', { id: 'p1', companyName: 'Corvane' });
  const page = { accounts: [], excluded: [], filter: {}, windowDays: 30, includeInternal: false };
  await store.put('work_zone', { ...page, id: 'w1', email: 'ben@quill.example', name: 'Ben' });
  await store.put('work_zone', { ...page, id: 'w2', email: 'pia@corvane.example', partnerId: 'p1' });
  await store.put(tableName('project'), { id: 'j1', name: 'New roof', clientId: 'c1' });
  await store.put(tableName('vessel'), { id: 'v1', name: 'Aurora' });
  const asked = async (entityType: string, entityId: string, about?: string): Promise<string | undefined> => {
    const { id } = await store.put('prospect_room', { id: entityId + about, entityType, entityId, roomToken: 't' });
    const items = [{ kind: 'question', name: 'Ida', text: 'When?', at: '2026-03-02T09:00:00Z', about }];
    await app.use(zoneActivity)._roomMergeItems(app.loadConfig(), { id }, { items });
    return store.getAll('automation_run').find(({ entityId: of }) => of)?.who;
  };
  const who: unknown[] = [];
  for (const [type, of, about] of [
    ['work_zone', 'w1', 'account:c1'],
    ['work_zone', 'w1'],
    ['work_zone', 'w2'],
    ['project', 'j1'],
    ['vessel', 'v1'],
  ] as [string, string, string?][]) {
    who.push(await asked(type, of, about));
    for (const { id } of store.getAll('automation_run')) await store.remove('automation_run', id);
  }
  expect(who).toEqual(['Marsvik', 'Ben', 'Corvane', 'Marsvik', 'Aurora']);
});
