/** The homes on file by their address, for a pull that brings many. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { newId } from '#core/shared/records.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { _siteAddrKey, mayBeSameTown, townKey, type Town } from '../shared/address-key.ts';
import type { Property } from '../shared/home-records.ts';

interface Known extends Town {
  id: string;
}
/** What a service says of a home; it names the address at least. */
export type HomeFacts = Partial<Property> & { address: string };

export interface AddressBook {
  /** The home at an address; nothing where two towns have it and none is named. */
  find(address: string, town: Partial<Town>): string | undefined;
  /** The home at the address of these facts, made when it is new. What is on file already is never written over. */
  home(facts: HomeFacts, reason: string): Promise<{ property: Property; created: boolean; changed: boolean }>;
}

const townOf = (record: object): Town => ({ city: firstText(record, 'city'), zip: firstText(record, 'zip') });

export async function openAddressBook(app: App): Promise<AddressBook> {
  const { store } = app;
  const byKey = new Map<string, Known[]>();
  const add = (id: string, address: string, town: Town): void => {
    const key = _siteAddrKey(address);
    if (key) byKey.set(key, [...(byKey.get(key) ?? []), { id, ...town }]);
  };
  await eachInSteps(await store.findLiteSoon('property', ['address', 'name', 'city', 'zip']), (row) =>
    add(row.id, firstText(row, 'address', 'name'), townOf(row)),
  );

  function find(address: string, { city = '', zip = '' }: Partial<Town>): string | undefined {
    const here = { city, zip };
    const known = (byKey.get(_siteAddrKey(address)) ?? []).filter((home) => mayBeSameTown(home, here));
    const sure = known.find((home) => city && townKey(home.city) === townKey(city)) ?? known.find((home) => zip && home.zip === zip);
    return (sure ?? (known.every((home) => mayBeSameTown(home, known[0]!)) ? known[0] : undefined))?.id;
  }

  return {
    find,
    async home(facts, reason) {
      const options = { actor: 'system', reason };
      const known = store.get('property', find(facts.address, townOf(facts)) ?? '');
      const given = Object.entries(facts).filter(([, value]) => value !== 0 && value !== '' && value !== undefined);
      if (known) {
        const missing = given.filter(([key]) => !text((known as unknown as Fields)[key]));
        if (!missing.length) return { property: known, created: false, changed: false };
        const property = await store.patch('property', known.id, Object.fromEntries(missing), options);
        return { property: property ?? known, created: false, changed: true };
      }
      const fields = { id: newId('Property-'), name: facts.address, ...Object.fromEntries(given) };
      const property = await store.put('property', fields, options);
      add(property.id, facts.address, townOf(facts));
      return { property, created: true, changed: true };
    },
  };
}
