import { route, type Route } from '#core/shared/route.ts';
import type { UnsavedRule } from '#outreach/automations/shared/routes.ts';
import type { Rule } from '#outreach/automations/shared/rule.ts';

export const GROUPS = [
  { key: 'engagement', label: 'Email engagement', icon: 'mail' },
  { key: 'deals', label: 'Deals', icon: 'dollar' },
  { key: 'records', label: 'Accounts and people', icon: 'user' },
  { key: 'hygiene', label: 'Keep the data clean', icon: 'refresh' },
  { key: 'events', label: 'Events', icon: 'calendar' },
  { key: 'zones', label: 'Zones', icon: 'globe' },
] as const;
export type RecipeGroup = (typeof GROUPS)[number]['key'];

/** The open stages that a deal goes through. */
export const STAGES: readonly string[] = ['Prospecting', 'Qualified', 'Proposal', 'Negotiation', 'Customer Commit'];

/** What the user fills in: a number, a stage, a teammate by name (the user when empty), a sequence by id, or words. */
export interface Blank {
  k: string;
  label: string;
  kind: 'number' | 'stage' | 'person' | 'sequence' | 'text';
  def: string | number;
  /** A sequence that the rule can do without. */
  optional?: boolean;
}
export type Blanks = { [k: string]: unknown };

export interface RecipeOffer {
  id: string;
  group: RecipeGroup;
  title: string;
  /** What it does, in one line. */
  then: string;
  /** The rule asks before it acts, unless the user says otherwise. */
  ask: boolean;
  blanks: Blank[];
  /** The rule that the user has for it already. */
  have: { id: string; name: string; enabled: boolean } | null;
}
export interface RecipeList {
  groups: readonly (typeof GROUPS)[number][];
  recipes: RecipeOffer[];
  rules: Rule[];
  stages: readonly string[];
  /** What this install works with: `zones`, `events`, `re` for homes. */
  gates: { [gate: string]: boolean };
}

export const listRecipes: Route<{ re?: '1' | undefined; events?: '1' | undefined }, { ok: true } & RecipeList> = route(
  'GET',
  '/api/start/automations',
);
/** The rule that a recipe makes of filled blanks, unsaved; `blanks` may also hold `name`, and `approve` to ask first. */
export const buildRecipe: Route<{ recipeId: string; blanks: Blanks }, { ok: true; rule: UnsavedRule }> = route(
  'POST',
  '/api/start/automations/build',
);
