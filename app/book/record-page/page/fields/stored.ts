import { COMPANY_CORE_FIELDS } from '#book/companies/shared/core-fields.ts';
import { CONTACT_CORE_FIELDS } from '#book/contacts/shared/core-fields.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { _num } from '../band/figures.ts';
import { type CardField, type CardFormat, typedIn } from '#book/records/shared/card-field.ts';

const coreFields: { readonly [type: string]: readonly CardField[] } = { company: COMPANY_CORE_FIELDS, contact: CONTACT_CORE_FIELDS };

/** Of other fields only what surely is a number to dial or an address to follow is written anew. */
function formatOf(type: string, key: string, drawnAs: string, text: string): CardFormat | undefined {
  const core = coreFields[type]?.find((field) => field.key === key);
  if (core) return core.format;
  if (drawnAs === 'phone' && /^[\d\s()+.x-]+$/i.test(text)) return 'phoneUS';
  return drawnAs === 'url' && /^\S+\.\S+$/.test(text.trim()) ? 'url' : undefined;
}

/** An amount as a form shows it, to be typed over. */
export function moneyText(value: string): string {
  const number = _num(value);
  return number === undefined ? value : fullMoney(number);
}

/** A typed text in the form in which its field is stored. */
export function asStored(type: string, key: string, drawnAs: string, text: string): string | number {
  const format = formatOf(type, key, drawnAs, text);
  return typedIn({ key, ...(format && { format }) }, text);
}
