/** Lists show a contact's company by its name: an account's id without one would look like no account at all. */
import { pause } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import { firstText } from '#book/records/shared/first-text.ts';

export function companyNameFor(store: Store, companyId: string): string {
  return firstText((companyId && store.get('company', companyId)) || {}, 'name', 'companyName');
}

const lacksName = (contact: object): boolean => firstText(contact, 'companyId') !== '' && !firstText(contact, 'company');

/** Puts the account's name on a contact that has none; the caller saves it. */
export function fillContact(store: Store, contact: object): boolean {
  const company = lacksName(contact) ? companyNameFor(store, firstText(contact, 'companyId')) : '';
  if (company) Object.assign(contact, { company });
  return company !== '';
}

export async function backfill(store: Store): Promise<{ scanned: number; filled: number }> {
  const nameless: string[] = [];
  await store.eachLite('contact', ['company', 'companyId', 'partnerId'], (row) => void (lacksName(row) && nameless.push(row.id)));
  let filled = 0;
  for (const id of nameless) {
    await pause();
    const contact = store.get('contact', id);
    if (contact && fillContact(store, contact) && (await store.put('contact', contact, { actor: 'system' }).catch(() => null))) filled += 1;
  }
  return { scanned: nameless.length, filled };
}
