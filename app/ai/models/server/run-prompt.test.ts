import { expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../services/stand-ins/ai.ts';
import { runPrompt } from '../shared/run-prompt.ts';
import { type Asked, assistant, type Said } from './door.ts';

test.each([false, true])('an analysis has room for two pages, and one that breaks off says so (from the web: %s)', async (webSearch) => {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik' });
  const model = await scriptAi(app, { text: 'They compete with', cut: true, searched: webSearch });
  const run = { entityType: 'company', entityId: 'sea', promptName: 'Rivals', userPrompt: 'Who competes with them?', saveAsNote: true };
  expect(await app.api(runPrompt, { ...run, webSearch })).toMatchObject({ text: 'They compete with', cut: true });
  expect(model.asked[0]?.body['max_tokens']).toBeGreaterThan(2500);
  expect(await app.store.find('note', { entityId: 'sea' })).toMatchObject([{ text: expect.stringContaining('breaks off here') }]);
  await app.close();
});

test('a prompt is answered from what the book holds about its record, and the answer kept there', async () => {
  const asked: Asked[] = [];
  let said: Said = { ok: true, text: 'They run three cold rooms.' };
  const answers = { services: [provide(assistant, () => ({ answer: (question: Asked) => (asked.push(question), said) }))] };
  const app = await startTestApp([...features, answers]);
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik', companyCity: 'Astoria' });
  await app.store.put('note', { id: 'n1', entityType: 'company', entityId: 'sea', companyId: 'sea', text: 'Room 2 drifts' });
  const run = {
    entityType: 'company',
    entityId: 'sea',
    promptName: 'Summary',
    userPrompt: 'Sum it up',
    webSearch: true,
    saveAsNote: true,
    latestOnly: true,
  };

  expect(await app.api(runPrompt, run)).toEqual({ ok: true, text: said.text, webSearchUsed: false, searchUnavailable: true });
  await app.api(runPrompt, { ...run, userPrompt: 'Again' });
  for (const part of ['Marsvik', 'Astoria', 'Room 2 drifts']) expect(asked[1]?.context).toContain(part);
  expect(asked[1]?.context).not.toContain(said.text);
  const kept = (await app.store.find('note', { entityId: 'sea' })).filter(({ promptName }) => promptName);
  expect(kept).toMatchObject([{ promptName: 'Summary', text: said.text }]);

  await app.saveConfig({ userName: 'Elin Hale' });
  said = { ok: true, text: 'Hi Ann,\n\nshall we talk?\n\nBest,\n[Your Name]' };
  expect(await app.api(runPrompt, { ...run, promptName: 'First email' })).toMatchObject({ text: expect.stringMatching(/\nElin Hale$/) });

  said = { ok: false, error: 'No key is set.' };
  expect(await app.api(runPrompt, { promptName: 'Free', userPrompt: 'Hello' })).toEqual(said);
  expect(asked.at(-1)?.context).toBe('');
  await app.close();
});
