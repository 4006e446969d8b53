import { US_STATES } from '#insight/maps/shared/us-states.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { _apolloDomain } from './apollo-domain.ts';

const states = Object.entries(US_STATES).flat().join('|');
/** A state, as an address writes it before its ZIP code. */
const stateAndZip = new RegExp(`\\b(?:${states}),? +\\d{5}(?:-\\d{4})?(?!\\d)`);

const named: readonly (readonly [words: RegExp, country: string])[] = [
  [/(?<![\p{L}\p{N}])(?:usa|u\.s\.a?\.?|united states)(?![\p{L}\p{N}])/iu, 'United States'],
  [stateAndZip, 'United States'],
  [/\b(?:united kingdom|england|scotland|wales)\b/i, 'United Kingdom'],
  [/\bcanada\b/i, 'Canada'],
  [/\b(?:germany|deutschland)\b/i, 'Germany'],
  [/\bfrance\b/i, 'France'],
  [/\baustralia\b/i, 'Australia'],
  [/\bjapan\b/i, 'Japan'],
];
const places = ['location', 'hq', 'address', 'companyAddress', 'city', 'companyCity', 'state', 'companyState'];
/** Country codes that firms all over the world take for their short names. */
const notOfCountry = new Set('io ai co me tv cc fm gg to ly so eu'.split(' '));
/** Those that mean something else in front: `my.`, `hr.`, `ir.` for investors. */
const noCountryInFront = new Set('my hr ir pr it is in id go im am vc ad cs ec'.split(' '));
const countries = new Intl.DisplayNames('en', { type: 'region', fallback: 'none' });

function countryOf(code = ''): string {
  if (!/^[a-z]{2}$/.test(code) || notOfCountry.has(code)) return '';
  return countries.of(code === 'uk' ? 'GB' : code.toUpperCase()) ?? '';
}

/** The country in which people of a company are looked for: one at most, and none where nothing tells it. */
export function _apolloPersonLocations(company: object | null | undefined): string[] {
  if (!company) return [];
  const address = places.flatMap((field) => firstText(company as Fields, field) || []).join(' | ');
  const labels = _apolloDomain(company).split('.');
  const last = labels.at(-1) ?? '';
  const country =
    firstText(company, 'companyCountry', 'country') ||
    named.find(([words]) => words.test(address))?.[1] ||
    (labels.length > 2 && !noCountryInFront.has(labels[0]!) && countryOf(labels[0])) ||
    (labels.length > 1 && countryOf(last));
  return country ? [country] : [];
}
