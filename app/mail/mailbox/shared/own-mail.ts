import type { Config } from '#core/shared/config.ts';
import { _domainFromEmail } from './domain-from-email.ts';
import { isFreeMail } from './free-mail.ts';
import { ZV_SYSTEM_DOMAINS } from './system-mail.ts';

export interface MailIdentity {
  /** Every address the user has, in lower case. */
  emails: string[];
  /** Their domains, but for the free providers', where other people have addresses too. */
  domains: string[];
}

const distinct = (texts: string[]): string[] => [...new Set(texts)];

export function _ownMailIdentity(config: Config): MailIdentity {
  const { userEmail, gmailEmail, allowedSendFrom, outlookOAuth, extraInboxes } = config;
  const given = [userEmail, gmailEmail, allowedSendFrom, outlookOAuth?.account, ...(extraInboxes ?? []).map(({ email }) => email)];
  const addresses = given.flatMap((text) =>
    String(text ?? '')
      .toLowerCase()
      .split(','),
  );
  const emails = distinct(addresses.map((address) => address.trim()).filter((address) => address.indexOf('@') > 0));
  return { emails, domains: distinct(emails.map(_domainFromEmail).filter((domain) => domain && !isFreeMail(domain))) };
}

/** Whether an address is a colleague's, or the user's own: what such a one writes to a customer is no answer of theirs. */
export function isOfOwnFirm({ emails, domains }: MailIdentity, address: string): boolean {
  return emails.includes(address.toLowerCase()) || domains.includes(_domainFromEmail(address));
}

/** Whose mail is never a customer's: the user's own domains, free providers included, and those of the app's services. */
export function _ownMailDomains(config: Config): Set<string> {
  const primary = [config.gmailEmail, config.userEmail].map(_domainFromEmail).filter(Boolean);
  return new Set([...primary, ..._ownMailIdentity(config).domains, ...ZV_SYSTEM_DOMAINS]);
}

export interface Organization {
  orgId: string;
  orgName: string;
  orgDomain: string;
}

/** The user's own business. */
export function _deriveOrg(config: Config): Organization {
  const names = [config.orgName, config.company, config.companyName, config.userCompany];
  const orgName = names.map((name) => (typeof name === 'string' ? name.trim() : '')).find(Boolean) ?? '';
  const domain = _domainFromEmail(config.userEmail);
  const orgDomain = config.orgDomain?.trim().toLowerCase() || (isFreeMail(domain) ? '' : domain);
  const slug = orgName
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '');
  return { orgId: config.orgId?.trim().toLowerCase() || orgDomain || slug, orgName, orgDomain };
}
