import type { Store } from '#core/server/store.ts';
import type { Email, EmailSend } from '#mail/shared/message.ts';
import { _mailHappened, otherAddress } from '#mail/shared/message.ts';
import type { Activity } from '#notes/shared/activity.ts';
import type { Contact } from '../shared/contact.ts';

type Touch = readonly [who: string | undefined, when: string | undefined];

function ofMail(mail: Email & EmailSend): Touch[] {
  const when = mail.sentAt || mail.date;
  return [[mail.contactId, when], [(mail.email || mail.addr || otherAddress(mail)).toLowerCase(), when]];
}

function ofActivity({ status, contactId, contactIds = [], completedAt, meetingStart, date }: Activity): Touch[] {
  if (status === 'open' || status === 'cancelled') return [];
  return [contactId, ...contactIds].map((who) => [who, meetingStart || completedAt || date]);
}

/** Tells when the user and a person of an account last wrote, called or met. */
export async function lastTouches(store: Store, companyId: string): Promise<(contact: Contact) => string | undefined> {
  const [sent, synced, activities] = await Promise.all([
    store.find('email_send', { companyId }),
    store.find('email', { companyId }),
    store.find('activity', { companyId }),
  ]);
  const latest = new Map<string, string>();
  for (const [who, when] of [...[...sent.filter(_mailHappened), ...synced].flatMap(ofMail), ...activities.flatMap(ofActivity)]) {
    if (who && when && when > (latest.get(who) ?? '')) latest.set(who, when);
  }
  return ({ id, email = '', lastContactedAt = '' }) => {
    const found = [latest.get(id), latest.get(email.toLowerCase()), lastContactedAt].reduce<string>((last, next = '') => (next > last ? next : last), '');
    return found || undefined;
  };
}
