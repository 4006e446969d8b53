import { firstText } from '#book/records/shared/first-text.ts';
import type { Contact } from './contact.ts';

/** The app's own field first, then the spellings that imports and older versions use. */
const sequenceFields = ['currentSequence', 'Sequence', 'sequence'];
/** The sequence that a person is in. */
export const sequenceOf = (contact: object): string => firstText(contact, ...sequenceFields);
/** What takes a contact out of their sequence; nothing for one who is in none. */
export function outOfSequence(contact: object): Partial<Contact> | undefined {
  return sequenceOf(contact) ? Object.fromEntries(sequenceFields.map((field) => [field, ''])) : undefined;
}
export const statusOf = (contact: object): string => firstText(contact, 'status').toLowerCase();
export const isCallBooked = (contact: object): boolean => firstText(contact, 'callBooked').toLowerCase() === 'yes';

/** Where outreach to people stands: each group's label, and who is in it. */
export const outreachGroups: ReadonlyMap<string, (contact: object) => boolean> = new Map<string, (contact: object) => boolean>([
  ['In sequence', (contact) => sequenceOf(contact) !== '' && !['stopped', 'opt-out', 'remove'].includes(statusOf(contact))],
  ['Replied', (contact) => statusOf(contact) === 'replied'],
  ['Call booked', isCallBooked],
  ['Stopped/out', (contact) => ['stopped', 'opt-out', 'remove', 'paused'].includes(statusOf(contact))],
  ['Not emailed', (contact) => !firstText(contact, 'lastEmailed', 'lastContactedAt')],
]);

/** A person with the last time in touch that their mails and meetings show. */
export function inTouch(contact: Contact, lastAt: string | undefined): Contact {
  return lastAt ? { ...contact, lastContactedAt: lastAt } : contact;
}
