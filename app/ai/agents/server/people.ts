import type { App } from '#core/server/app.ts';
import { notes } from '#book/notes/server/door.ts';
import { greetedAs } from '#book/contacts/shared/called-name.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import type { Recipient } from '../shared/proposal.ts';

/** Whom a mail may go to, of people given by address, by contact id or in part; each once, and nobody who opted out. */
export function people(app: App, items: readonly (string | Partial<Recipient>)[]): { ok: Recipient[]; optedOut: number } {
  const taken = new Set<string>();
  const found = { ok: [] as Recipient[], optedOut: 0 };
  for (const item of items) {
    const given = typeof item !== 'string' ? item : item.indexOf('@') > 0 ? { email: item } : { contactId: item };
    const id = given.contactId || (given.email && app.use(notes).getContactIdByEmail(given.email));
    const contact = id ? app.store.get('contact', id) : null;
    const email = (given.email || contact?.email || '').trim().toLowerCase();
    if (!email || taken.has(email)) continue;
    taken.add(email);
    if (contact && _doNotContact({ ...contact })) {
      found.optedOut += 1;
      continue;
    }
    const name = contact?.name || personName(contact ?? {}) || given.name || '';
    found.ok.push({ email, contactId: contact?.id ?? '', name, firstName: greetedAs(contact ?? {}) || given.firstName || '' });
  }
  return found;
}
