import { html, type Html } from '#core/page/html.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { personName } from '../../shared/record-name.ts';
import { normalizeLinkedinUrl } from '../../shared/web-address.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { emptyMark } from './marks.ts';

export interface LinkedInLink {
  /** The address was saved on the record; else the link leads to a search. */
  stored: boolean;
  href: string;
  ttl: string;
}

const site = 'https://www.linkedin.com';
const personFields = ['linkedIn', 'linkedinProfile', 'linkedin', 'linkedInUrl', 'linkedin_url'];
const companyFields = ['companyLinkedinUrl', 'linkedIn', 'linkedinUrl', 'linkedin_url', 'linkedin'];

function isPerson(row: AnyRecord): boolean {
  return firstText(row, 'firstName', 'lastName') !== '';
}

function searchFor(row: AnyRecord, person: boolean): { name: string; href: string } {
  const name = person ? personName(row) : firstText(row, 'companyName', 'name');
  const words = person ? `${name} ${firstText(row, 'company')}`.trim() : name;
  const path = person ? '/search/results/all/' : '/search/results/companies/';
  return { name, href: `${site}${path}?keywords=${encodeURIComponent(words)}` };
}

/** Where a row's LinkedIn cell leads; null when the row has neither an address nor a name. */
export function _etLiInfo(row: AnyRecord): LinkedInLink | null {
  const person = isPerson(row);
  const href = normalizeLinkedinUrl(firstText(row, ...(person ? personFields : companyFields)), person ? 'in' : 'company');
  if (href) {
    return { stored: true, href, ttl: `Open the saved LinkedIn ${person ? 'profile' : 'page'}` };
  }
  const { name, href: search } = searchFor(row, person);
  const ttl = `No LinkedIn saved - opens a LinkedIn search for ${name}; open their profile and clip it to save the URL here`;
  return name ? { stored: false, href: search, ttl } : null;
}

export function _etLiCell(value: unknown, row: AnyRecord): Html {
  const link = _etLiInfo(value ? { ...row, linkedIn: value, companyLinkedinUrl: value } : row);
  if (!link) return emptyMark;
  return html`<a class="${link.stored ? 'site' : 'site guess'}" href="${link.href}" title="${link.ttl}" target="_blank" rel="noopener" tabindex="-1">in ↗</a>`;
}
