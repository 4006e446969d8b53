import { _domainBrand } from '#core/shared/domain.ts';
import { newId } from '#core/shared/records.ts';
import type { Store } from '#core/server/store.ts';
import { _domainFromEmail } from '../../shared/domain-from-email.ts';
import { isFreeMail } from '../../shared/free-mail.ts';
import type { Email } from '../../shared/message.ts';
import { noAnswerAddress } from '../../shared/no-answer.ts';
import { zvSystemDomain } from '../../shared/system-mail.ts';
import { accountOfColleagues } from '../filing/colleagues.ts';
import type { MailContext } from '../filing/context.ts';

/** The account of the firm of a person who wrote for the first time, which is made where there is none; empty for mail that no firm's person wrote. */
export async function accountForSender(store: Store, mail: Email, context: MailContext): Promise<string> {
  const { dom, brand } = _domainBrand(_domainFromEmail(mail.addr));
  const isPerson = !mail.mailClass && !noAnswerAddress(mail.addr ?? '');
  if (!dom.includes('.') || !isPerson || context.ownDoms.has(dom) || isFreeMail(dom) || zvSystemDomain(dom)) return '';
  const known = await accountOfColleagues(dom, context);
  if (known) return known;
  const id = newId('Comp-', 8);
  await store.put('company', { id, companyName: brand, companyUrl: dom, _namedBySite: true, source: 'inbox_auto' }, { actor: 'import' });
  return id;
}
