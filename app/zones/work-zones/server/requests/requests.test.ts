import { expect, test } from 'vitest';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { features } from '#features.server.ts';
import { ask, clean, taskFor } from '../../shared/requests/requests.ts';
import { publishWorkZone, refreshWorkZones, shareWorkZone } from '../../shared/routes.ts';
import { workZones } from '../door.ts';
import { openPage, pull } from '../../../../../services/cloud/work-page.ts';

test('a suggestion needs somebody, or a deal on an account; its amount is what stands in digits', () => {
  const suggest = (title: string, fields: Record<string, string>) => ask(title, fields, 'Ben', '2026-02-03T10:00:00Z');
  expect(suggest('wz_teammate', { email: 'no address', note: 'x' })).toBeUndefined();
  expect(suggest('wz_teammate', { email: ' MIA@x.example ' })).toMatchObject({ name: 'mia@x.example', email: 'mia@x.example' });
  expect(suggest('wz_deal', { deal: 'A door' })).toBeUndefined();
  expect(suggest('wz_deal', { accountName: 'Nord', amount: '€40.000' })).toMatchObject({ amount: 40_000 });
  expect(suggest('wz_deal', { accountName: 'Nord', amount: '$12,400.60', closeDate: 'soon' })).toMatchObject({
    deal: 'New deal',
    account: 'Nord',
    amount: 12_401,
    closeDate: '',
    status: 'own',
  });
  const mia = { ...suggest('wz_teammate', { name: 'Mia', title: 'Sales', note: 'Knows them' })!, email: 'mia@x.example' };
  expect(taskFor(mia, '', 'Nord')).toEqual({
    subject: 'Ben asks to add Mia (Sales) to the Nord page',
    notes: 'mia@x.example\nKnows them\n\nFrom the Nord zone. Open the zone and press Add under People, or mark this done to pass.',
  });
  const at = Date.parse('2026-03-01');
  const settledOn = (day: string) => ({ ...mia, status: 'done' as const, settledAt: day });
  expect(clean([settledOn('2026-02-14'), settledOn('2026-02-16')], at)).toHaveLength(1);
  expect(JSON.stringify(clean([mia], at))).not.toMatch(/mia@|Knows/);
});

test('a colleague becomes a task and settles once they are on the team; deals are the reader’s own; a transcript is asked for once', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const ben = 'ben@quill.example';
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  await app.api(shareWorkZone, { person: { email: ben, name: 'Ben Ash' }, accountId: 'Comp-1' });
  const zone = () => app.use(workZones).find(ben)!;
  const { ask: post, send } = openPage(app, ben);
  const suggested = { accountId: 'Comp-1', name: 'Mia Berg', email: 'mia@quill.example' };
  for (const _ of [1, 2]) await send('wz_teammate', { ...suggested, key: 't1' });
  // By the link that names nobody.
  const unnamed = { ref: '', viewer: '', name: 'A reader', kind: 'form', formTitle: 'wz_teammate' };
  await post('roomDelta', { ...unnamed, fields: { accountId: 'Comp-1', name: 'Per Lie', key: 't2' } });
  await send('wz_teammate', { accountId: 'Comp-9', name: 'Nobody', key: 't3' });
  await send('wz_deal', { deal: 'A second door', accountId: 'Comp-1', key: 'd1' });
  await send('wz_deal', { deal: 'Gone again', accountName: 'Nord', key: 'd2' });
  await send('wz_deal_remove', { id: 'd2' });
  await app.store.put('transcript', { id: 'Call-1', companyId: 'Comp-1', title: 'The demo', text: 'Hello' });
  for (const key of ['x1', 'x2']) await send('wz_transcript', { accountId: 'Comp-1', callId: 'Call-1', title: 'The demo', key });
  const again = { accountId: 'Comp-1', callId: 'Call-1', title: 'The demo', key: 'x3' };
  await post('roomDelta', { ...unnamed, formTitle: 'wz_transcript', fields: again });
  await pull(app, ben);

  expect(zone().requests).toMatchObject([
    { name: 'Mia Berg', status: 'open', account: 'Marsvik Seafood' },
    { name: 'Per Lie', status: 'open' },
    { deal: 'A second door', status: 'own', account: 'Marsvik Seafood' },
  ]);
  const tasks = await app.store.find('activity', { entityId: 'Comp-1' });
  expect(tasks.every(({ dueDate }) => dueDate)).toBe(true);
  expect(tasks.map(({ subject }) => subject).sort()).toEqual([
    'Ben Ash asked for the full transcript of The demo',
    'Ben Ash asks to add Mia Berg to the team on Marsvik Seafood',
    'Ben Ash asks to add Per Lie to the team on Marsvik Seafood',
  ]);

  await app.store.patch('company', 'Comp-1', { companyName: 'Marsvik Group', accountTeam: [{ name: 'mía  berg' }] });
  await app.store.patch('activity', zone().requests![1]!.taskId!, { status: 'Done' });
  await app.api(publishWorkZone, { id: zone().id });
  const work = app.store.get('prospect_room', zone().roomId!)?.content?.work;
  expect(work?.requests?.map(({ status, account }) => [status, account])).toEqual([
    ['done', 'Marsvik Group'],
    ['closed', 'Marsvik Group'],
    ['own', 'Marsvik Group'],
  ]);
  // What Ben asks of Ann is no task for Ben.
  expect(work).toMatchObject({ suggested: [], accounts: [{ todos: [] }] });
  await app.api(refreshWorkZones, {});
  expect(zone().requests).toMatchObject([{ status: 'done', settledAt: expect.any(String) }, { status: 'closed' }, { status: 'own' }]);
});
