import { firstText } from '#book/records/shared/first-text.ts';

const inWords = (text: string): string =>
  ` ${text
    .toLowerCase()
    .split(/[\s,]+/)
    .filter(Boolean)
    .join(' ')} `;

/** A place's address on one line, with the city, state and zip that it doesn't name yet. */
export function addressText(record: object, given?: string): string {
  const parts = [
    ['companyCity', 'city'],
    ['companyState', 'state'],
    ['companyZip', 'zip'],
  ].map((names) => firstText(record, ...names).trim());
  const start = (given || firstText(record, 'companyAddress', 'address')).trim();
  return parts.reduce((address, part) => {
    if (!part || inWords(address).includes(inWords(part))) return address;
    return address ? `${address}, ${part}` : part;
  }, start);
}
