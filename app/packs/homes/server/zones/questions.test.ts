import { expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { systemPrograms, systemProgramsOver } from '#core/server/platform/system-programs.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { messages, type Messages } from '#outreach/texts/server/door.ts';
import type { ThreadRow } from '#outreach/texts/shared/routes.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { zoneActivity } from '#zones/hub/server/door.ts';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { agentLink, publishBuyerZone, unpublishedZones } from '../../shared/buyer-zone.ts';
import { _bzFaqUpsert, _ziWho, readReplies } from './questions.ts';

test('a home’s questions are counted by their words, and an answer that is taken back leaves what was asked', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate' });
  await app.store.put('on_market', { id: 'h', name: '1 Elm', faq: [{ q: 'Pets?', a: 'Yes', public: true }] });
  const faq = (): unknown[] =>
    (app.store.get('on_market', 'h')?.faq ?? []).map(({ q, a, asked, public: isPublic }) => [q, a, asked, isPublic]);
  const ask = (q: string): Promise<boolean> => _bzFaqUpsert(app, 'h', q, '', { ask: true });
  expect([await ask('How old is the roof?'), await ask('HOW OLD is the roof'), await ask('?!'), await ask('屋根は？')]).toEqual([
    true,
    true,
    false,
    true,
  ]);
  await _bzFaqUpsert(app, 'h', 'how old is the roof', '2019');
  await _bzFaqUpsert(app, 'h', 'Gas or electric?', 'Gas');
  expect(faq()).toEqual([
    ['Pets?', 'Yes', undefined, true],
    ['How old is the roof?', '2019', 2, false],
    ['屋根は？', '', 1, false],
    ['Gas or electric?', 'Gas', undefined, false],
  ]);
  // An answer of the agent's own stays.
  const takenBack = ['Pets?', 'How old is the roof?', 'Gas or electric?'].map((q) => _bzFaqUpsert(app, 'h', q, ' '));
  expect(await Promise.all(takenBack)).toEqual([false, true, true]);
  expect(faq().slice(0, 2)).toEqual([
    ['Pets?', 'Yes', undefined, true],
    ['How old is the roof?', '', 2, false],
  ]);
  expect([_ziWho(app, [], 'name:Bo').name, _ziWho(app, [], 'x').name]).toEqual(['Bo', 'Someone on the zone']);
  await app.close();
});

test('on a Mac the agent is texted each question once, and answers it by text', async () => {
  const rows: ThreadRow[] = [];
  const fake = {
    _smsThread: async () => ({ ok: true, rows, handles: 1 }),
    _smsRecent: async () => [],
    _smsSql: async () => [{ last: 7 }],
    _imsgSendText: async (_: string, text: string) =>
      Boolean(rows.push({ id: `m${rows.length}`, at: new Date().toISOString(), fromMe: true, text })),
    _imsgSendFile: async () => false,
  } as unknown as Messages;
  const mac = systemProgramsOver(async () => ({ ok: false, why: 'missing', error: '' }), 'darwin');
  const services = [provide(messages, () => fake), provide(systemPrograms, () => mac)];
  await using world = await startWorld([...features, { services }], ['ida@homes.example']);
  const [ida] = world.installs;
  await ida.saveConfig({ userPhone: '503 555 0100' });
  await ida.api(installPack, { id: 'real_estate', sample: true });
  const [zone] = ida.store.getAll('buyer_zone');
  await ida.api(publishBuyerZone, { id: zone!.id });
  const [room] = await ida.store.find('prospect_room', { entityType: 'buyer_zone' });
  const pull = (): Promise<unknown> => ida.use(zoneActivity)._roomPullMerge(ida.loadConfig(), room!);
  // What was there before the first pull is no news.
  await pull();
  for (const text of ['Is the roof new?', 'Any pets?'])
    await world.post('/transport', { op: 'roomDelta', room: room!.roomToken, kind: 'question', name: 'Ana Whitfield', text });
  await pull();
  await pull();
  expect(rows.map(({ text = '' }) => text.split('\n').slice(0, 2))).toEqual([
    ['zovira · Whitfield Rudi Zadu', 'Ana Whitfield asked: Is the roof new?'],
    ['zovira · Whitfield Rudi Zadu', 'Ana Whitfield asked: Any pets?'],
  ]);
  expect(ida.store.get('prospect_room', room!.id)).toMatchObject({ qTextRowid: 7, qTexts: [{}, {}] });

  const later = (ms: number): string => new Date(Date.now() + ms).toISOString();
  rows.push({ id: 'r1', at: later(1000), text: 'milk and bread' });
  expect(await readReplies(ida)).toBe(0);
  const [first] = ida.store.get('prospect_room', room!.id)?.qTexts ?? [];
  rows.push({ id: 'r2', at: later(2000), text: `#${first!.code} From 2019.` });
  expect(await readReplies(ida)).toBe(1);
  // What was written while two questions waited answers neither.
  expect(await readReplies(ida)).toBe(0);
  expect(ida.store.get('prospect_room', room!.id)?.content?.qa).toMatchObject([{ q: 'Is the roof new?', a: 'From 2019.' }]);
  rows.push({ id: 'r3', at: later(3000), text: 'Two cats are fine' });
  expect(await readReplies(ida)).toBe(1);
});

test('questions can be answered at one address until another takes its place', async () => {
  await using world = await startWorld(features, ['ida@homes.example']);
  const [ida] = world.installs;
  await ida.api(installPack, { id: 'real_estate', sample: true });
  const [zone] = ida.store.getAll('buyer_zone');
  expect(await ida.api(unpublishedZones, {})).toMatchObject({ zones: [{ id: zone!.id, name: 'Whitfield Rudi Zadu' }] });
  await ida.api(publishBuyerZone, { id: zone!.id });
  expect(await ida.api(unpublishedZones, {})).toMatchObject({ zones: [] });

  const link = async (rotate = false): Promise<string> => {
    const answer = await ida.api(agentLink, { rotate });
    return answer.ok ? answer.url : answer.error;
  };
  const first = await link();
  expect([(await fetch(first)).status, await link()]).toEqual([200, first]);
  const second = await link(true);
  expect([(await fetch(first)).status, (await fetch(second)).status]).toEqual([404, 200]);
  expect(ida.loadConfig().agentConsoleUrl).toBe(second);
  // A change that nothing came back from may have been made: the address of before is not shown again.
  const { transportProxyUrl } = ida.loadConfig();
  await ida.saveConfig({ transportProxyUrl: 'http://127.0.0.1:9' });
  expect(await link(true)).not.toMatch(/^http/);
  await ida.saveConfig({ transportProxyUrl });
  expect((await fetch(await link())).status).toBe(200);
  expect(ida.loadConfig().agentConsoleUrl).toMatch(/^http/);
});
