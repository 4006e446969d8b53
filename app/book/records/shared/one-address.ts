import { unaccented } from '#core/shared/searched.ts';
import { firstText, type Fields } from './first-text.ts';

/** "97103-1234" is in 97103, and "D-80331" is 80331. */
const zipOf = (record: object): string =>
  firstText(record, 'companyZip', 'zip')
    .replace(/(?<=^\d{5})[ -]?\d{4}$|^[a-z]{1,3}-(?=\d)|\s/gi, '')
    .toLowerCase();
const townOf = (record: object): string => {
  const words = unaccented(firstText(record, 'companyCity', 'city')).match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  return words.map((word) => `${word} `).join('');
};

/** 12 Main Street stands in many towns. One town may go by two names, "Frankfurt" and "Frankfurt am Main", and a zip may be longer in one place. */
export function isElsewhere(record: object, other: object): boolean {
  const [zip, otherZip] = [zipOf(record), zipOf(other)];
  if (zip && otherZip) return zip !== otherZip;
  const [town, otherTown] = [townOf(record), townOf(other)];
  return Boolean(town && otherTown) && !town.startsWith(otherTown) && !otherTown.startsWith(town);
}

const addressPart = /^(?:company)?(?:address|street|city|state|zip|country)$/i;

/** What may fill the gaps of a record: the street of a branch doesn't go with the town of the head office. */
export function withoutOtherAddress<Value>(record: object, fields: { readonly [field: string]: Value }): { [field: string]: Value } {
  const isOther = isElsewhere(record, fields as Fields);
  return Object.fromEntries(Object.entries(fields).filter(([field]) => !isOther || !addressPart.test(field)));
}
