import type { App } from '#core/server/app.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { _cAddrs } from '../shared/inbox-lists.ts';
import type { Email, EmailSend } from '../shared/message.ts';
import type { AccountMail } from './door.ts';
import { indexKeeper } from './mail-index/keeper.ts';

const without = <Mail extends { id: string }>(ids: readonly string[], known: readonly Mail[]): string[] => {
  const held = new Set(known.map(({ id }) => id));
  return ids.filter((id) => !held.has(id));
};

/** A mail bears the account that it was filed under when it came; whose an older one is, the index knows. */
export function makeAccountMail({ store, use }: App) {
  return async (companyId: string, people: readonly Contact[] = []): Promise<AccountMail> => {
    const [contactId, addresses] = [people.map(({ id }) => id), people.flatMap(_cAddrs)];
    const place = { companyId: companyId ? [companyId] : [], contactId };
    const [synced, sent, index] = await Promise.all([
      store.findAny('email', { ...place, addr: addresses }),
      store.findAny('email_send', { ...place, email: addresses }),
      companyId ? use(indexKeeper)._mxReadSet(companyId, addresses, contactId) : null,
    ]);
    const older = index?.mails.filter(({ bok, acct }) => bok && acct === companyId) ?? [];
    const idsIn = (table: 'email' | 'email_send'): string[] => older.flatMap(({ tbl, id }) => (tbl === table ? id : []));
    const email: Email[] = [...synced, ...store.findLeanIds('email', without(idsIn('email'), synced))];
    const email_send: EmailSend[] = [...sent, ...store.findLeanIds('email_send', without(idsIn('email_send'), sent))];
    return { email, email_send };
  };
}
