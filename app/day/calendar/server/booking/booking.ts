/** What a visitor booked, as the cloud hands it over. */
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { Person } from '../invite/calendar-text.ts';
import { hostOf } from './page.ts';

const mostGuests = 10;

/** What a visitor sent, as far as it holds: names and addresses come from outside. */
export interface Booking {
  key: string;
  at: string;
  start: number;
  name: string;
  email: string;
  note: string;
  zone: string;
  ref: string;
  guests: Person[];
}

/** What the visitor's own calendar calls the meeting. */
export function titleForVisitor(app: App, visitor: string): string {
  const { name, org } = hostOf(app.loadConfig());
  return `${name || 'Your meeting'}${org && ` (${org})`} and ${visitor}`;
}

const line = (text = '', most = 120): string => text.replace(/\s+/g, ' ').trim().slice(0, most);

/** People who came here by a link in a mail give no name: most are known. */
export function bookingOf(
  { at, fields = {}, name = '' }: Act,
  nameAt: (email: string) => string,
  mine: readonly string[],
): Booking | undefined {
  const email = typedAddress(line(fields['email'], 200)).toLowerCase();
  if (!isFullAddress(email) || Number.isNaN(Date.parse(at))) return undefined;
  const guests = (fields['guests'] ?? '').split(',').map((guest) => guest.trim().toLowerCase());
  const start = Date.parse(fields['slot'] ?? '');
  // Many firms' address books have "Berg, Anna", and so has the link in a mail to her.
  const { first, last } = splitName(line(fields['name'] || name));
  const given = `${first} ${last}`.trim();
  return {
    key: createHash('sha256').update(`${at}|${email}|${fields['slot']}`).digest('hex').slice(0, 20),
    at,
    start,
    email,
    // The name goes out in mails to whatever address was given, so it carries no link there.
    name: /@|:\/\/|www\./i.test(given) ? nameAt(email) : given || nameAt(email),
    note: (fields['note'] ?? '').trim().slice(0, 2000),
    zone: line(fields['tz'], 60),
    ref: line(fields['ref'], 40),
    guests: [...new Set(guests)]
      // Whoever had themselves in copy of the mail that offered the times is the host, and no guest.
      .filter((guest) => guest !== email && !mine.includes(guest) && isFullAddress(guest))
      .slice(0, mostGuests)
      .map((guest) => ({ email: guest, name: nameAt(guest) })),
  };
}

export const isBooking = ({ kind, formTitle }: Act): boolean => kind === 'form' && formTitle === 'booking';
