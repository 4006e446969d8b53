import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';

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
export function lines(record: Fields): string[] {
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
