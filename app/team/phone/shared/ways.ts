import { telOf } from '#book/records/shared/phone-number.ts';
import { normalizeUrl } from '#book/records/shared/web-address.ts';

/** Where a press on a record's number or address leads on a phone. */
export const wayTo = {
  phone: telOf,
  email: (address: string): string => `mailto:${address}`,
  website: (address: string): string => (/^https?:/i.test(address) ? address : normalizeUrl(address)),
};
