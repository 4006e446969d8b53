import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

const rule = { id: 'r1', name: 'Tidy', enabled: true, trigger: { type: 'schedule' }, actions: [] };
openFrame();
const { asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  'GET /api/start/automations': { ok: true, recipes: [], rules: [rule] },
  'GET /api/automations': { ok: true, rules: [rule], pending: [], builtIn: [], runs: [], kinds: [] },
  'POST /api/automations': { ok: true, enabled: false },
});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

test('who switches a rule off switches it off, also where another window did so before', async () => {
  await on._zvsWizOpen('automations');
  const press = [...document.querySelectorAll<HTMLElement>('#zvStartStage button')].find(({ title }) => title === 'Switch it off');
  press?.click();
  await expect.poll(() => asked.findLast(({ body }) => body)?.body).toEqual({ op: 'toggle', id: 'r1', enabled: false });
});
