import { _domainBrand, domOf } from '#core/shared/domain.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { comparable } from './comparable.ts';
import { firstText } from './first-text.ts';
import { normalizeUrl } from './web-address.ts';

/** Sites on which many firms have their page: there the address names the firm, not the host. */
const sharedSites = new RegExp(rawLines`
  ^(?:[\w-]+\.)*(?:
    (?:
      facebook|instagram|linkedin|linktr|twitter|x|yelp|youtube|tiktok|etsy|github|google|wixsite|wordpress|blogspot|booking|
      tripadvisor|opentable
    )\.\w+(?:\.\w\w)?|
    goo\.gl|g\.page|wa\.me|t\.me|bit\.ly
  )$
`);

/** What tells one website from another. */
export function websiteOf(record: object): string {
  const address = firstText(record, 'companyUrl', 'url');
  const site = domOf(address);
  // Two companies with `n/a` or `none` have no site in common.
  if (!/\.[\p{L}\d]/u.test(site)) return '';
  if (!sharedSites.test(site)) return site;
  const page = comparable(address)
    .replace(/^(?:https?:\/\/)?(?:www\.)?/, '')
    .replace(/[?#].*$/, '')
    .replace(/\/+$/, '');
  // Pages without a name of their own differ by a number alone.
  const [number = ''] = /(?<=[?&])c?id=[^&#]+/.exec(comparable(address)) ?? [];
  return number ? `${page}?${number}` : page;
}

/** The site of a page whose address was pasted into a search; any other text as it is. */
export function pastedSite(typed: string): string {
  return (/^(?:https?:\/\/|www\.)\S+$/i.test(typed.trim()) && (websiteOf({ url: typed }) || domOf(typed))) || typed;
}

/** Mail never names a port, and writes `müller.de` as `xn--mller-kva.de`. */
function asMailed(site: string): string {
  const host = site.replace(/:\d+$/, '');
  return /^[\w.-]*$/.test(host) || !URL.canParse(`http://${host}`) ? host : new URL(`http://${host}`).hostname;
}

/** The domain of a firm's own website, where its people may have their mail. A page on a site that many share has none. */
export function ownDomain(address: unknown): string {
  const site = asMailed(domOf(address));
  const isPage = sharedSites.test(site) && (site.split('.').length > 2 || websiteOf({ url: address }) !== domOf(address));
  return site.includes('.') && !isPage ? site : '';
}

/** There each firm has a name before the site's own. */
const namedHosts = /^([\w-]+)\.(?:wixsite|wordpress|blogspot|etsy|github)\.\w+$/;

/** Whether the site as a whole is the firm's own, as `harlow.wordpress.com` is and `facebook.com/harlow` is not. */
export function hasOwnSite(address: string): boolean {
  return ownDomain(address) !== '' || namedHosts.test(domOf(address));
}

/** The address under which a firm's website is kept: that of the site, or on a site that many share, of its page there. */
export function siteAddress(written: unknown): string {
  const address = normalizeUrl(written);
  return address && hasOwnSite(address) ? `https://${domOf(address)}` : address;
}

/** What a firm is called by its web address alone: `facebook.com/harlow-bakery` is "Harlow Bakery", and not "Facebook". */
export function nameOfSite(address: string): string {
  if (ownDomain(address)) return _domainBrand(address).brand;
  const [site = '', ...path] = websiteOf({ url: address }).split('/');
  const page = (namedHosts.exec(site)?.[1] ?? path.at(-1) ?? site).replace(/\?.*$/, '');
  return _domainBrand(page ? `${page.replace(/[^\p{L}\p{N}]+/gu, '-')}.page` : address).brand;
}
