import { capital } from '#core/shared/capital.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';

/** The words of a text with a blank around each, so that one text can be looked for in another word by word. */
function inWords(text: string): string {
  return ` ${text
    .toLowerCase()
    .split(/[\s,]+/)
    .filter(Boolean)
    .join(' ')} `;
}

/** A street with the parts that it doesn't say already. */
export function joinAddress(street: string, ...parts: string[]): string {
  let address = street.trim();
  for (const part of parts) {
    const said = inWords(part);
    if (part.trim() && !inWords(address).includes(said)) address += `${address && ', '}${part.trim()}`;
  }
  return address;
}

const prefixes: { readonly [type: string]: string } = { company: 'company', contact: 'person' };

/** The address in a record's own fields. */
export function ownAddress(type: string, record: Fields): string {
  const prefix = prefixes[type];
  const part = (name: string): string => (prefix ? firstText(record, `${prefix}${capital(name)}`, name) : firstText(record, name));
  const street = prefix ? part('address') : firstText(record, 'address', 'street', 'propertyAddress');
  return joinAddress(street, part('city'), part('state'), part('zip'));
}

/** The property that a record names, as its type and id; other records stand at the address of theirs. */
export function propertyOf(record: Fields): readonly [type: string, id: string] | undefined {
  const [, value] = Object.entries(record).find(([key, one]) => key.endsWith('Ref') && String(one).startsWith('property:')) ?? [];
  const at = String(value ?? '').indexOf(':');
  return value ? [String(value).slice(0, at), String(value).slice(at + 1)] : undefined;
}
