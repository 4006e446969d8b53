import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';

/** An account's own fields go before older copies of them, which keep what stood there before a correction. */
function ownFirst(record: Fields): Fields {
  if (!firstText(record, 'companyName') || personName(record)) return record;
  const newer = Object.entries(older).flatMap(([field, copies]) => (firstText(record, field) ? copies : []));
  return Object.fromEntries(Object.entries(record).filter(([field]) => !newer.includes(field)));
}
const older = {
  companyPhone: ['phone'],
  companyUrl: ['website', 'domain'],
  companyAddress: ['street', 'address'],
  companyCity: ['city'],
  companyState: ['state'],
  companyZip: ['zip'],
  companyCountry: ['country'],
};

function postal(record: Fields): string {
  const region = [
    firstText(record, 'state', 'billingState', 'companyState', 'personState'),
    firstText(record, 'zip', 'postalCode', 'billingPostalCode', 'companyZip'),
  ];
  const parts = [
    firstText(record, 'street', 'address', 'billingStreet', 'companyAddress'),
    firstText(record, 'city', 'billingCity', 'companyCity', 'personCity'),
    region.filter(Boolean).join(' '),
    firstText(record, 'country', 'companyCountry'),
  ];
  return parts.filter(Boolean).join(', ');
}

/** A record as it would stand on a card: its name, what it is, and how to reach it. */
export function lines(shown: Fields): string[] {
  const record = ownFirst(shown);
  const title = firstText(record, 'title', 'jobTitle');
  const company = firstText(record, 'company');
  return [
    firstText(record, 'companyName', 'name') || personName(record),
    title && [title, company].filter(Boolean).join(' · '),
    firstText(record, 'email'),
    firstText(record, 'phone', 'mobile', 'companyPhone'),
    firstText(record, 'website', 'domain', 'companyUrl', 'url'),
    postal(record),
  ].filter(Boolean);
}
