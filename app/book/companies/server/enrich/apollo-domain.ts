import { firstText } from '#book/records/shared/first-text.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';

/** A company's domain as Apollo knows companies by. */
export function _apolloDomain(company: object): string {
  // A page on Facebook would have the firm taken for Facebook.
  const site = ownDomain(firstText(company, 'companyUrl', 'url', 'website', 'domain'));
  return isFreeMail(site) ? '' : site;
}
