import { _domainBrand, domOf } from '#core/shared/domain.ts';

const squash = (text: string): string => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');

/** Tells which records belong to a mail domain: by their site, or by a name that the domain begins with. */
export function makeClaim(domain: string): (record: object | null | undefined) => boolean {
  const host = domOf(domain);
  const { dom } = _domainBrand(host);
  const root = squash(dom.split('.')[0] ?? '');
  return function _claim(record) {
    if (!record) return false;
    const { url, website, companyUrl, name, title } = record as { [field: string]: unknown };
    const site = domOf(url || website || companyUrl);
    if (site && (site === host || site === dom || _domainBrand(site).dom === dom)) return true;
    const squashed = squash(String(name || title || ''));
    return squashed.length >= 4 && root.startsWith(squashed);
  };
}
