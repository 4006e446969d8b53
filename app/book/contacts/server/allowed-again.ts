import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { allowedAt, hasOptedOut, isOptedOut, optOutFlags } from '../shared/contact-status.ts';
import type { Contact } from '../shared/contact.ts';

/** What takes every "no mail" off a record, whichever field says so. */
export function withoutOptOut(person: object): Partial<Contact> {
  const flags = optOutFlags.flatMap((flag) => (flag in person ? [[flag, undefined]] : []));
  const { status } = person as Pick<Contact, 'status'>;
  return { ...(isOptedOut(status) && { status: '' }), ...Object.fromEntries(flags) };
}

/**
 * One record that says "no mail" holds it back from its address. So once the user, here or at a colleague's, allows a person again,
 * the same one on file once more, as the guest of an event say, is free as well. One that was changed since may have said "no" since.
 */
export async function allowElsewhere({ store, use, now }: App, write: Write): Promise<void> {
  const { action, table, record, previous, actor, times } = write;
  const isMeant = table === 'contact' || (table === 'lead' && actor === 'privacy');
  if (!isMeant || action !== 'update' || !hasOptedOut(previous ?? {}) || hasOptedOut(record)) return;
  const { email = '' } = record as Pick<Contact, 'email'>;
  const at = new Date(allowedAt(times, now())).toISOString();
  for (const { type, id } of email.trim() ? (await use(addressIndex)()).withAddress(email) : []) {
    const person = type !== 'company' && id !== record.id ? store.get(type, id) : null;
    const isLater = times && String(person?.updatedAt ?? '') > at;
    if (person && !isLater && hasOptedOut(person)) await store.patch(type, id, withoutOptOut(person), { actor, reason: 'allowed again' });
  }
}
