import { domOf } from '#core/shared/domain.ts';
import { firstText, text, type Fields } from './first-text.ts';

export { firstText, type Fields };

/** The text in lower case, its words one blank apart. */
export function plain(value: string): string {
  return value.toLowerCase().replace(/\s+/g, ' ').trim();
}

export function displayName(type: string, record: Fields): string {
  const person = `${text(record['firstName'])} ${text(record['lastName'])}`.trim();
  if (type === 'contact' || type === 'lead') return person || firstText(record, 'name', 'email');
  return firstText(record, 'companyName', 'name', 'title', 'label') || person;
}

/** Sites on which many firms have their page: there the address names the firm, not the host. */
const sharedSites = /^(?:[\w-]+\.)*(?:facebook|instagram|linkedin|linktr|twitter|x|yelp|youtube|tiktok|etsy|github|google|wixsite|wordpress|blogspot)\.\w+$/;

/** What tells one website from another. */
export function websiteOf(record: Fields): string {
  const address = firstText(record, 'companyUrl', 'url');
  const site = domOf(address);
  if (!sharedSites.test(site)) return site;
  return plain(address).replace(/^https?:\/\/(?:www\.)?/, '').replace(/[?#].*$/, '').replace(/\/+$/, '');
}
