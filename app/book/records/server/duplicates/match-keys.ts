import { writtenOut } from '#core/shared/searched.ts';
import { _coNameCanon, hasOtherSpelling, otherSpelling } from '#book/companies/shared/company-name.ts';
import { _firstNameCanon } from '#book/contacts/shared/first-names.ts';
import { _ctNameKey, plainEmail } from '#book/contacts/shared/same-person.ts';
import { comparable, comparableName } from '../../shared/comparable.ts';
import { isPersonType } from './person-places.ts';
import { firstText, type Fields } from '../../shared/first-text.ts';
import { _digits, northAmerican } from '../../shared/phone-number.ts';
import { websiteOf } from '../../shared/website.ts';

/** What records of a type may share: the reason that a person is told, and the keys, of which an empty one matches nothing. */
export function matchKeys(type: string, record: Fields): readonly (readonly [reason: string, keys: readonly string[]])[] {
  if (type === 'opportunity') return [['name', [dealKey(record)]]];
  const email = ['email', ['email', 'altEmail'].map((field) => plainEmail(firstText(record, field)))] as const;
  if (isPersonType(type)) {
    const phone = phoneKey(record, _firstNameCanon(firstText(record, 'firstName')));
    const isSpelledOnce = !['firstName', 'lastName', 'company'].some((field) => hasOtherSpelling(firstText(record, field)));
    return [email, ['phone', [phone]], ['name', [personKey(record), isSpelledOnce ? '' : personKey(spelledOtherwise(record))]]];
  }
  const name = firstText(record, 'companyName', 'name', 'title', 'label');
  const canon = _coNameCanon(name);
  return [
    email,
    ['url', [websiteOf(record)]],
    ['phone', [phoneKey(record, canon.split(' ')[0] ?? '')]],
    ['name', [canon, otherSpelling(name)]],
  ];
}

/** "Jörg Müller" as "Joerg Mueller" writes himself. */
const spelledOtherwise = (person: Fields): Fields => ({
  firstName: writtenOut(firstText(person, 'firstName')),
  lastName: writtenOut(firstText(person, 'lastName')),
  company: otherSpelling(firstText(person, 'company')),
});

/** Two deals with one name at two companies are two deals. */
function dealKey(deal: Fields): string {
  const name = _coNameCanon(firstText(deal, 'name', 'title'));
  return name && `${name}|${firstText(deal, 'companyId') || comparableName(firstText(deal, 'company'))}`;
}

/** What people type where a number is asked for. */
const noNumber = /^(?:(\d)\1*|1234567(?:890?)?)$/;

/** A house shares its number: it tells who somebody is only together with a name. */
function phoneKey(record: Fields, name: string): string {
  const [number = ''] = _digits(firstText(record, 'mobile', 'companyPhone', 'phone')).split('x');
  const digits = number.replace('+', '').slice(-10);
  // The last eight are the same with and without the country: "+33 1 23 45 67 81" is "01 23 45 67 81" at home. In North America all ten are.
  const line = northAmerican(number) ? digits : digits.slice(-8);
  return digits.length >= 7 && !noNumber.test(digits) && name ? `${line}|${name}` : '';
}

/** The letters of a person's last name, without what stands after it. */
export function familyName(person: Fields): string {
  const [name = ''] = comparableName(firstText(person, 'lastName')).split(/[(,]/);
  return name.replace(/[^\p{L}]/gu, '');
}

/** Father and son: "Jr." of "John Smith Jr."; empty where the name doesn't tell. */
export function generationOf(person: Fields): string {
  return /(?<!\p{L})(?:jr|sr|i{2,3}|iv)(?=\.?(?:$|[\s,(]))/iu.exec(firstText(person, 'lastName'))?.[0].toLowerCase() ?? '';
}

const noName = /^(?:unknown|n\/?a|none|-+|\?+|\.+)$/;

/** A serial or article number, by which one record is told from all others. */
export function numberKey(record: Fields, field: string): string {
  const number = comparable(firstText(record, field));
  return noName.test(number) || /^0+$/.test(number) ? '' : number;
}

function personKey(person: Fields): string {
  const firstName = firstText(person, 'firstName');
  const lastName = comparable(
    firstText(person, 'lastName')
      .replace(/\([^)]*\)/g, ' ')
      .replaceAll(',', ' '),
  );
  const [first, last] = (_ctNameKey(firstName, lastName) || `${_firstNameCanon(firstName)}|${lastName}`).split('|');
  const company = _coNameCanon(firstText(person, 'company'));
  // Many who write are known as "Anna" and nothing else.
  const isKnown = first && last ? !(noName.test(first) && noName.test(last)) : (first || last) && company;
  return isKnown ? `${first}|${last}|${company}` : '';
}
