import { telOf } from '#book/records/shared/phone-number.ts';
import { normalizeUrl } from '#book/records/shared/web-address.ts';

/** Where a press on a record's number or address leads on a phone. */
export const wayTo: Record<'phone' | 'email' | 'website', (written: string) => string> = {
  phone: telOf,
  email: (address) => `mailto:${address}`,
  website: (address) => (/^https?:/i.test(address) ? address : normalizeUrl(address)),
};
