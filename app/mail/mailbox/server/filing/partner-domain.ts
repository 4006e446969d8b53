import { getDomain } from 'tldts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { isFirms, isFreeMail } from '../../shared/free-mail.ts';
import type { AnyMail } from '../../shared/message.ts';
import type { MailContext } from './context.ts';

// A partner writes about many accounts, so its domain tells nothing of whose a mail is: who else is on the mail does.

/** A domain, then the registrable one that it stands under. */
export function domainsOf(addressOrDomain: string): string[] {
  const domain = addressOrDomain.slice(addressOrDomain.lastIndexOf('@') + 1).toLowerCase();
  return [...new Set([domain, getDomain(domain, { allowPrivateDomains: true }) ?? domain])];
}

/** The ids of partners by the domain of their site; the first keeps one that two share. */
export function partnerDomains(partners: readonly { id: string }[]): Map<string, string> {
  const domains = new Map<string, string>();
  for (const partner of partners) {
    const site = ownDomain(firstText(partner, 'url', 'companyUrl', 'website', 'domain'));
    if (!firstText(partner, 'deletedAt') && isFirms(site) && !domains.has(site)) domains.set(site, partner.id);
  }
  return domains;
}

/** The partner at whose domain, or below it, an address or a domain is; empty when there is none. */
export function partnerAt(addressOrDomain: string, { partnerDoms }: Pick<MailContext, 'partnerDoms'>): string {
  return (
    domainsOf(addressOrDomain)
      .map((domain) => partnerDoms.get(domain))
      .find(Boolean) ?? ''
  );
}

/** The one customer among some people; empty when there is none, or several. */
function aboutCompany(addresses: readonly string[], context: MailContext): string {
  const { ownDoms, ctByEmail, ctByAltEmail, maps } = context;
  const isCustomer = (id: unknown): id is string => maps.byId.get(String(id))?.isPartner === false;
  const found = new Set<string>();
  for (const address of addresses) {
    const domains = domainsOf(address);
    if (domains.some((domain) => isFreeMail(domain) || ownDoms.has(domain)) || partnerAt(address, context)) continue;
    const contact = ctByEmail.get(address) ?? ctByAltEmail.get(address);
    // A partner's own person stands for no customer, whichever of their addresses is on the mail.
    const isPartners = partnerAt(String(contact?.email ?? ''), context) !== '';
    const company = [!isPartners && contact?.companyId, ...domains.map((domain) => maps.domainMap.get(domain))].find(isCustomer);
    if (company) found.add(company);
  }
  return found.size === 1 ? [...found][0]! : '';
}

/** The customer that a mail with a partner on it is about; empty for any other mail, and where that can't be told. */
export function aboutFor({ from, fromAddr, addr, to, cc, contactEmail }: AnyMail, context: MailContext): string {
  if (!context.partnerDoms.size) return '';
  const addresses = [from, fromAddr, addr, to, cc, contactEmail].flatMap(_emailHeaderAddrs).map(({ email }) => email);
  return addresses.some((address) => partnerAt(address, context)) ? aboutCompany(addresses, context) : '';
}
