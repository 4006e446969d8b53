import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { firstRules } from '#outreach/automations/server/door.ts';
import { deleteRule, type UnsavedRule } from '#outreach/automations/shared/routes.ts';
import { actionsOf, type Rule } from '#outreach/automations/shared/rule.ts';
import { type Blanks, buildRecipe, GROUPS, listRecipes, type RecipeOffer, STAGES } from '../../shared/recipes.ts';
import { type Recipe, textOf } from '../door.ts';
import { ownRecipes } from './own.ts';

/** A walkthrough that was left for so long is taken to be abandoned. */
const abandonedMs = 15 * 60_000;

/** Every recipe by its id, the app's own before those that features bring. */
function recipesOf(app: App): Map<string, Recipe> {
  const all = new Map<string, Recipe>();
  for (const recipe of [...ownRecipes, ...app.gather('automationRecipes').flat()]) if (!all.has(recipe.id)) all.set(recipe.id, recipe);
  return all;
}

/** The rule that the user has for a recipe, on or off. Its trigger must be of the same kind, and of the same zones. */
export function haveFor({ match }: Pick<Recipe, 'match'>, rules: readonly Rule[]): RecipeOffer['have'] {
  const found = rules.find((rule) => {
    const { type, entity, zoneKind } = rule.trigger ?? {};
    if (rule.draft || type !== match.type || (zoneKind ?? '') !== (match.zoneKind ?? '')) return false;
    if (match.entity && match.entity !== (entity ?? rule.entityTypes?.[0])) return false;
    return !match.action || actionsOf(rule).some((one) => one.type === match.action && (!match.field || one.field === match.field));
  });
  return found ? { id: found.id, name: found.name ?? '', enabled: found.enabled !== false } : null;
}

/** What is offered while some gates are open, each recipe with the rule that the user has for it. */
export function recipesFor(recipes: Iterable<Recipe>, rules: readonly Rule[], gates: Readonly<Record<string, boolean>>): RecipeOffer[] {
  return [...recipes]
    .filter(({ gate }) => !gate || gates[gate])
    .map((recipe) => {
      const { id, group, title, does, ask, blanks } = recipe;
      // eslint-disable-next-line unicorn/no-thenable -- a sentence
      return { id, group, title, then: does, ask, blanks: blanks.map((blank) => ({ ...blank })), have: haveFor(recipe, rules) };
    });
}

/** Throws the sentence for a sequence that the rule can't do without. */
export function buildRule({ id, title, blanks: asked, ask, build }: Recipe, given: Blanks): UnsavedRule {
  const blanks: Blanks = { ...given };
  for (const { k, kind, def, optional } of asked) {
    if (blanks[k] === undefined || blanks[k] === null || blanks[k] === '') blanks[k] = def;
    if (kind === 'sequence' && !optional && !textOf(blanks, k)) throw new Error(`Pick the sequence for “${title}”.`);
  }
  const { approve = ask, conditions = { match: 'all', rules: [] }, companyDomainOnly = false, actions = [], ...parts } = build(blanks);
  return {
    ...parts,
    name: textOf(blanks, 'name') || title,
    enabled: false,
    draft: true,
    approve: typeof blanks['approve'] === 'boolean' ? blanks['approve'] : approve,
    conditions,
    companyDomainOnly,
    actions,
    recipe: id,
  };
}

const writtenAt = ({ updatedAt, createdAt }: Rule): number => Date.parse(String(updatedAt || createdAt)) || 0;

async function dropAbandoned(app: App): Promise<void> {
  const left = app.store.getAll('automation').filter((rule) => rule.draft && app.now() - writtenAt(rule) > abandonedMs);
  for (const { id } of left) await app.api(deleteRule, { op: 'delete', id });
}

const flag = z.literal('1').optional().catch(undefined);

export const recipeRoutes: Answered[] = [
  answer(listRecipes, { re: flag, events: flag }, async ({ re, events }, app) => {
    await app.use(firstRules)();
    await dropAbandoned(app);
    const tests = app.gather('recipeGates').flatMap((gates) => Object.entries(gates));
    const gates = { ...Object.fromEntries(tests.map(([gate, isOpen]) => [gate, isOpen(app)])), re: re === '1', events: events === '1' };
    const rules = app.store.getAll('automation').filter(({ draft }) => !draft);
    return {
      ok: true,
      groups: GROUPS,
      recipes: recipesFor(recipesOf(app).values(), rules, gates),
      rules,
      stages: STAGES,
      gates,
    };
  }),
  answer(buildRecipe, { recipeId: z.string(), blanks: z.record(z.string(), z.unknown()).default({}) }, ({ recipeId, blanks }, app) => {
    const recipe = recipesOf(app).get(recipeId);
    if (!recipe) return refuse(404, 'There is no ready-made automation of that name.');
    try {
      return { ok: true, rule: buildRule(recipe, blanks) };
    } catch (error) {
      return refuse(400, (error as Error).message);
    }
  }),
];
