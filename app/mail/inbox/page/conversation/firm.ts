/** What the firm of whoever writes is called, as far as the mail says so. */
import { nameAtSite, writtenAtSite } from '#book/companies/shared/named-by-site.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { partyAddress } from '../../shared/sort-key.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { isOwnDomain } from './identity.ts';

/** The domain of whom a row is with, also where the newest mail is the user's own. */
export const partyDomain = (message: InboxMessage): string => domainOf(partyAddress(message)).toLowerCase();

/** Where a mail may say what its writer's firm is called: the names and signatures. */
const signedIn = (messages: readonly InboxMessage[]): (string | undefined)[] =>
  messages.flatMap(({ from, bodyText, body }) => [from?.replace(/"|<[^>]*>/g, ''), bodyText || body]);

/** What a domain's firm is called by its mail, or else after its site. */
export const firmIn = (messages: readonly InboxMessage[], domain: string): string => nameAtSite(domain, ...signedIn(messages));

/** What the firm of somebody in copy is called by the colleagues who wrote; empty where none did, or none says so. */
export function firmBeside(email: string, messages: readonly InboxMessage[]): string {
  const domain = domainOf(email);
  const isFirm = domain !== '' && !isFreeMail(domain) && !isOwnDomain(domain);
  return isFirm ? writtenAtSite(domain, ...signedIn(messages.filter((message) => partyDomain(message) === domain))) : '';
}
