import { on } from '#core/page/handlers.ts';
import type { CardContext } from '#core/page/sections.ts';
import { personName } from '#book/records/shared/record-name.ts';
import type { Sequence } from '#outreach/sequences/shared/sequence.ts';
import { firstText } from '#book/records/shared/first-text.ts';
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

interface Directory {
  [email: string]: DirectoryEntry;
}
/** Those of the latest records, for a page is read before it opens. */
const directories = new Map<string, Directory>();
const mostKept = 20;

function keep(key: string, directory: Directory): Directory {
  directories.delete(key);
  directories.set(key, directory);
  const [oldest = ''] = directories.keys();
  if (directories.size > mostKept) directories.delete(oldest);
  return directory;
}

/**
 * The people of the open record by their address, or those of its account where it shows none of its own; never those of
 * the record before. Others add to it and never remove.
 */
export function openDirectory(): Directory {
  const { type = '', id = '', record = {} } = on._entityDetailState ?? {};
  const [own, companyId, partnerId] = [`${type}:${id}`, firstText(record, 'companyId'), firstText(record, 'partnerId')];
  const account = companyId ? `company:${companyId}` : partnerId && `partner:${partnerId}`;
  const key = directories.has(own) || !account ? own : account;
  return directories.get(key) ?? keep(key, {});
}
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
    name: name || personName(contact),
    id,
    jobTitle: jobTitle || title,
    companyId,
    company,
    url,
  };
}

export function fillDirectory({ type, id }: Pick<CardContext, 'type' | 'id'>, members: readonly Member[]): void {
  const directory = keep(`${type}:${id}`, {});
  for (const { name, entityId, record } of members)
    if (record?.email)
      directory[record.email] = entryOf({ ...record, id: record.id || entityId, name: name || record.name || '' }, record.email);
}

/** Gives the address of each who has one, the likeliest where none is in use yet. */
export function addToDirectory(contacts: readonly Contact[]): string[] {
  const directory = openDirectory();
  return contacts.flatMap((contact) => {
    const address = contact.email || contact.emailCandidates?.[0]?.address;
    if (!address) return [];
    directory[address] = entryOf(contact, address);
    return address;
  });
}
