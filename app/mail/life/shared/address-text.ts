import { joinAddress } from '#book/records/shared/address-line.ts';
import { firstText } from '#book/records/shared/first-text.ts';

/** A place's address on one line, with the city, state and zip that it doesn't name yet. */
export function addressText(record: object, given?: string): string {
  return joinAddress(
    given || firstText(record, 'companyAddress', 'address'),
    firstText(record, 'companyCity', 'city'),
    firstText(record, 'companyState', 'state'),
    firstText(record, 'companyZip', 'zip'),
  );
}
