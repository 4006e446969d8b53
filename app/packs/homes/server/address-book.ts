/** The homes on file by their address, for a pull that brings many. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { newId } from '#core/shared/records.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { homeKey, lineOf, mayBeSameTown, townKey, unitHeads, type Town } from '../shared/address-key.ts';
import type { Property } from '../shared/home-records.ts';

interface Known extends Town {
  id: string;
}
/** What a service says of a home; it names the address at least. */
export type HomeFacts = Partial<Property> & { address: string };

export interface AddressBook {
  /** The home at an address; nothing where two towns have it and none is named. */
  find(address: string, town: Partial<Town>): string | undefined;
  /** The home at the address of these facts, made when it is new. */
  home(facts: HomeFacts, reason: string): Promise<{ property: Property; created: boolean; changed: boolean }>;
  /** Writes the facts that a home lacks; what is on file already is never written over. Gives whether it lacked any. */
  fill(property: Property, facts: Partial<Property>, reason: string): Promise<boolean>;
}

const townOf = (record: object): Town => ({ city: firstText(record, 'city'), zip: firstText(record, 'zip') });

export async function openAddressBook(app: App): Promise<AddressBook> {
  const { store } = app;
  const byKey = new Map<string, Known[]>();
  const add = (id: string, address: string, town: Town): void => {
    const key = homeKey(address);
    if (key) byKey.set(key, [...(byKey.get(key) ?? []), { id, ...town }]);
  };
  await eachInSteps(await store.findLiteSoon('property', ['address', 'name', 'city', 'zip', ...unitHeads]), (row) =>
    add(row.id, lineOf(firstText(row, 'address', 'name'), row), townOf(row)),
  );

  function find(address: string, { city = '', zip = '' }: Partial<Town>): string | undefined {
    const here = { city, zip };
    const known = (byKey.get(homeKey(address)) ?? []).filter((home) => mayBeSameTown(home, here));
    const sure = known.find((home) => city && townKey(home.city) === townKey(city)) ?? known.find((home) => zip && home.zip === zip);
    return (sure ?? (known.every((home) => mayBeSameTown(home, known[0]!)) ? known[0] : undefined))?.id;
  }

  const said = (facts: Partial<Property>): [string, unknown][] => Object.entries(facts).filter(([, value]) => value && value !== '0');

  async function fill(property: Property, facts: Partial<Property>, reason: string): Promise<boolean> {
    const missing = said(facts).filter(([key]) => !text((property as unknown as Fields)[key]));
    if (missing.length) await store.patch('property', property.id, Object.fromEntries(missing), { actor: 'system', reason });
    return missing.length > 0;
  }

  return {
    find,
    fill,
    async home(facts, reason) {
      const known = store.get('property', find(facts.address, townOf(facts)) ?? '');
      if (known) {
        const changed = await fill(known, facts, reason);
        return { property: store.get('property', known.id) ?? known, created: false, changed };
      }
      const fields = { id: newId('Property-'), name: facts.address, ...Object.fromEntries(said(facts)) };
      const property = await store.put('property', fields, { actor: 'system', reason });
      add(property.id, facts.address, townOf(facts));
      return { property, created: true, changed: true };
    },
  };
}
