import { _domainBrand } from '#core/shared/domain.ts';
import { newId } from '#core/shared/records.ts';
import type { Store } from '#core/server/store.ts';
import { nameAtSite } from '#book/companies/shared/named-by-site.ts';
import { _domainFromEmail } from '../../shared/domain-from-email.ts';
import { isFreeMail } from '../../shared/free-mail.ts';
import type { Email } from '../../shared/message.ts';
import { noAnswerAddress, nobodyAnswers } from '../../shared/no-answer.ts';
import { zvSystemDomain } from '../../shared/system-mail.ts';
import { isSiteAddress } from './form-mail.ts';
import { accountOfColleagues, peopleByDomain } from '../filing/colleagues.ts';
import type { MailContext } from '../filing/context.ts';

/**
 * Finds the account of the firm of a person who wrote for the first time, which is made where there is none and `mayMake` says
 * so; empty for mail that no firm's person wrote.
 */
export function senderAccounts(store: Store, mayMake: boolean): (mail: Email, context: MailContext) => Promise<string> {
  // Gathered once a sync: a first one may bring thousands of new firms.
  let people: ReturnType<typeof peopleByDomain> | undefined;
  return async (mail, context) => {
    const { dom } = _domainBrand(_domainFromEmail(mail.addr));
    // The maker of a website is no customer because its service passes on what a visitor wrote.
    const passesOn = mail.replyTo && _domainBrand(_domainFromEmail(mail.replyTo)).dom !== dom;
    const isPerson = !mail.mailClass && !(passesOn ? isSiteAddress : noAnswerAddress)(mail.addr ?? '');
    if (!dom.includes('.') || !isPerson || context.ownDoms.has(dom) || isFreeMail(dom) || zvSystemDomain(dom)) return '';
    const peopleAt = await (people ??= peopleByDomain(context.ctByEmail));
    const account = await accountOfColleagues(dom, { ...context, ctByEmail: peopleAt(dom) });
    // Whose machine sends a receipt is the seller's own supplier.
    if (account || !mayMake || nobodyAnswers(mail)) return account;
    const id = newId('Comp-', 8);
    const companyName = nameAtSite(dom, mail.fromName, mail.from, mail.body);
    await store.put('company', { id, companyName, companyUrl: dom, _namedBySite: true, source: 'inbox_auto' }, { actor: 'import' });
    return id;
  };
}
