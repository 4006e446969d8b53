import type { Contact } from '#book/contacts/shared/contact.ts';
import { notes } from '#book/notes/server/door.ts';
import { addressIndex } from '#book/search/server/door.ts';
import type { App } from '#core/server/app.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { statusEffects } from '#outreach/sequences/server/door.ts';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';

export interface Person {
  type: 'contact' | 'lead';
  rec: Pick<Contact, 'id' | 'email' | 'status' | 'firstName'>;
}

/** The contact with an address; empty where there is none. */
export async function contactAt({ use }: App, address: string): Promise<string> {
  const known = address ? (await use(addressIndex)()).withAddress(address) : [];
  return known.find(({ type }) => type === 'contact')?.id ?? '';
}

/** Everybody on file with an address, contacts first; before them whom `personId` names, a contact or a lead. */
export async function peopleAt({ store, use }: App, address: string, personId = ''): Promise<Person[]> {
  const known = address ? (await use(addressIndex)()).withAddress(address).filter(({ id }) => id !== personId) : [];
  const named = (['contact', 'lead'] as const).map((type) => ({ type, id: personId }));
  return [...named, ...known].flatMap(({ type, id }) => {
    const rec = type !== 'company' && store.get(type, id);
    return rec ? { type, rec } : [];
  });
}

/** The status cancels what waits for them. `how` ends the note on their record. */
export async function optOut(app: App, people: readonly Person[], how: string): Promise<void> {
  for (const { type, rec } of people.filter((person) => !hasOptedOut(person.rec))) {
    // The status of an event's guest tells whether they have a seat.
    const said = type === 'lead' && app.store.get(type, rec.id)?.eventId ? { unsubscribed: true } : { status: 'opt-out' };
    const changed = await app.store.patch(type, rec.id, said, { actor: 'system', reason: 'unsubscribed' });
    await app.use(statusEffects).after(rec.id);
    await app.use(notes).addNoteToEntity(type, rec.id, { text: `Unsubscribed ${how}`, kind: 'unsubscribe', system: true });
    await app.use(rules)._autoEvalEvent('email.unsubscribed', { type, rec: changed ?? rec });
  }
}
