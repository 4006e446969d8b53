import { route, type Route } from '#core/shared/route.ts';
import type { Note } from './note.ts';

/** The stored fields of the company at a domain or the contact at an address, with `notes` when it has any. */
export const contactData: Route<{ domain?: string; email?: string }, { [field: string]: unknown; notes?: Note[] }> = route(
  'GET',
  '/api/contact-data',
);
/**
 * Merges fields into that record; a contact that is not on file is made. A `notes` list takes the place of the stored
 * one, so of two writers the later wins: a screen adds and deletes single notes instead.
 */
export const saveContactData: Route<
  { type: 'company' | 'contact'; key: string; fields: { [field: string]: unknown } },
  { ok: true; entityId: string }
> = route('POST', '/api/contact-data');

/** The notes filed on one record; with `people`, those on the contacts of that account, each with its person's name. */
export const recordNotes: Route<{ id: string; people?: 1 }, { ok: true; notes: Note[] }> = route('GET', '/api/record-notes');
