import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { nameIndex } from '#book/search/server/door.ts';
import { hasOptedOut, isOptedOut, optOutFlags } from '../shared/contact-status.ts';
import type { Contact } from '../shared/contact.ts';

/** What takes every "no mail" off a record, whichever field says so. */
export function withoutOptOut(person: object): Partial<Contact> {
  const flags = optOutFlags.flatMap((flag) => (flag in person ? [[flag, undefined]] : []));
  const { status } = person as Pick<Contact, 'status'>;
  return { ...(isOptedOut(status) && { status: '' }), ...Object.fromEntries(flags) };
}

/**
 * One record that says "no mail" holds it back from its address. So once the user, here or at a colleague's, allows a person again,
 * the same one on file once more, as the guest of an event say, is free as well.
 */
export async function allowElsewhere({ store, use }: App, { action, table, record, previous, actor }: Write): Promise<void> {
  const isMeant = table === 'contact' || (table === 'lead' && actor === 'privacy');
  if (!isMeant || action !== 'update' || !hasOptedOut(previous ?? {}) || hasOptedOut(record)) return;
  const { email = '' } = record as Pick<Contact, 'email'>;
  for (const { type, id } of email.trim() ? (await use(nameIndex)()).withAddress(email) : []) {
    const person = type !== 'company' && id !== record.id ? store.get(type, id) : null;
    if (person && hasOptedOut(person)) await store.patch(type, id, withoutOptOut(person), { actor, reason: 'allowed again' });
  }
}
