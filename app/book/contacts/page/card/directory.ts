import type { Sequence } from '#outreach/sequences/shared/sequence.ts';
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

export function fillDirectory(members: readonly Member[]): void {
  for (const email of Object.keys(_entityContactObjs)) delete _entityContactObjs[email];
  for (const { name, entityId, record } of members) {
    if (!record?.email) continue;
    const { email, firstName = '', lastName = '', jobTitle, title = '', companyId = '', company = '', url = '' } = record;
    _entityContactObjs[email] = {
      email,
      firstName,
      lastName,
      name: name || record.name || '',
      id: record.id || entityId,
      jobTitle: jobTitle || title,
      companyId,
      company,
      url,
    };
  }
}
