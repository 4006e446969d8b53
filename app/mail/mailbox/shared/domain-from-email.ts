import { _domainBrand } from '#core/shared/domain.ts';

const firstOfList = /^(?:"[^"]*"|[^",])*/;

/** The domain of the first address in a header line; empty when there is none. A display name never supplies it. */
export function _domainFromEmail(line: unknown): string {
  const first = firstOfList.exec(String(line ?? ''))?.[0] ?? '';
  const address = (/<([^<>]*)>/.exec(first)?.[1] ?? first).replaceAll('"', '');
  const at = address.indexOf('@');
  return at < 0
    ? ''
    : address
        .slice(at + 1)
        .trim()
        .toLowerCase()
        .replace(/(?<![>),.;])[>),.;]+$/, '');
}

/** Whether an address belongs to a domain. A firm's subdomains go by its own. */
export function comesFrom(address: string, domain: string): boolean {
  return address.endsWith(`@${domain}`) || (address.endsWith(`.${domain}`) && _domainBrand(_domainFromEmail(address)).dom === domain);
}

type ByDomain = Pick<ReadonlyMap<string, string>, 'get'>;

/** What the user taught comes before a company's site. A subsidiary's own domain comes before the one that it stands under. */
export function accountOfDomain(domain: string, taught: ByDomain, sites: ByDomain): string | undefined {
  const { dom } = _domainBrand(domain);
  return taught.get(domain) ?? sites.get(domain) ?? taught.get(dom) ?? sites.get(dom);
}
