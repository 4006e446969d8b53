import { capital } from '#core/shared/capital.ts';
import { joinAddress } from '#book/records/shared/address-line.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { isBuiltIn } from '#book/records/shared/built-in-types.ts';

const prefixes: { readonly [type: string]: string } = { company: 'company', contact: 'person' };

/** The address in a record's own fields. */
export function ownAddress(type: string, record: Fields): string {
  const prefix = prefixes[type];
  const part = (name: string): string => (prefix ? firstText(record, `${prefix}${capital(name)}`, name) : firstText(record, name));
  const street = prefix ? part('address') : firstText(record, 'address', 'street', 'propertyAddress');
  const [city, zip] = [part('city'), part('zip')];
  // The state of a machine is whether it runs.
  const isRegion = isBuiltIn(type) || Boolean(street || city || zip);
  return joinAddress(street, city, isRegion ? part('state') : '', zip);
}

/** The property that a record names, as its type and id; other records stand at the address of theirs. */
export function propertyOf(record: Fields): readonly [type: string, id: string] | undefined {
  const [, value] = Object.entries(record).find(([key, one]) => key.endsWith('Ref') && String(one).startsWith('property:')) ?? [];
  const at = String(value ?? '').indexOf(':');
  return value ? [String(value).slice(0, at), String(value).slice(at + 1)] : undefined;
}
