import { eachInSteps } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import { numberIn } from '../shared/phone-number.ts';

type Called = 'company' | 'partner' | 'contact' | 'lead';
const ofPeople = ['phone', 'mobile', 'workPhone', 'directPhone'];
/** Where the records of a table have their phone numbers. */
const phones: Readonly<Record<Called, readonly string[]>> = {
  company: ['companyPhone'],
  partner: ['phone'],
  contact: ofPeople,
  lead: ofPeople,
};
export const calledTypes = Object.keys(phones) as Called[];

/** The ids of those who have a number, with or without its country; nobody's for other texts. */
export async function withNumber(store: Store, type: Called, text: string): Promise<ReadonlySet<string>> {
  const found = new Set<string>();
  const isSame = numberIn(text);
  if (!isSame) return found;
  const fields = phones[type];
  await eachInSteps(await store.findLiteSoon(type, fields), (row) => {
    if (fields.some((field) => row[field] && isSame(row[field]))) found.add(row.id);
  });
  return found;
}
