import type { App } from '#core/server/app.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { service, type Service } from '#core/server/feature.ts';
import { _ctNameKey, mayBeSameFirstName, wholeNameKey } from '#book/contacts/shared/same-person.ts';
import { addressFields, addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { namesOf } from '#book/contacts/shared/person-name.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { _digits } from '#book/records/shared/phone-number.ts';
import { personName } from '#book/records/shared/record-name.ts';

const phones = ['phone', 'mobile', 'mobilePhone', 'cellPhone', 'workPhone'] as const;
const fields = ['firstName', 'lastName', 'name', ...addressFields, ...phones] as const;

/** Ids of contacts by what people write of them. Of two with the same, the one stored first. */
export interface ContactIndex {
  byEmail(address: unknown): string | undefined;
  /** A couple may share a number: whoever goes by another first name than the one given is somebody else. */
  byPhone(number: unknown, firstName?: string): string | undefined;
  /** All who go by this name, in any case; its accents may be missing, as in counties' records. Where nobody does, those whom lists write so: "Lee, Ann", "Dr. Ann Lee". */
  byName(name: unknown): readonly string[];
  has(id: string): boolean;
}
/** Read anew only once a contact has changed. */
export const contactIndex: Service<() => Promise<ContactIndex>> = service('contacts by address, phone and name');

const plain = (value: unknown): string => text(value).toLowerCase().replaceAll(/\s+/g, ' ');
const number = (value: unknown): string => _digits(value).replace(/^1(?=\d{10}$)/, '');

export function makeContactIndex(app: App): () => Promise<ContactIndex> {
  return keptBy(
    app,
    'contacts by address, phone and name',
    () => app.store.tableVersion('contact'),
    async () => {
      const [emails, numbers] = [new LargeMap<string>(), new LargeMap<string[]>()];
      const names = new LargeMap<string[]>();
      const ids = new LargeMap<true>();
      await eachInSteps(await app.store.findLiteSoon('contact', fields), (contact) => {
        const { id } = contact;
        ids.set(id, true);
        for (const address of addressesHeld(contact)) if (address && !emails.has(address)) emails.set(address, id);
        for (const key of new Set(phones.map((field) => number(contact[field]))))
          if (key) numbers.set(key, [...(numbers.get(key) ?? []), id]);
        const name = plain(personName(contact) || contact.name);
        const { first, last } = namesOf(contact);
        for (const written of new Set([name, comparableName(name), _ctNameKey(first, last)]))
          if (written) names.set(written, [...(names.get(written) ?? []), id]);
      });
      return {
        byEmail: (address) => emails.get(plain(address)),
        byPhone: (typed, firstName = '') =>
          numbers
            .get(number(typed))
            ?.find((id) => mayBeSameFirstName(firstName, firstText(app.store.get('contact', id) ?? {}, 'firstName', 'name'))),
        byName: (name) => names.get(plain(name)) ?? names.get(comparableName(name)) ?? names.get(wholeNameKey(text(name))) ?? [],
        has: (id) => ids.has(id),
      };
    },
  );
}
