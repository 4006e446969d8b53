import type { App } from '#core/server/app.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { _cAddrs, type IndexedMail } from '../shared/inbox-lists.ts';
import type { AnyMail, MailTable } from '../shared/message.ts';
import type { AccountMail } from './door.ts';
import { recipientsOf } from './mail-index/describe.ts';
import { indexKeeper } from './mail-index/keeper.ts';

/** A mail bears the account and the first person that it was filed under when it came; who else it is with, the index knows. */
export function makeAccountMail({ store, use }: App) {
  return async (companyId: string, people: readonly Contact[] = []): Promise<AccountMail> => {
    const [contactId, addresses] = [people.map(({ id }) => id), people.flatMap(_cAddrs)];
    const place = { companyId: companyId ? [companyId] : [], contactId };
    const [synced, sent, index] = await Promise.all([
      store.findAny('email', { ...place, addr: addresses }),
      store.findAny('email_send', { ...place, email: addresses }),
      use(indexKeeper)._mxReadSet(companyId, addresses, contactId),
    ]);
    // What somebody wrote while they were with another account is that one's: it may hold its prices.
    const stamps = new Set([...synced, ...sent].flatMap(({ companyId: at }) => (at && at !== companyId ? [at] : [])));
    const isOnFile = stamps.size > 0 && store.get('company', companyId) !== null;
    const former = new Set(isOnFile ? store.findLiteIds('company', [], [...stamps]).map(({ id }) => id) : []);
    const isTheirs = ({ companyId: at = '' }: Pick<AnyMail, 'companyId'>): boolean => !former.has(at);
    const isOfAccount = ({ acct }: IndexedMail): boolean => companyId !== '' && acct === companyId;
    // To have got a copy is not to have been written to, unless the mail is to nobody else, as one to a list.
    const wasWrittenTo = ({ tbl, id, dir }: IndexedMail): boolean => {
      if (dir !== 'out') return false;
      const mail = store.findLeanIds(tbl, [id])[0];
      const to = mail?.to || (mail && 'bcc' in mail && mail.bcc) || '';
      return recipientsOf({ id, to }).some((address) => addresses.includes(address));
    };
    const others: Record<MailTable, string[]> = { email: [], email_send: [] };
    const known = new Set([...synced, ...sent].map(({ id }) => id));
    await eachInSteps(index?.mails ?? [], (mail) => {
      if (mail.bok && !known.has(mail.id) && (isOfAccount(mail) || wasWrittenTo(mail))) others[mail.tbl].push(mail.id);
    });
    return {
      email: [...synced.filter(isTheirs), ...store.findLeanIds('email', others.email)],
      email_send: [...sent.filter(isTheirs), ...store.findLeanIds('email_send', others.email_send)],
    };
  };
}
