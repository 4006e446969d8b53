import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { CORE_LAYOUTS } from '../shared/core-layouts-data.ts';
import type { LayoutEntry } from '../shared/layout.ts';
import { readLayout, saveLayout } from '../shared/layout-routes.ts';
import { shippedLayout } from '../shared/shipped-layouts.ts';
import { stillShipped } from './core-layouts.ts';
import { coreLayouts } from './door.ts';
import { makeLayoutRedesign } from './layout-redesign.ts';
import { dealTweak, notesTweak, pagesTweak } from './layout-tweaks.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}
const layoutOf = (app: TestApp, id: string): LayoutEntry[] | undefined =>
  app.store.get('entity_def', id)?.['layout'] as LayoutEntry[] | undefined;
const card = (type: string, more: Partial<LayoutEntry> = {}): LayoutEntry => ({ type, enabled: true, ...more });

test('a new install gets the shipped pages once', async () => {
  const app = await startApp();
  const redesign = makeLayoutRedesign(app);
  expect((await redesign.applyOnce()).applied).toEqual(['company (new)', 'contact (new)', 'opportunity (new)', 'lead (new)']);
  expect(layoutOf(app, 'layout-company')).toEqual(shippedLayout('company'));
  expect(app.loadConfig()).toMatchObject({
    layoutRedesign: '1026',
    layoutTweaks: ['opportunity-1130', 'pages-1201', 'company-mail-below-notes-1201'],
  });
  expect(app.store.getAll('entity_def').some(({ id }) => id.includes('-pre-'))).toBe(false);
  expect(await redesign.applyOnce()).toMatchObject({ skipped: true });
});

test('an arranged page is put in lanes with every card that was on, and the old one is kept', async () => {
  const app = await startApp();
  await app.saveConfig({ layoutRedesign: '1026' });
  const old = [
    card('weather', { x: 1, y: 1, w: 4, h: 2 }),
    card('notes', { title: 'Log', x: 5, y: 1 }),
    { type: 'documents', enabled: false },
    card('map', { page: 'pg_own' }),
    {
      type: '__pages',
      pages: [
        { id: 'pg_a', label: 'Mine' },
        { id: 'pg_own', label: 'Own' },
      ],
    },
  ];
  await app.store.put('entity_def', { id: 'layout-lead', kind: 'entity-layout', layout: old, colour: 'kept' });
  await app.store.put('entity_def', { id: 'layout-lead-room', layout: [card('notes'), card('weather')] });
  await makeLayoutRedesign(app).applyOnce();
  const lead = layoutOf(app, 'layout-lead')!;
  expect(lead.find(({ type }) => type === 'notes')).toEqual(card('notes', { title: 'Log', page: 'pg_a', x: 1, y: 3, w: 7, h: 8 }));
  expect(lead.find(({ type }) => type === 'weather')).toEqual(card('weather', { page: 'pg_a', x: 1, y: 14, w: 12, h: 2 }));
  expect(lead.find(({ type }) => type === 'map')).toEqual(card('map', { page: 'pg_own' }));
  expect(lead.find(({ type }) => type === '__pages')?.pages?.map(({ label }) => label)).toEqual(['Overview', 'Own', 'Mail']);
  expect(layoutOf(app, 'layout-lead-pre-redesign-1026')).toEqual(old);
  expect(app.store.get('entity_def', 'layout-lead')).toMatchObject({ colour: 'kept', redesign: '1026' });
  expect(layoutOf(app, 'layout-lead-room')?.map(({ type }) => type)).toEqual(['notes', 'weather']);
  expect([layoutOf(app, 'layout-company'), app.loadConfig().layoutRedesignTypes]).toEqual([
    undefined,
    ['company', 'contact', 'opportunity', 'lead'],
  ]);
});

