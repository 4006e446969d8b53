import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { _firstNameCanon } from '#book/contacts/shared/first-names.ts';
import { _ctNameKey } from '#book/contacts/shared/same-person.ts';
import { comparable, comparableName } from '../../shared/comparable.ts';
import { isPersonType } from './person-places.ts';
import { firstText, type Fields } from '../../shared/first-text.ts';
import { websiteOf } from '../../shared/website.ts';

export const matchFields = [
  'firstName',
  'lastName',
  'email',
  'phone',
  'mobile',
  'company',
  'companyId',
  'companyName',
  'name',
  'title',
  'label',
  'companyUrl',
  'url',
  'companyPhone',
  'space',
  'eventId',
  'parentCompanyId',
  '_pendingConfirm',
] as const;

/** What records of a type may share, by the reason that a person is told; an empty key matches nothing. */
export function matchKeys(type: string, record: Fields): Record<string, string> {
  if (type === 'opportunity') return { name: dealKey(record) };
  const name = _coNameCanon(firstText(record, 'companyName', 'name', 'title', 'label'));
  const firstName = _firstNameCanon(firstText(record, 'firstName'));
  return {
    email: comparable(firstText(record, 'email')),
    ...(isPersonType(type)
      ? { phone: phoneKey(record, firstName), name: personKey(record) }
      : { url: websiteOf(record), phone: phoneKey(record, name.split(' ')[0] ?? ''), name }),
  };
}

/** Two deals with one name at two companies are two deals. */
function dealKey(deal: Fields): string {
  const name = _coNameCanon(firstText(deal, 'name', 'title'));
  return name && `${name}|${firstText(deal, 'companyId') || comparableName(firstText(deal, 'company'))}`;
}

/** A house shares its number: it tells who somebody is only together with a name. */
function phoneKey(record: Fields, name: string): string {
  const digits = firstText(record, 'mobile', 'companyPhone', 'phone').replace(/\D/g, '').slice(-10);
  return digits.length >= 7 && name ? `${digits}|${name}` : '';
}

/** The letters of a person's last name, without what stands after it. */
export function familyName(person: Fields): string {
  const [name = ''] = comparableName(firstText(person, 'lastName')).split(/[(,]/);
  return name.replace(/[^\p{L}]/gu, '');
}

function personKey(person: Fields): string {
  const firstName = firstText(person, 'firstName');
  const lastName = comparable(
    firstText(person, 'lastName')
      .replace(/\([^)]*\)/g, ' ')
      .replaceAll(',', ' '),
  );
  const [first, last] = (_ctNameKey(firstName, lastName) || `${_firstNameCanon(firstName)}|${lastName}`).split('|');
  return first || last ? `${first}|${last}|${_coNameCanon(firstText(person, 'company'))}` : '';
}
