import { firstText } from '#book/records/shared/first-text.ts';
import { optedOutElsewhere, hasOptedOut, optOutFlags } from './contact-status.ts';
import { sequenceOf } from './outreach.ts';

/** The fields that tell where outreach to a person stands. */
export const outreachFields: readonly string[] = [
  'status',
  'callBooked',
  'call_booked',
  'currentSequence',
  'Sequence',
  'sequence',
  ...optOutFlags,
];

type NameOf = (sequenceId: string) => string | undefined;
/** Whether all steps that wait for a person are held. */
type IsHeld = (contactId: string) => boolean;

export function hasBooked(contact: object): boolean {
  return /^(yes|true|1)$/i.test(firstText(contact, 'call_booked', 'callBooked'));
}

/** What the sequence is called that a person's record names by its id. */
export function sequenceName(contact: object, nameOf: NameOf): string {
  const reference = sequenceOf(contact);
  return nameOf(reference) || reference;
}

/** Where a person stands whose status doesn't tell. */
export function standing(contact: { id: string }, nameOf: NameOf, isHeld: IsHeld): string {
  // Lists and other systems say so in fields of their own; here it is the status that the app gives.
  if (hasOptedOut(contact)) return 'opt-out';
  if (hasBooked(contact)) return 'Call booked';
  const sequence = sequenceName(contact, nameOf);
  if (sequence && isHeld(contact.id)) return `Paused: ${sequence}`;
  return sequence ? `Active: ${sequence}` : 'Not enrolled';
}

/** What the columns of outreach show beside what is stored in them: a filter finds people by either. */
export function outreachWords(nameOf: NameOf, isHeld: IsHeld): { [field: string]: (contact: { id: string }) => string } {
  return {
    status: (contact) => (firstText(contact, 'status') && !optedOutElsewhere(contact) ? '' : standing(contact, nameOf, isHeld)),
    currentSequence: (contact) => sequenceName(contact, nameOf),
  };
}
