import type { App } from '#core/server/app.ts';
import { type NewNames, newNameOf } from '#book/records/shared/new-names.ts';
import { conditionsIn } from '../shared/conditions.ts';
import { templateField } from '../shared/field-changes.ts';
import type { Action, Rule } from '../shared/rule.ts';
import { recordTypeOf } from '../shared/triggers.ts';
import { bySystem } from './rule-book.ts';

/** `{serial}` in a value that is built from fields. */
const withNewTokens = (template: string, names: NewNames): string =>
  template.replace(templateField, (_, field: string, more = '') => `{${newNameOf(names, field)}${more}}`);

function withNewNames(rule: Rule, names: NewNames): Partial<Rule> {
  const { trigger, conditions, actions } = rule;
  const ofAction = (action: Action | string): Action | string =>
    typeof action === 'object' && action.field
      ? {
          ...action,
          field: newNameOf(names, action.field),
          ...(action.transform === 'template' && { value: withNewTokens(action.value ?? '', names) }),
        }
      : action;
  return {
    ...(trigger?.field && { trigger: { ...trigger, field: newNameOf(names, trigger.field) } }),
    ...(conditions && {
      conditions: { ...conditions, rules: conditionsIn(conditions).map((one) => ({ ...one, field: newNameOf(names, one.field) })) },
    }),
    ...(actions && { actions: actions.map(ofAction) }),
  };
}

/** Rules on records of this type go on when its fields get other names. */
export async function followFieldNames({ store }: App, type: string, names: NewNames): Promise<void> {
  for (const rule of store.getAll('automation'))
    if (recordTypeOf(rule) === type) await store.patch('automation', rule.id, withNewNames(rule, names), bySystem);
}
