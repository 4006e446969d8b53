import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { notes } from '#book/notes/server/door.ts';
import { fieldFormats, heirs } from '#book/records/server/door.ts';
import { contactById, updateContact } from '../shared/contact-routes.ts';
import type { Contact } from '../shared/contact.ts';
import { isGuessed } from '../shared/guessed-address.ts';

/** The keys under which a person's LinkedIn page may stand. They are one field: what one is set to holds for all. */
const linkedInKeys = ['linkedinProfile', 'linkedIn', 'linkedin_url', 'linkedinUrl'];

function inOneField(updates: { readonly [field: string]: unknown }, stored: Contact): Partial<Contact> {
  const sent = linkedInKeys.find((key) => key in updates);
  if (!sent) return updates;
  const held = linkedInKeys.filter((key) => key === sent || key === 'linkedIn' || key in stored);
  return { ...updates, ...Object.fromEntries(held.map((key) => [key, updates[sent]])) };
}

const text = z.string().optional();

export const answerContacts: Answered[] = [
  answer(
    updateContact,
    { contactId: text, email: text, updates: z.record(z.string(), z.unknown()) },
    async ({ contactId, email, updates }, { store, use }) => {
      const id = contactId || (email && use(notes).getContactIdByEmail(email));
      // The form may have stood open while the person was merged with another record.
      const stored = id ? (store.get('contact', id) ?? store.get('contact', use(heirs)(id))) : null;
      if (!stored) return { ok: false, error: 'This contact is not on file any more.' };
      const read = use(fieldFormats).readTyped('contact', updates, stored);
      if (typeof read === 'string') return { ok: false, error: read };
      const saved = await store.patch('contact', stored.id, { ...inOneField(read, stored), id: stored.id });
      // One guess in another's place is marked anew.
      const { emailIsGuess, emailGuessed }: Partial<Contact> = read;
      if (saved && isGuessed({ emailIsGuess, emailGuessed }) && !isGuessed(saved))
        await store.patch('contact', stored.id, { emailIsGuess, emailGuessed });
      return { ok: true };
    },
  ),
  answer(contactById, { contactId: z.string() }, ({ contactId }, { store }) => {
    const contact = store.get('contact', contactId);
    return { ok: true, ...(contact && { contact }) };
  }),
];
