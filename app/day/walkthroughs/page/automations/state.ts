import { on } from '#core/page/handlers.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { Automations, DryRun, UnsavedRule } from '#outreach/automations/shared/routes.ts';
import { actionsOf, asksFirst, type Rule } from '#outreach/automations/shared/rule.ts';
import type { Blanks, RecipeList } from '../../shared/recipes.ts';
import type { FlowState } from '../flow.ts';
import type { CustomRule } from './custom-rule.ts';

/** A rule that is being tried: it is stored, and off. */
export interface Draft {
  title: string;
  rule?: Rule;
  test?: DryRun | { error: string };
  /** Why it could not be built or saved. */
  error: string;
  /** It is to be turned on. */
  keep: boolean;
  /** The user's rule that it takes the place of. */
  replaces?: Rule | undefined;
}

export interface AutoState extends FlowState {
  o: RecipeList & {
    /** Ready-made ones, or one of the user's own; empty until they chose. */
    path: '' | 'setup' | 'custom';
    lists: Pick<Automations, 'sequences' | 'lists' | 'followups' | 'people' | 'events' | 'actionTypes' | 'kinds'>;
    /** The blanks of each picked recipe, in the order in which they were picked; `approve` among them. */
    picks: Map<string, Blanks>;
    drafts: Draft[];
    custom: CustomRule;
    /** The names of a record type's fields; empty while they are read. */
    fields: Map<string, string[]>;
  };
}

/** What starts a rule, and what it does. */
export function summaryOf(rule: UnsavedRule): string {
  const actions = actionsOf(rule).map(on._autoWords.actionLabel);
  return `${on._autoWords.startOfRule(rule)}${phrase(' → ', actions.join(' + '))}`;
}

/** The line under a rule's name; a rule that is named after its summary doesn't say that twice. */
export function lineUnder(rule: UnsavedRule, runs: string = ''): string {
  const summary = summaryOf(rule);
  return [rule.name && rule.name !== summary && summary, asksFirst(rule) && 'asks first', runs].filter(Boolean).join(' · ');
}
