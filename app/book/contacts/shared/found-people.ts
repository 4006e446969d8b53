import type { AnyRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Duplicate } from '#book/records/shared/review-routes.ts';

/** A person whom a note names: on file already, and waiting for the user's word. */
export interface FoundPerson {
  entityType: 'contact';
  entityId: string;
  record: AnyRecord;
  duplicates: Duplicate[];
}
export interface NoteScan {
  text: string;
  /** The account that the note is about, or the person who has none; empty for neither. */
  companyId: string;
  /** Its web domain, where it is known. */
  domain: string;
  /** The type of the record that the note belongs to. */
  entityType: string;
}
/** Has an AI read who is named in a note, and puts those on file who are not on the account yet. */
export const extractContacts: Route<NoteScan, { ok: true; staged: FoundPerson[] }> = route('POST', '/api/extract-contacts');

export interface FoundExecutives {
  ok: true;
  staged: FoundPerson[];
  webSearchUsed: boolean;
  /** The AI provider can't search the web, or that is off. */
  searchUnavailable: boolean;
  /** Who was found and is on the account already. */
  skipped: number;
}
/** Has an AI look for those who lead an account, and puts each on file for the user's review. */
export const findExecutives: Route<{ companyId: string }, FoundExecutives> = route('POST', '/api/company/find-executives');
