import { capital } from './capital.ts';

/** A web address as people write it, reduced to its host: no scheme, no `www.`, no path. */
export function domOf(address: unknown): string {
  return String(address ?? '')
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .replace(/^www\./, '')
    .replace(/[/?#].*$/s, '')
    .trim();
}

export interface DomainBrand {
  /** The registrable domain. */
  dom: string;
  /** A name to show, made from the label left of the public suffix. */
  brand: string;
}

/** A sending subdomain is named after the firm it belongs to: `news.harlow-sons.co.uk` is "Harlow Sons". */
export function _domainBrand(domain: string): DomainBrand {
  const site = domOf(domain);
  const labels = site.split('.').filter(Boolean);
  if (labels.length < 2) return { dom: site, brand: capital(site) };
  const at = labels.length - (hasTwoPartSuffix(labels) ? 3 : 2);
  const words = labels[at]?.split(/[-_ ]/).filter(Boolean) ?? [];
  return { dom: labels.slice(at).join('.'), brand: words.map(capital).join(' ') };
}

/** What a firm's domain is called: `harlow-sons` of `news.harlow-sons.co.uk`. */
export const domainName = (domain: string): string => _domainBrand(domain).dom.split('.')[0] ?? '';

const secondLevels = new Set(['co', 'com', 'net', 'org', 'gov', 'edu', 'ac', 'gob', 'mil', 'or', 'ne']);
/** Under these, too, each name is somebody else's: hospitals, schools, ministries. */
const ofCountries =
  /^(?:(?:nhs|ltd|plc|sch|police)\.uk|(?:go|gr|ed|lg)\.jp|(?:govt|school|health)\.nz|(?:go|re)\.kr|gv\.at|gouv\.fr|gc\.ca|asn\.au|id\.au)$/;

function hasTwoPartSuffix(labels: string[]): boolean {
  const [second = '', last = ''] = labels.slice(-2);
  if (labels.length < 3) return false;
  if (ofCountries.test(`${second}.${last}`)) return true;
  return (secondLevels.has(second) && last.length <= 3) || ((last === 'gov' || last === 'us') && second.length === 2);
}
