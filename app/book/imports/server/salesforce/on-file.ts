import type { App } from '#core/server/app.ts';
import { type Account, companies } from '#book/companies/server/door.ts';
import { contactAt, people } from '#book/contacts/server/door.ts';
import { namesOf } from '#book/contacts/shared/person-name.ts';
import { _ctNameKey } from '#book/contacts/shared/same-person.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import type { SalesforceObject } from '../../shared/salesforce-fields.ts';

/** Finds the record that a row is, where it has not come from Salesforce before. */
export type FindOnFile = (values: Fields, account: Account | undefined) => Promise<string | undefined>;

const nameKey = (person: object): string => _ctNameKey(namesOf(person).first, namesOf(person).last);

interface Colleague {
  id: string;
  hasEmail: boolean;
}

/** The people of accounts who did not come from Salesforce, by their names: of an account with thousands, each is read once. */
function colleaguesByName({ use }: App): (account: Account, name: string) => Promise<readonly Colleague[]> {
  const known = new Map<string, Map<string, Colleague[]>>();
  return async (account, name) => {
    if (!known.has(account.id)) {
      const members = await use(people).of({ companyId: account.id, name: account.name });
      const own = members.filter(({ record }) => !('sfId' in record));
      const named = Map.groupBy(own, ({ record }) => nameKey(record));
      const lean = ([key, found]: [string, typeof own]) =>
        [key, found.map(({ id, record }) => ({ id, hasEmail: Boolean(record.email) }))] as const;
      known.set(account.id, new Map([...named].map(lean)));
    }
    return known.get(account.id)!.get(name) ?? [];
  };
}

/** A person by their address; by their name at the account where one of the two has no address. */
function personFinder(app: App): FindOnFile {
  const called = colleaguesByName(app);
  return async (values, account) => {
    const email = firstText(values, 'email');
    const known = await contactAt(app, { ...values, email });
    const name = nameKey(values);
    if (known || !account || !name) return known?.id;
    const same = (await called(account, name)).filter(({ hasEmail }) => !email || !hasEmail);
    return same.length === 1 ? same[0]!.id : undefined;
  };
}

/** A deal by its name at the account. Last year's "Renewal" is another one than this year's. */
async function dealOnFile({ store }: App, values: Fields, account: Account | undefined): Promise<string | undefined> {
  const name = comparable(values['name']);
  if (!account || !name) return undefined;
  const deals = await store.findAny('opportunity', { companyId: [account.id], partnerId: [account.id] });
  const same = deals.filter((deal) => {
    const isOfThen = isOpen(deal) ? isOpen(values) : firstText(deal, 'closeDate') === firstText(values, 'closeDate');
    return comparable(deal.name) === name && !('sfId' in deal) && isOfThen;
  });
  return same.length === 1 ? same[0]!.id : undefined;
}

export async function finderFor(app: App, key: SalesforceObject): Promise<FindOnFile> {
  if (key === 'opportunity') return (values, account) => dealOnFile(app, values, account);
  if (key === 'contact') return personFinder(app);
  const index = await app.use(companies).index();
  return async (values) => index.at(firstText(values, 'companyUrl')) ?? index.named(firstText(values, 'companyName'));
}
