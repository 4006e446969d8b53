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

test('a task at one stage is not taken for the task at another', async () => {
  const have = { id: 'r2', name: 'At the proposal', enabled: true };
  const blanks = [{ k: 'stage', label: 'At which stage', kind: 'stage', def: 'Proposal' }];
  const recipes = [{ id: 'next', group: 'deals', title: 'Next step', ask: false, blanks, have }];
  const rules = [{ ...rule, id: 'r2', trigger: { type: 'opp.stage', stage: 'Proposal' } }];
  const stages = ['Proposal', 'Negotiation'];
  answers['GET /api/start/automations'] = { ok: true, groups: [{ key: 'deals', label: 'Deals' }], recipes, rules, stages };
  await on._zvOpenAutoWizard({ path: 'setup' });
  on._zvsAwPick('next');
  on._zvsAwStep(3);
  const text = (): string => document.getElementById('zvStartStage')!.textContent;
  expect(text()).toContain('“At the proposal” does this already');
  on._zvsAwBlank('next', 'stage', 'Negotiation');
  expect(text()).not.toContain('does this already');
});

test('what was changed on the Automations page is so in the steps, once the user comes back', async () => {
  const weekly = { ...rule, trigger: { type: 'schedule', every: 'weekly' }, entityTypes: ['contact'] };
  const rules = [weekly, { ...weekly, id: 'r3', name: '' }];
  const listed = (enabled: boolean): object => ({ ok: true, groups: [], recipes: [], rules: rules.map((one) => ({ ...one, enabled })) });
  const text = (): string => document.getElementById('zvStartStage')!.textContent;
  answers['GET /api/start/automations'] = listed(true);
  await on._zvOpenAutoWizard({});
  expect(text()).toContain('2 automations, 2 on');
  // Once under the name of the first, and once in the place of the other's.
  expect(text().match(/Every week, over every matching contact/g)).toHaveLength(2);
  await on.goPanel('menus');
  answers['GET /api/start/automations'] = listed(false);
  await on.goPanel('summary');
  await expect.poll(text).toContain('2 automations, 0 on');
});