test('what is arranged right after the first start stays; what is put aside is as it was', async () => {
  const app = await startApp();
  const own = [card('notes', { x: 1, y: 7, w: 12, h: 1 })];
  await app.api(saveLayout, { type: 'company', layout: own });
  await makeLayoutRedesign(app).applyOnce();
  expect(await app.api(readLayout, { type: 'company' })).toEqual({ ok: true, layout: own });
  expect(await app.api(readLayout, { type: 'contact' })).toMatchObject({
    layout: expect.arrayContaining([expect.objectContaining({ type: 'contact_details' })]),
  });

  const deals = [card('notes', { x: 1, y: 4, w: 7, h: 2 })];
  await app.store.put('entity_def', { id: 'layout-opportunity', layout: deals });
  await app.saveConfig({ layoutTweaks: [] });
  await makeLayoutRedesign(app).applyTweaks();
  expect([layoutOf(app, 'layout-opportunity-pre-tweak-1130'), layoutOf(app, 'layout-opportunity')?.map(({ y }) => y)]).toEqual([
    deals,
    [4, 6],
  ]);
});

test('events and lists get their shipped page unless somebody arranged it', async () => {
  const app = await startApp();
  const { apply, overlayPack } = app.use(coreLayouts);
  await app.store.put('entity_def', { id: 'custom-entity-registry', types: { list: { label: 'Lists' } } });
  await app.store.put('entity_def', { id: 'layout-list', layout: [] });
  expect(await apply()).toEqual({ layouts: ['marketing_event'], replaced: [], columns: ['marketing_event'], skipped: [] });
  expect(await apply()).toEqual({ layouts: [], replaced: [], columns: [], skipped: [] });
  expect(layoutOf(app, 'layout-list')).toEqual([]);

  const shipped = CORE_LAYOUTS.pageLayouts['marketing_event'];
  const pack = overlayPack({ pageLayouts: { marketing_event: [], boat: [] }, columns: {} });
  expect(pack).toMatchObject({ pageLayouts: { marketing_event: shipped, boat: [] }, columns: { marketing_event: {} } });
  const later = { type: 'later', enabled: false };
  const cases: [unknown, boolean][] = [
    [[...shipped!, later], true],
    [[...shipped!, { ...later, enabled: true }], false],
    [shipped!.slice(1), false],
    [shipped!.map((entry, at) => (at ? entry : { ...entry, y: 2 })), false],
  ];
  for (const [saved, isShipped] of cases) expect(stillShipped(saved, shipped)).toBe(isShipped);
});

test('pages that stand as an earlier release left them are brought up to date, others not', () => {
  const mail = card('email_history', { x: 1, y: 4, w: 5, h: 1 });
  const pricing = { type: 'pricing_metrics', enabled: false, alsoPages: ['x'] };
  expect(dealTweak([mail, pricing])).toEqual([
    { ...mail, enabled: false },
    card('pricing_metrics', { page: 'pg_main', x: 1, y: 4, w: 5, h: 1 }),
  ]);
  expect(dealTweak([{ ...mail, y: 9 }])).toEqual([{ ...mail, y: 9 }, card('pricing_metrics', { page: 'pg_main', x: 1, y: 4, w: 7, h: 1 })]);
  expect(dealTweak([card('pricing_metrics')])).toBeUndefined();

  const [history, notes] = [card('email_history', { x: 1, y: 4, w: 7, h: 1 }), card('notes', { x: 1, y: 5, w: 7, h: 1 })];
  expect(notesTweak([history, notes])).toEqual([
    { ...history, y: 5 },
    { ...notes, y: 4 },
  ]);
  expect(notesTweak([history, { ...notes, w: 6 }])).toBeUndefined();

  const pages = {
    type: '__pages',
    pages: [
      { id: 'pg_main', label: 'Main' },
      { id: 'pg_x', label: 'ANALYSIS' },
    ],
  };
  const rows = ['ai_insights', 'ai_analysis'].map((type, at) => card(type, { page: 'pg_x', x: 1, y: at + 1, w: 12, h: 1 }));
  expect(pagesTweak('contact')([...rows, pages])?.[1]).toEqual(card('ai_analysis', { page: 'pg_x', x: 7, y: 1, w: 6, h: 6 }));
  expect(pagesTweak('contact')([rows[1]!, pages])).toBeUndefined();
});
