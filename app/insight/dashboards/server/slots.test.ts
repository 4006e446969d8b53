import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { aiTools } from '#ai/tools/server/door.ts';
import { features } from '#features.server.ts';
import { saveTargets } from '#team/dashboard/shared/routes.ts';
import { dealForecast, readSlots, setSlots, slotData, slotsId, slotStats } from '../shared/slots.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
});
afterAll(() => app.close());

test('a slot is set without touching the others, nor what else the record holds', async () => {
  await app.store.put('entity_def', { id: slotsId, startBlocks: 'off', slots: { 3: { type: 'clock' }, 4: { type: 'note' } } });
  await app.api(setSlots, { slots: { 4: null, 5: { type: 'html', htmlContent: '<script>1</script>' } } });
  expect(app.store.get('entity_def', slotsId)).toMatchObject({ startBlocks: 'off', slots: { 3: { type: 'clock' }, 5: { type: 'html' } } });
  const told = await app.api(readSlots, {});
  expect('slots' in told && Object.keys(told.slots)).toEqual(['3', '5']);
  expect(await app.api(setSlots, { slots: { 12: null } })).toMatchObject({ ok: false });

  const page = await app.request('/api/slot/html?slot=5');
  const policy = page.headers.get('content-security-policy');
  expect([policy?.includes('sandbox allow-scripts'), policy?.includes("'self'"), policy?.includes('http:')]).toEqual([true, false, false]);
  expect((await app.request('/api/slot/html?slot=3')).status).toBe(404);
});

test('the chat fills a slot that it names, with a widget that there is', async () => {
  const tools = app.use(aiTools);
  await tools.executeAiTool('fill_dashboard_slot', { slot: 0, type: 'stat_tile', content: 'opps_open' });
  await tools.executeAiTool('fill_dashboard_slot', { slot: '', type: 'clock' });
  await tools.executeAiTool('fill_dashboard_slot', { slot: 1, type: 'iframe', content: 'https://example.com' });
  expect(await app.api(readSlots, {})).toMatchObject({ slots: { 0: { type: 'stat_tile', query: 'opps_open', label: 'Open deals' } } });
  expect(await app.api(readSlots, {})).not.toHaveProperty('slots.1');
});

test('open deals count by the chance of their stage, and every figure can be told', async () => {
  await app.store.put('opportunity', { id: 'Opp-1', name: 'Fish', stage: 'Proposal', amount: '$10,000' });
  await app.store.put('opportunity', { id: 'Opp-2', name: 'Salt', stage: 'Closed Won', amount: '5000' });
  expect(await app.api(dealForecast, {})).toEqual({ ok: true, value: 5000, open: 1 });
  // The dashboard and the Team page tell one forecast.
  await app.api(saveTargets, { targets: {}, weights: { proposal: 60 } });
  expect(await app.api(dealForecast, {})).toMatchObject({ value: 6000 });
  for (const q of Object.keys(slotStats)) expect(await app.api(slotData, { q }), q).toMatchObject({ ok: true });
  expect(await app.api(slotData, { q: 'constructor' })).toMatchObject({ ok: false });
});

test('the notes of the week are those that the user wrote, and no answers of an AI', async () => {
  await app.store.put('note', { id: 'Note-1', text: 'Two rooms more.' });
  await app.store.put('note', { id: 'Note-2', text: 'A steady owner.', kind: 'ai_summary', promptName: 'In a line' });
  expect(await app.api(slotData, { q: 'notes_week' })).toEqual({ ok: true, value: 1 });
});
