import { capital } from './capital.ts';
import { rawLines } from './raw-lines.ts';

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

const fileOrFirm = /\.(?:pdf|docx?|xlsx?|pptx?|csv|txt|rtf|ics|eml|html?|png|jpe?g|gif|heic)$|^co\.kg$/i;
/** "Offer.pdf" names a file and "Müller GmbH & Co.KG" a firm, though both read like a site. */
export const namesNoSite = (name: string): boolean => fileOrFirm.test(name);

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
  const at = labels.length - 1 - suffixLength(labels);
  const words = labels[at]?.split(/[-_ ]/).filter(Boolean) ?? [];
  return { dom: labels.slice(at).join('.'), brand: words.map(capital).join(' ') };
}

/** What a firm's domain is called: `harlow-sons` of `news.harlow-sons.co.uk`. */
export const domainName = (domain: string): string => _domainBrand(domain).dom.split('.')[0] ?? '';

const secondLevels = new Set(['co', 'com', 'net', 'org', 'gov', 'edu', 'ac', 'gob', 'mil', 'or', 'ne']);
/** Under these, too, each name is somebody else's: hospitals, schools, ministries, and who has no domain of their own at Microsoft. */
const shared = new RegExp(rawLines`
  ^(?:
    (?:nhs|ltd|plc|sch|police)\.uk|(?:go|gr|ed|lg)\.jp|(?:govt|school|health)\.nz|(?:go|re)\.kr|gv\.at|gouv\.fr|gc\.ca|asn\.au|id\.au|
    onmicrosoft\.com
  )$
`);
/** American schools, colleges and libraries are named below their state: `salem.k12.or.us`. */
const ofStates = /\.(?:k12|cc|lib)\.[a-z]{2}\.us$/;

/** How many labels follow a firm's own. */
function suffixLength(labels: string[]): number {
  const [second = '', last = ''] = labels.slice(-2);
  if (labels.length < 3) return 1;
  if (ofStates.test(labels.join('.'))) return 3;
  const isShared = shared.test(`${second}.${last}`) || (secondLevels.has(second) && last.length <= 3);
  return isShared || ((last === 'gov' || last === 'us') && second.length === 2) ? 2 : 1;
}
