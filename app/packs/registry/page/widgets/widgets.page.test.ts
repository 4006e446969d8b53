import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { BUILTIN_WIDGETS, WIDGET_CATEGORIES, type Widget } from '../../shared/widgets.ts';

const audit = { ...BUILTIN_WIDGETS[0]!, enabled: true, config: { strategy: 'desktop' } };
const { status: _, configSchema: _schema, ...plain } = audit;
const clock = {
  ...plain,
  id: 'clock',
  name: 'Clock',
  category: 'toys',
  enabled: false,
  defaultConfig: { size: 3, loud: true },
  config: {},
};
const { asked, answers } = serve({
  '/api/widgets': new Response('', { status: 500 }),
  '/api/widgets/config': { ok: true },
  '/api/widgets/toggle': { ok: true },
});
await import('../second-half.ts');
const { openWidgets } = await import('./screen.ts');

test('widgets are filtered, switched and set up, and a failed read leaves them all off until one asks afresh', async () => {
  openFrame();
  expect(await on.getEnabledWidgets()).toEqual(new Set());
  answers['/api/widgets'] = { ok: true, widgets: [audit, clock] as unknown as Widget[], categories: WIDGET_CATEGORIES };
  expect(await on.getEnabledWidgets()).toEqual(new Set());
  expect(await on.getEnabledWidgets(true)).toEqual(new Set(['lighthouse']));
  expect(on.widgetConfig('lighthouse')).toEqual({ strategy: 'desktop' });

  const place = document.createElement('div');
  document.body.append(place);
  await openWidgets(place);
  const category = place.querySelector<HTMLSelectElement>('#widgetCategoryFilter')!;
  expect([...category.options].at(-1)?.label).toBe('Toys');
  category.value = 'toys';
  place.querySelector<HTMLSelectElement>('#widgetStatusFilter')!.value = 'stable';
  on.renderWidgetsList();
  expect(place.querySelector('#widgetsList')?.textContent).toMatch(/^\s*Clock\s+Stable/);

  place.querySelector<HTMLElement>('[data-action=config]')?.click();
  document.querySelector<HTMLInputElement>('#wcfg_loud')!.checked = false;
  await on.saveWidgetConfig();
  expect(asked.find(({ path }) => path === '/api/widgets/config')?.body).toEqual({ id: 'clock', config: { size: '3', loud: false } });
  place.querySelector<HTMLElement>('[data-action=toggle]')?.click();
  await expect.poll(() => asked.find(({ path }) => path === '/api/widgets/toggle')?.body).toEqual({ id: 'clock', enabled: true });
});
