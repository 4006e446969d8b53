import type { App } from '#core/server/app.ts';
import type { Action, Rule } from '#outreach/automations/shared/rule.ts';
import type { Blank, Blanks, RecipeGroup } from '../shared/recipes.ts';

/** The working parts of a rule. */
export type RuleParts = Pick<Rule, 'trigger' | 'conditions' | 'companyDomainOnly' | 'actions' | 'entityTypes' | 'maxPerRun' | 'approve'>;

/** A ready-made automation with a few blanks. */
export interface Recipe {
  id: string;
  group: RecipeGroup;
  /** What the install must have, by the name of a gate. */
  gate?: string;
  title: string;
  /** One line on what it does. */
  does: string;
  blanks: readonly Blank[];
  ask: boolean;
  /** By which a rule that the user has is known as this one. */
  match: { type: string; entity?: string; zoneKind?: string; action?: string; field?: string };
  build(blanks: Blanks): RuleParts;
}

/** For recipes that make a task. */
export const WHO: Blank = { k: 'assignee', label: 'Who gets the task', kind: 'person', def: '' };
export const textOf = (blanks: Blanks, key: string): string => String(blanks[key] ?? '').trim();
export const task = (subject: string, blanks: Blanks): Action => ({ type: 'task', subject, assignee: textOf(blanks, 'assignee') });

/** A whole number between two others; what is none gives the default. */
export function whole(blanks: Blanks, key: string, { min, max, def }: { min: number; max: number; def: number }): number {
  const number = Number.parseInt(textOf(blanks, key), 10);
  return Number.isNaN(number) ? def : Math.min(max, Math.max(min, number));
}

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** Ready-made automations that the feature brings, offered where the gate they name is open. */
    automationRecipes?: readonly Recipe[];
    /** Whether this install has what the feature's recipes start from, by the name of their gate. */
    recipeGates?: { readonly [gate: string]: (app: App) => boolean };
  }
}
