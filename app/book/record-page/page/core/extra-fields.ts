import { on } from '#core/page/handlers.ts';
import { isExtraKey } from '#book/companies/shared/core-fields.ts';
import { fieldsOf, SUPERSEDED } from '#book/records/shared/columns.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { isCompanion } from '#book/records/shared/ref-routes.ts';
import { coreKeys } from './core-types.ts';
import { isSystemField } from './system-field.ts';

function isBlank(value: unknown): boolean {
  return value === undefined || value === null || String(value).trim() === '';
}

/** Whether the cards of a type leave a field out. */
export function isHiddenForType(type: string, key: string): boolean {
  return on._hiddenCardFields?.[type]?.includes(key) === true;
}

/** The same, or whether the open record hides it by itself. */
export function _cardFieldHidden(type: string, key: string): boolean {
  return isHiddenForType(type, key) || (on._entityDetailState?.type === type && on._hiddenFields?.has(key) === true);
}

/** The fields that the user added for all records of a type. */
function registeredFields(type: string): string[] {
  return on._fmFields[type] ?? [];
}

/** The fields that the user took away from a type; their values stay in the records, and come back with them. */
function removedFields(type: string): Set<string> {
  const removed = [...(on._fmDeleted[type] ?? []), ...(type === 'contact' ? on._hiddenMetaFields : [])];
  return new Set(removed.map((key) => key.toLowerCase()));
}

const isCardOfOwn = (type: string): boolean => type === 'company' || type === 'contact';

/**
 * What a record holds beyond the fields that its type's card shows by itself, each field once whatever its capitals. What was
 * added for all companies, or all contacts, is there to be filled in on each.
 */
export function _entityExtraKeys(type: string, record: Fields): string[] {
  const taken = new Set([
    ...coreKeys(type),
    ...(fieldsOf(SUPERSEDED, type) ?? []).map((key) => key.toLowerCase()),
    'name',
    'firstname',
    'lastname',
  ]);
  const added = new Set(isCardOfOwn(type) ? registeredFields(type).filter((key) => !taken.has(key.toLowerCase())) : []);
  const isOwn =
    type === 'company'
      ? (key: string) => isExtraKey(key, added.has(key))
      : (key: string) => key !== '' && key !== 'id' && !key.startsWith('_') && !taken.has(key.toLowerCase());
  const seen = removedFields(type);
  return [...new Set([...Object.keys(record), ...added])].filter((key) => {
    const value = record[key] ?? (added.has(key) ? '' : undefined);
    if (value === undefined || typeof value === 'object' || isCompanion(key, value, record) || !isOwn(key) || seen.has(key.toLowerCase()))
      return false;
    return seen.add(key.toLowerCase());
  });
}

/** `photo` and `companyLogoFrom`, but no `photographer`. */
const picture = /(?:^photo|^logo|Photo|Logo)(?![a-z])/;

/** The extra fields for a person to read, and those that the app keeps for itself. */
export function splitFields(type: string, record: Fields): { shown: string[]; system: string[] } {
  const taken = new Set(coreKeys(type));
  const take = (key: string): boolean =>
    !taken.has(key.toLowerCase()) && !_cardFieldHidden(type, key) && Boolean(taken.add(key.toLowerCase()));
  const own = _entityExtraKeys(type, record).filter(
    (key) => !picture.test(key) && (type !== 'opportunity' || !isBlank(record[key])) && take(key),
  );
  // A field that was added for all deals is there to be filled in on each.
  const keys = type === 'opportunity' ? [...own, ...registeredFields(type).filter(take)] : own;
  return { shown: keys.filter((key) => !isSystemField(type, key, record)), system: keys.filter((key) => isSystemField(type, key, record)) };
}
