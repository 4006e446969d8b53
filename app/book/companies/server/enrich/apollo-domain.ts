import { domOf } from '#core/shared/domain.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';

/** A company's domain as Apollo knows companies by. */
export function _apolloDomain(company: object): string {
  const url = firstText(company, 'companyUrl', 'url', 'website', 'domain');
  const site = domOf(url);
  // A page on Facebook would have the firm taken for Facebook.
  return websiteOf({ url }) === site && !isFreeMail(site) ? site : '';
}
