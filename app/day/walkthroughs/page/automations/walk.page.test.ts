import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

const rule = { id: 'r1', name: 'Tidy', enabled: true, trigger: { type: 'schedule' }, actions: [] };
openFrame();
const { answers, asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  'GET /api/start/automations': { ok: true, recipes: [], rules: [rule] },
  'GET /api/automations': { ok: true, rules: [rule], pending: [], builtIn: [], runs: [], kinds: [] },
  '/api/start/rules-ignore': { ok: true, domains: [] },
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

test('the engagement rules keep what was changed about them while the steps were open', async () => {
  const clicked = (subject: string): object => ({
    ok: true,
    rules: [{ id: 'rule_clicked', trigger: { type: 'clicked' }, actions: [{ type: 'task', subject }] }],
  });
  answers['GET /api/automations'] = clicked('Call them');
  await on._zvsWizOpen('rules');
  answers['GET /api/automations'] = clicked('Send the price list');
  await on._zvsRuGo();
  const saved = asked.flatMap(({ body }) => (body as { rule?: { id: string; actions: object[] } } | undefined)?.rule ?? []);
  expect(saved.find(({ id }) => id === 'rule_clicked')?.actions).toEqual([{ type: 'task', subject: 'Send the price list' }]);
});
