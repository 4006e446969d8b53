import { on } from '#core/page/handlers.ts';
import { fieldsOf, SUPERSEDED } from '#records/shared/columns.ts';
import type { Fields } from '#records/shared/first-text.ts';
import { neighbours } from '../neighbours.ts';
import { coreKeys } from './core-types.ts';
import { isSystemField } from './system-field.ts';

function isBlank(value: unknown): boolean {
  return value === undefined || value === null || String(value).trim() === '' || (Array.isArray(value) && !value.length);
}

/** Whether the cards of a type leave a field out. */
export function _cardFieldHidden(type: string, key: string): boolean {
  return on._hiddenCardFields?.[type]?.includes(key) === true;
}

/** What a record holds beyond the fields that its type's card shows by itself. */
export function _entityExtraKeys(type: string, record: Fields): string[] {
  const taken = new Set([...coreKeys(type), ...(fieldsOf(SUPERSEDED, type) ?? []).map((key) => key.toLowerCase()), 'id', 'name', 'companyname', 'firstname', 'lastname']);
  const take = (key: string): boolean => {
    const name = key.toLowerCase();
    if (!name || name.startsWith('_') || taken.has(name) || _cardFieldHidden(type, key)) return false;
    taken.add(name);
    return true;
  };
  const own = Object.keys(record).filter((key) => !isBlank(record[key]) && typeof record[key] !== 'object' && !/photo|logo/i.test(key) && take(key));
  // A field that was added for all deals is there to be filled in on each.
  const registered = type === 'opportunity' ? (neighbours._fmFields?.[type] ?? []).map((one) => (typeof one === 'string' ? one : one.key)) : [];
  return [...own, ...registered.filter(take)];
}

/** The fields for a person to read, and those that the app keeps for itself. */
export function splitFields(type: string, record: Fields): { shown: string[]; system: string[] } {
  const keys = _entityExtraKeys(type, record);
  return { shown: keys.filter((key) => !isSystemField(type, key, record)), system: keys.filter((key) => isSystemField(type, key, record)) };
}
