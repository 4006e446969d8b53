import type { AnyRecord } from '#core/shared/records.ts';
import { searched } from '#core/shared/searched.ts';
import { cellText } from '#book/records/shared/cell-value.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { numberFields } from '#book/records/shared/number-fields.ts';
import { namedBeside } from '#book/records/shared/ref-routes.ts';
import { isOrder, isSame, passesOrder, withStateNames } from '#book/records/shared/order.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import type { ListCondition, ListRules } from './list.ts';

/** The first value under the field's name, exactly or with other capitals, that is one. */
export function _listFieldVal(record: object, field: string): unknown {
  const values = record as Record<string, unknown>;
  const isThere = (key: string): boolean => Object.hasOwn(record, key) && values[key] !== null && values[key] !== undefined;
  if (isThere(field)) return values[field];
  const other = Object.keys(record).find((key) => key !== 'id' && key.toLowerCase() === field.toLowerCase() && isThere(key));
  return other === undefined ? '' : values[other];
}

const textTests: { readonly [op: string]: (value: string, target: string) => boolean } = {
  eq: isSame,
  ne: (value, target) => !isSame(value, target),
  contains: (value, target) => target !== '' && value.includes(target),
  ncontains: (value, target) => target === '' || !value.includes(target),
  starts: (value, target) => target !== '' && value.startsWith(target),
  ends: (value, target) => target !== '' && value.endsWith(target),
  empty: (value) => !value.trim(),
  nempty: (value) => Boolean(value.trim()),
};

export function _listCondMatch(record: object, { field, op = 'eq', value }: ListCondition): boolean {
  if (!field) return false;
  const cell = searched(withStateNames(field, cellText(_listFieldVal(record, field))));
  const target = searched(withStateNames(field, String(value ?? '')));
  if (isOrder(op)) return passesOrder(op, cell, target);
  return Object.hasOwn(textTests, op) && Boolean(textTests[op]?.(cell, target));
}

/** The records that belong on a list; rules that say nothing match nothing. */
export function _evalListRules<Record extends object>(rules: ListRules, records: readonly Record[]): Record[] {
  const conditions = Array.isArray(rules.conditions) ? rules.conditions.filter(({ field, op }) => field && op) : [];
  if (!conditions.length) return [];
  const holds = (record: Record) => (condition: ListCondition) => _listCondMatch(record, condition);
  return records.filter((record) => (rules.match === 'any' ? conditions.some(holds(record)) : conditions.every(holds(record))));
}

/** A matched record as lists of matches show it. */
export interface MatchedRecord {
  id: string;
  name: string;
  sub: string;
  entityType: string;
}

/** With the definition of its type, a thing of the user's own is told from others by its number. */
export function _recLite(record: AnyRecord, entityType: string, definition?: TypeDefinition): MatchedRecord {
  return {
    id: String(record.id ?? ''),
    name: displayName(entityType, record) || firstText(record, 'email', 'id') || '(record)',
    sub:
      firstText(record, 'company', 'companyIndustry', 'industry', 'email', 'companyUrl', 'url', 'stage', 'companyCity') ||
      namedBeside(record) ||
      // What is held each month has one name.
      nearDay(record['date']) ||
      firstText(record, ...numberFields(definition)),
    entityType,
  };
}
