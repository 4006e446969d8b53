import type { Store } from '#core/server/store.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { Known, Names } from './door.ts';

/** Those who go by all of this name, and by nothing more. */
export function called(names: Names, name: string): Known[] {
  const [mention] = names.mentionedIn(name);
  return mention && _coNameCanon(mention.text) === _coNameCanon(name) ? mention.records : [];
}

/** The people on file who go by this name and work at a company of that one. */
export function peopleCalled({ store }: { store: Pick<Store, 'get'> }, names: Names, name: string, company: string): Known[] {
  const found = company ? called(names, withoutTitle(name)).filter(({ type }) => type !== 'company') : [];
  const accounts = found.length ? called(names, company).filter(({ type }) => type === 'company') : [];
  return found.filter(({ type, id }) => {
    const person = store.get(type, id) ?? {};
    return (
      accounts.some((account) => account.id === firstText(person, 'companyId')) ||
      _coNameCanon(firstText(person, 'company')) === _coNameCanon(company)
    );
  });
}
