import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { notes } from '#book/notes/server/door.ts';
import { fieldFormats } from '#book/records/server/door.ts';
import { statusEffects } from '#outreach/sequences/server/door.ts';
import { contactById, updateContact, updateStatus } from '../shared/contact-routes.ts';
import type { Contact } from '../shared/contact.ts';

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
      const stored = id ? store.get('contact', id) : null;
      if (!stored) return { ok: false, error: 'This contact is not on file any more.' };
      const read = use(fieldFormats).readTyped('contact', updates, stored);
      if (typeof read === 'string') return { ok: false, error: read };
      await store.patch('contact', stored.id, { ...inOneField(read, stored), id: stored.id });
      return { ok: true };
    },
  ),
  answer(contactById, { contactId: z.string() }, ({ contactId }, { store }) => {
    const contact = store.get('contact', contactId);
    return { ok: true, ...(contact && { contact }) };
  }),
  answer(updateStatus, { email: z.string(), status: z.string(), contactId: text }, async ({ email, status, contactId }, { store, use }) => {
    const id = contactId || (email && use(notes).getContactIdByEmail(email));
    const before = id ? store.get('contact', id) : null;
    if (!before) return { ok: true, updated: 0, cancelled: 0 };
    await store.patch('contact', before.id, { status });
    const said = status === 'opt-out' ? 'Marked as opt-out' : before.status?.toLowerCase() === 'opt-out' && 'Opt-out removed';
    if (said) await use(notes).addNoteToEntity('contact', before.id, { text: said, kind: 'status', system: true });
    const { cancelled } = await use(statusEffects).after(before.id);
    return { ok: true, updated: 1, cancelled };
  }),
];
