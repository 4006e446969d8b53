import { route, type Route } from '#core/shared/route.ts';
import type { Done } from '#book/records/shared/record-routes.ts';

export interface Member {
  id: string;
  name: string;
  email: string;
  jobTitle: string;
  company: string;
  /** On the list by the saved view that it was made from, and so not to be taken off by hand. */
  byView?: true;
}
/** Somebody who belongs on a list but is not on file yet. */
export interface Wanted {
  key: string;
  name: string;
  company?: string;
  email?: string;
  jobTitle?: string;
}
export interface ListMembers extends Done {
  members: Member[];
  wanted: Wanted[];
  /** The events that take their people from the list. */
  events: { id: string; name: string; entityType: string }[];
  /** How many of its records are no people, such as accounts. */
  others: number;
  /** How many more of these the saved view that it was made from shows now. */
  othersByView: number;
}
export const listMembers: Route<{ recordId: string }, ListMembers> = route('GET', '/api/lists/members');

export interface MemberChange {
  recordId: string;
  /** The ids of contacts. */
  add?: string[];
  remove?: string[];
  /** The people themselves are untouched. */
  clearAll?: boolean;
  clearWanted?: boolean;
  /** The keys of those to be found no longer. */
  removeWanted?: string[];
}
export const changeMembers: Route<MemberChange, Done> = route('POST', '/api/lists/members');

/** Where a mail to everybody on a list goes, and who gets none, with the reason. */
export const listRecipients: Route<{ recordId: string }, Done & { addresses: string[]; leftOut: { name: string; why: string }[] }> = route(
  'GET',
  '/api/lists/recipients',
);

export interface NearbyContact extends Member {
  city: string;
  state: string;
  /** Whose place it is. */
  src: 'contact' | 'company';
  score: number;
}
export interface Nearby extends Done {
  /** There is no place to search around. */
  noGeo?: boolean;
  city?: string;
  state?: string;
  contacts: NearbyContact[];
}
/** People around a city and state who are not on the list. */
export const nearbyContacts: Route<{ recordId: string; q?: string }, Nearby> = route('GET', '/api/lists/nearby');

export interface MembersFile {
  recordId: string;
  /** The file's bytes. */
  base64: string;
  filename: string;
}
export interface MembersImport extends Done {
  /** People put on the list who were not there. */
  added: number;
  /** People without an address, who are to be found. */
  wanted: number;
  newContacts: number;
  newCompanies: number;
  skipped: number;
  /** Rows beyond those that one file can bring. */
  unread?: number;
}
/** Puts the people of a spreadsheet on a list; who is not on file yet is made, with their company. */
export const importMembers: Route<MembersFile, MembersImport> = route('POST', '/api/lists/members-import');
