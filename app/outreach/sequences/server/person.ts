import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { addressIndex } from '#book/search/server/door.ts';
import type { App } from '#core/server/app.ts';
import type { Store } from '#core/server/store.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import type { MailPurpose } from '#mail/mailbox/shared/outgoing.ts';
import { isShutOut } from '#team/policy/shared/leaving.ts';
import { asContact } from '../shared/as-contact.ts';
import { _doNotContact } from '../shared/do-not-contact.ts';

/** Whom a queued message goes to: a contact, or somebody who registered for an event and is no contact yet. */
export function personOf({ get }: Pick<Store, 'get'>, id: string): Contact | null {
  const contact = get('contact', id);
  const lead = contact ? null : get('lead', id);
  return lead ? asContact(lead) : contact;
}

/** The other people on file with a person's address: often the same person once more. */
export async function sharingAddress({ store, use }: App, { id, email = '' }: Pick<Contact, 'id' | 'email'>): Promise<(Contact | Lead)[]> {
  const known = email.trim() ? (await use(addressIndex)()).withAddress(email) : [];
  return known.flatMap((one) => (one.type !== 'company' && one.id !== id && store.get(one.type, one.id)) || []);
}

/** Whoever has left where they worked may stand on file once more, where they are now. */
const isGone = ({ status }: Contact | Lead): boolean => comparable(status) === 'inactive';

const optedOut = 'opted out of email';
/** The one reason that another address puts right. */
export const cameBack = 'their email came back';

/**
 * Why nothing may go to an address by itself; empty when it may. Somebody who is not on file as a person can have unsubscribed
 * from a mail too, and an address is dead while the last mail to it came back.
 */
export async function whyNoMail(app: App, address: string): Promise<string> {
  const { store } = app;
  const toKey = comparable(address);
  if (!toKey) return '';
  const people = await sharingAddress(app, { id: '', email: toKey });
  const barred = people.find((person) => hasOptedOut(person) || (_doNotContact(person) && !isGone(person)));
  if (barred) return hasOptedOut(barred) || !/undeliver|bounced/i.test(barred.status ?? '') ? optedOut : cameBack;
  if (people.length && people.every(isGone)) return 'no longer there';

  // Whoever was on file by then bears it on their record, where the user may have mended it since.
  const since = (at: string, those: readonly (Contact | Lead)[]): boolean => those.some(({ createdAt = at }) => createdAt < at);
  const sends = await store.find('email_track', { toKey });
  if (sends.some(({ unsubscribedAt = '' }) => unsubscribedAt && !since(unsubscribedAt, people))) return optedOut;
  const last = sends.toSorted((a, b) => String(b.sentAt ?? '').localeCompare(String(a.sentAt ?? '')))[0];
  const inUse = people.filter(({ id, email }) => store.get('contact', id) && comparable(email) === toKey);
  return last?.bounced && !since(last.bounce?.at || (last.sentAt ?? ''), inUse) ? cameBack : '';
}

/** Why a mail must stay here; empty when it may go. Each way out of the app asks this as a mail leaves. */
export async function whyHeld(app: App, { purpose, to }: { purpose: MailPurpose; to: string | readonly string[] }): Promise<string> {
  if (purpose !== 'outreach') return '';
  if (isShutOut(app.loadConfig())) return 'your organization has locked this app';
  for (const { email } of _emailHeaderAddrs([to].flat().join(','))) {
    const why = await whyNoMail(app, email);
    if (why) return why;
  }
  return '';
}

/** Whether a person must never be mailed, by their own record or by another with their address. */
export async function isBarred(app: App, person: Contact): Promise<boolean> {
  return _doNotContact(person) || (await sharingAddress(app, person)).some(hasOptedOut);
}
