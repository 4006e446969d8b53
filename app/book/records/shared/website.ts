import { domOf } from '#core/shared/domain.ts';
import { comparable } from './comparable.ts';
import { firstText } from './first-text.ts';

/** Sites on which many firms have their page: there the address names the firm, not the host. */
const sharedSites =
  /^(?:[\w-]+\.)*(?:facebook|instagram|linkedin|linktr|twitter|x|yelp|youtube|tiktok|etsy|github|google|wixsite|wordpress|blogspot)\.\w+$/;

/** What tells one website from another. */
export function websiteOf(record: object): string {
  const address = firstText(record, 'companyUrl', 'url');
  const site = domOf(address);
  // Two companies with `n/a` or `none` have no site in common.
  if (!site.includes('.')) return '';
  if (!sharedSites.test(site)) return site;
  return comparable(address)
    .replace(/^https?:\/\/(?:www\.)?/, '')
    .replace(/[?#].*$/, '')
    .replace(/\/+$/, '');
}
