import type { Store } from '#core/server/store.ts';
import type { Table } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { namesOf } from '#book/contacts/shared/person-name.ts';
import { firstText, type Fields } from '../../shared/first-text.ts';
import { displayName } from '../../shared/record-name.ts';
import { ownLine } from '../record-address.ts';
import { contentLines, escapeText, fileName, openAddress, product, type BuiltFile } from './content-lines.ts';

/** A person's card for a contact or a lead, an organisation's for any other record; nothing for one that is not there. */
export function _vcardFor(store: Store, type: Table, id: string): BuiltFile | undefined {
  const record = store.get(type, id) as Fields | null;
  if (!record) return undefined;
  const { name, lines } = type === 'contact' || type === 'lead' ? personCard(store, record) : organisationCard(record);
  const text = contentLines([
    'BEGIN:VCARD',
    'VERSION:3.0',
    product,
    ...lines,
    `X-ZOVIRA-ID:${escapeText(`${type}:${id}`)}`,
    `NOTE:${escapeText(`Open in zovira: ${openAddress(type, id)}`)}`,
    `REV:${new Date().toISOString()}`,
    'END:VCARD',
  ]);
  return { text, filename: fileName(name, type, '.vcf'), mime: 'text/vcard' };
}

interface Card {
  name: string;
  lines: string[];
}

const whenFilled = (property: string, value: string): string[] => (value ? [property + escapeText(value)] : []);
/** A line for each of the fields that says something new. */
const eachOf = (property: string, record: Fields, ...fields: string[]): string[] =>
  [...new Set(fields.map((field) => firstText(record, field)))].flatMap((value) => whenFilled(property, value));

function personCard(store: Store, contact: Fields): Card {
  const { first, last } = namesOf(contact);
  const name = displayName('contact', contact) || 'Contact';
  const account = accountWith(store, firstText(contact, 'companyId', 'partnerId'));
  return {
    name,
    lines: [
      `N:${escapeText(last)};${escapeText(first)};;;`,
      `FN:${escapeText(name)}`,
      ...whenFilled('ORG:', firstText(contact, 'company') || account?.name || ''),
      ...whenFilled('TITLE:', firstText(contact, 'jobTitle')),
      ...eachOf('EMAIL;TYPE=INTERNET,WORK:', contact, 'email', 'altEmail'),
      ...eachOf('TEL;TYPE=WORK,VOICE:', contact, 'phone', 'workPhone', 'directPhone'),
      ...whenFilled('TEL;TYPE=CELL:', firstText(contact, 'mobile')),
      ...whenFilled('URL;TYPE=LinkedIn:', firstText(contact, 'linkedinProfile', 'linkedIn', 'linkedin', 'linkedinUrl')),
      ...whenFilled('URL:', firstText(contact, 'url')),
    ],
  };
}

function organisationCard(account: Fields): Card {
  const name = firstText(account, 'companyName', 'name') || 'Company';
  const address = ownLine(account) || firstText(account, 'location');
  return {
    name,
    lines: [
      `N:${escapeText(name)};;;;`,
      `FN:${escapeText(name)}`,
      `ORG:${escapeText(name)}`,
      'X-ABShowAs:COMPANY',
      ...whenFilled('TEL;TYPE=WORK,VOICE:', firstText(account, 'companyPhone', 'phone')),
      ...whenFilled('URL:', firstText(account, 'companyUrl', 'website', 'url')),
      ...(address ? [`ADR;TYPE=WORK:;;${escapeText(address)};;;;`] : []),
      ...whenFilled('CATEGORIES:', firstText(account, 'companyIndustry', 'industry')),
    ],
  };
}
