import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { clipQuestion, faqHomes, saveFaq } from '../shared/faq.ts';
import { _bzFaqUpsert } from './zones/questions.ts';

test('what the agent writes of a home’s questions lands among what buyers asked meanwhile', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: true });
  const homes = await app.api(faqHomes, { q: 'juniper cedar' });
  expect(homes).toMatchObject({ total: 1, homes: [{ type: 'on_market', label: '18 Juniper Lane' }] });
  const id = homes.ok ? homes.homes[0]!.id : '';
  const faq = () => app.store.get('on_market', id)?.faq?.map(({ q, a, public: isPublic, asked }) => [q, a, isPublic, asked]);
  await app.store.patch('on_market', id, { faq: [] });

  await _bzFaqUpsert(app, id, 'How old is the roof?', '', { ask: true });
  const clipped = await app.api(clipQuestion, { id, q: `Is there a well?${'x'.repeat(400)}` });
  expect(clipped.ok && clipped.faq.map(({ q }) => q!.length)).toEqual([20, 300]);
  expect(await app.api(clipQuestion, { id, q: 'how old is the ROOF' })).toMatchObject({ ok: true, already: true });
  // The card was drawn before the second time it was asked, and before "Any pets?" came in.
  await _bzFaqUpsert(app, id, 'How old is the roof?', '', { ask: true });
  await _bzFaqUpsert(app, id, 'Any pets?', '', { ask: true });
  const removed = [clipped.ok ? clipped.faq[1]!.key! : ''];
  const rows = [
    { key: 'howoldistheroof', q: 'How old is the roof?', a: 'From 2019.', public: true },
    { q: 'Котельня нова?', a: '' },
    { q: 'Є 2 ванни?', a: '' },
    { q: 'Гараж на 2 авто?', a: '' },
    { q: ' ' },
  ];
  expect(await app.api(saveFaq, { id, rows, removed })).toMatchObject({ ok: true });
  expect(faq()).toEqual([
    ['How old is the roof?', 'From 2019.', true, 2],
    ['Any pets?', '', false, 1],
    ['Котельня нова?', '', false, undefined],
    ['Є 2 ванни?', '', false, undefined],
    ['Гараж на 2 авто?', '', false, undefined],
  ]);
  // Reworded into one that stands already, it is that one.
  await app.api(saveFaq, { id, rows: [{ key: 'anypets', q: 'How old is the roof', a: 'New.' }], removed: [] });
  expect(faq()).toHaveLength(4);
  await app.api(saveFaq, { id, rows: [{ key: 'howoldistheroof', q: ' ', a: 'New.' }], removed: [] });
  expect(faq()).toHaveLength(3);
  await app.close();
});
