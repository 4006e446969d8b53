import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { route } from '#core/shared/route.ts';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../../services/stand-ins/ai.ts';
import { askAboutRoom, followLayout, followPath, layoutFollows } from '../../shared/view-routes.ts';

test('shares follow the account page until they have a layout of their own, and again once that is dropped', async () => {
  const app = await startTestApp(features);
  const [type, id] = ['company', 'layout-company-room'];
  expect(await app.api(followLayout, { type })).toEqual({ ok: true, following: true, dropped: false });
  for (const layout of [[], [{ type: 'notes' }]]) {
    const row = { id, layout };
    await app.store.put('entity_def', row);
    expect(await app.api(layoutFollows, { type })).toEqual({ ok: true, following: layout.length === 0 });
    expect(await app.api(followLayout, { type })).toMatchObject({ dropped: layout.length > 0 });
    expect(app.store.get('entity_def', id)).toBeNull();
  }
  for (const bad of ['', 'a b', 'x'.repeat(61)])
    expect(await app.api(layoutFollows, { type: bad })).toMatchObject({ error: 'which kind of record?' });
  expect(await app.api(route('DELETE', followPath), { type })).toMatchObject({ error: 'GET or POST' });
  await app.close();
});

test('the AI is asked with what the room holds and what was said before', async () => {
  const app = await startTestApp(features);
  const model = await scriptAi(app, '## Next\n* **Call** Ida.');
  await app.store.put('shared_room', { id: 'r1', title: 'Marsvik', nodes: [{ entityType: 'note', payload: { text: 'The roof leaks' } }] });
  const messages = [
    { role: 'user', content: 'Who are they?' },
    { role: 'assistant', content: 'A fishery.' },
    { role: 'user', content: 'What next?' },
  ] as const;
  expect(await app.api(askAboutRoom, { roomId: 'r1', messages: [...messages] })).toEqual({
    ok: true,
    text: 'Next\n- Call Ida.',
    webSearchUsed: false,
  });
  for (const words of ['Account: Marsvik', 'The roof leaks', 'A fishery.', 'What next?'])
    expect(JSON.stringify(model.asked)).toContain(words);
  expect(await app.api(askAboutRoom, { roomId: 'gone', messages: [...messages] })).toMatchObject({ ok: false });
  await app.close();
});
