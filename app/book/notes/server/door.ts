import { service, type Service } from '#core/server/feature.ts';
import type { Company } from '#book/companies/shared/company.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Activity } from '../shared/activity.ts';
import type { Note } from '../shared/note.ts';
import type { ParsedNote } from '../shared/parse/parse-note.ts';

/** What an account id names: companies and partners stand in the same fields. */
export interface Home {
  type: 'company' | 'partner';
  id: string;
  name: string;
}

export { activitiesWith, notElsewhere, notesOn } from './with-people.ts';

export interface Notes {
  /** Files a note on a record and on the account it belongs to; null when that failed, which is logged and never thrown. */
  addNoteToEntity(entityType: string, entityId: string, note: Partial<Note>): Promise<Note | null>;
  /** Files an activity on a record, under the same rules. */
  addActivityToEntity(entityType: string, entityId: string, activity: Partial<Activity>): Promise<Activity | null>;
  /** Does what a person's new note implies: a task for a promise to follow up, people tagged on a deal joined to it. Never fails. */
  followNote(note: Note): Promise<void>;
  /** Whom a note is about, and what it asks for. */
  readNote(text: string): Promise<ParsedNote>;
  /** The record that a note about an account is filed on. */
  homeOf(accountId: string): Home | null;

  getContactIdByEmail(email: string): string | null;
  getCompanyIdByDomain(domain: string): Promise<string | null>;
  /** A company by its domain or its name, a contact by its e-mail. */
  _findEntityForKey(type: string, key: string): Promise<Company | Contact | null>;
  /** Makes a record's notes the ones given; notes that were written elsewhere than in the notes pane stay. */
  _syncEntityNotes(entityType: string, entityId: string, incomingNotes: readonly unknown[]): Promise<void>;
}
export const notes: Service<Notes> = service('notes');
