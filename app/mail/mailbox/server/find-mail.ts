import type { Store } from '#core/server/store.ts';
import type { AnyMail, MailTable } from '../shared/message.ts';

export interface StoredMail {
  table: MailTable;
  mail: AnyMail;
}

/** A mail by its id, whichever of the two tables holds it. */
export function findMail(store: Pick<Store, 'get'>, id: string): StoredMail | undefined {
  const synced = store.get('email', id);
  const mail = synced ?? store.get('email_send', id);
  return mail ? { table: synced ? 'email' : 'email_send', mail } : undefined;
}
