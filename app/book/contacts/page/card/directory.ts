import type { Sequence } from '#outreach/sequences/shared/sequence.ts';
import type { Contact } from '../../shared/contact.ts';
import type { Member } from '../../shared/people-routes.ts';

/** A person of the open record, as the composer addresses them. Every field is text, empty when it is not known. */
export interface DirectoryEntry {
  email: string;
  firstName: string;
  lastName: string;
  name: string;
  id: string;
  jobTitle: string;
  companyId: string;
  company: string;
  url: string;
}

/** The people of the open record by their address; others add to it and never remove. */
export const _entityContactObjs: { [email: string]: DirectoryEntry } = {};
export let _entitySeqCache: readonly Sequence[] = [];

export function keepSequences(sequences: readonly Sequence[]): void {
  _entitySeqCache = sequences;
}

function entryOf(contact: Contact, address: string): DirectoryEntry {
  const { id, firstName = '', lastName = '', name, jobTitle, title = '', companyId = '', company = '', url = '' } = contact;
  return {
    email: address,
    firstName,
    lastName,
    name: name || `${firstName} ${lastName}`.trim(),
    id,
    jobTitle: jobTitle || title,
    companyId,
    company,
    url,
  };
}

export function fillDirectory(members: readonly Member[]): void {
  for (const email of Object.keys(_entityContactObjs)) delete _entityContactObjs[email];
  for (const { name, entityId, record } of members)
    if (record?.email)
      _entityContactObjs[record.email] = entryOf({ ...record, id: record.id || entityId, name: name || record.name || '' }, record.email);
}

/** Gives the address of each who has one, the likeliest where none is in use yet. */
export function addToDirectory(contacts: readonly Contact[]): string[] {
  return contacts.flatMap((contact) => {
    const address = contact.email || contact.emailCandidates?.[0]?.address;
    if (!address) return [];
    _entityContactObjs[address] = entryOf(contact, address);
    return address;
  });
}
