import type { Fields } from '#book/records/shared/first-text.ts';

/** Older and imported names of a field, in the order they are tried. */
const alsoUnder: { readonly [field: string]: readonly string[] } = {
  linkedinProfile: ['linkedIn', 'linkedin_url', 'linkedinUrl'],
  phone: ['phoneNumber', 'mobile', 'mobilePhone', 'directPhone', 'cell'],
};

function isFilled(value: unknown): boolean {
  return value !== undefined && value !== null && value !== '';
}

/** A contact's value of a field, also where an import brought it under another name. */
export function _ctV(record: Fields, key: string): unknown {
  if (isFilled(record[key])) return record[key];
  const other = (alsoUnder[key] ?? []).find((name) => isFilled(record[name]));
  return (other === undefined ? record[key] : record[other]) ?? '';
}
