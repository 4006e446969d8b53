import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { automations, saveRule, testRule } from '#outreach/automations/shared/routes.ts';
import { actionsOf, faultOf } from '#outreach/automations/shared/rule.ts';
import { triggerLabel } from '#outreach/automations/shared/triggers.ts';
import { buildRecipe, listRecipes, type RecipeOffer } from '../../shared/recipes.ts';

let app: TestApp;
let start = 0;
beforeAll(async () => {
  app = await startTestApp(features);
  start = Date.now();
  await app.store.put('sequence', { id: 'seq', name: 'Welcome' });
});
afterAll(() => app.close());

async function offers(gates: object = {}): Promise<Map<string, RecipeOffer>> {
  const answer = await app.api(listRecipes, gates);
  return new Map(answer.ok ? answer.recipes.map((recipe) => [recipe.id, recipe]) : []);
}

test('every recipe builds a rule that the engine takes, knows and can try', async () => {
  await app.store.put('prospect_room', { id: 'zone' });
  const known = await app.api(automations, {});
  if (!known.ok) throw new Error(known.error);
  const all = await offers({ re: '1', events: '1' });
  expect(all.size).toBeGreaterThan(20);
  for (const { id: recipeId, blanks } of all.values()) {
    const filled = Object.fromEntries(blanks.filter(({ kind }) => kind === 'sequence').map(({ k }) => [k, 'seq']));
    const built = await app.api(buildRecipe, { recipeId, blanks: filled });
    if (!built.ok) throw new Error(`${recipeId}: ${built.error}`);
    const { rule } = built;
    const unknown = actionsOf(rule).filter(({ type }) => !known.actionTypes.includes(type));
    const trigger = triggerLabel(rule.trigger, (type) => type);
    expect([recipeId, faultOf(rule), unknown, trigger === rule.trigger?.type, rule.enabled, rule.draft]).toEqual([
      recipeId,
      '',
      [],
      false,
      false,
      true,
    ]);
    const saved = await app.api(saveRule, { op: 'save', rule: { ...rule, draft: false } });
    expect(saved.ok && (await app.api(testRule, { op: 'test', id: saved.rule.id }))).toMatchObject({ ok: true });
  }
  expect([...(await offers({ re: '1', events: '1' })).values()].filter(({ have }) => !have)).toEqual([]);
});

test('blanks take their defaults, a needed sequence is asked for, and the user’s choice to be asked counts', async () => {
  const build = async (recipeId: string, blanks: object): Promise<unknown> => app.api(buildRecipe, { recipeId, blanks: { ...blanks } });
  expect(await build('quiet_deal', { days: '' })).toMatchObject({ rule: { trigger: { days: 14 }, approve: false } });
  expect(await build('quiet_deal', { days: 0, approve: true, name: ' Wake up ' })).toMatchObject({
    rule: { name: 'Wake up', trigger: { days: 1 }, approve: true },
  });
  expect(await build('lost_winback', { sequenceId: ' ' })).toEqual({
    ok: false,
    error: 'Pick the sequence for “Stay in touch after a loss”.',
  });
  expect(await build('lost_winback', { sequenceId: 'seq', approve: false })).toMatchObject({ rule: { approve: false } });
  expect(await build('nothing', {})).toMatchObject({ ok: false });
});

test('recipes show what the user has, and drafts that were left go after a quarter of an hour', async () => {
  for (const { id } of app.store.getAll('automation')) await app.store.remove('automation', id);
  await app.store.remove('prospect_room', 'zone');
  const rules = [
    { id: 'off', trigger: { type: 'clicked' }, actions: [{ type: 'task' }], enabled: false, name: 'Clicks' },
    // It begins with the same, and does something else.
    { id: 'told', trigger: { type: 'opp.won' }, actions: [{ type: 'notify' }], enabled: true },
    { id: 'draft', trigger: { type: 'replied' }, draft: true, enabled: false },
    { id: 'other', trigger: { type: 'zone.view', zoneKind: 'work' }, enabled: true },
  ];
  for (const rule of rules) await app.store.put('automation', rule);
  const now = await offers();
  expect(now.get('click_followup')?.have).toEqual({ id: 'off', name: 'Clicks', enabled: false });
  expect([
    now.get('reply_pause')?.have,
    now.get('won_handover')?.have,
    now.has('zone_first_view'),
    now.has('home_starred'),
    now.has('event_came'),
  ]).toEqual([null, null, false, false, false]);
  await app.store.put('prospect_room', { id: 'room' });
  expect((await offers()).get('zone_first_view')?.have).toBeNull();
  const after = async (minutes: number): Promise<boolean> => {
    app.now = () => start + minutes * 60_000;
    await offers();
    return app.store.get('automation', 'draft') !== null;
  };
  expect([await after(14), await after(17)]).toEqual([true, false]);
});
