import { _domainBrand, domainName, domOf } from '#core/shared/domain.ts';
import { unaccented, writtenOut } from '#core/shared/searched.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { _coNameCanon } from './company-name.ts';

/** Whether a company that was made from an address still has the name that its website gave it: a list that knows its real one may say so. */
export function isNamedBySite(company: Fields): boolean {
  const site = domOf(firstText(company, 'companyUrl', 'url'));
  return Boolean(company['_namedBySite']) && comparable(firstText(company, 'companyName', 'name')) === comparable(_domainBrand(site).brand);
}

/** A name in the letters that addresses are made of: "Müller" is "muller" to some and "mueller" to others. */
export const spellingsOf = (name: string): string[] =>
  [unaccented(name), unaccented(writtenOut(name))].map((one) => one.replace(/[^\p{L}\p{N}]/gu, ''));

/** Whether a name begins with that of one of these sites: "Kälte & Söhne" at kaelte.de. */
export function beginsAs(name: string, ...domains: readonly string[]): boolean {
  const spellings = spellingsOf(name);
  const starts = domains.map((domain) => domain.slice(0, domain.indexOf('.')).replaceAll('-', ''));
  return starts.some((start) => start.length > 3 && spellings.some((one) => one.startsWith(start)));
}

const longestText = 6000;
/** What stands beside a firm's name in a signature or before an address: "Ana Ruiz | Peñalosa S.A.". */
const partsOfLine = /[\r\n|·•,;]+|\s[-–—]\s/;

/** What a firm calls a part of itself, or writes above a mail. */
const noFirm =
  /(?<!\p{L})(?:team|support|sales|service|office|department|customers?|accounts?|orders?|invoices?|confirmation|offer|news(?:letter)?|updates?)(?!\p{L})/iu;

/** Whether the words of a site begin a line that goes on as names do: "North Quay Foods" at northquay.example. Two words may be a person. */
function goesOnFrom(label: string, line: string): boolean {
  const words = line.split(/\s+/);
  const isName = words.length > 2 && words.length < 6 && words.every((word) => /^(?:\p{Lu}.*|&|and|of|und|et|de)$/u.test(word));
  const begins = (_: string, at: number): boolean => spellingsOf(words.slice(0, at).join('')).includes(label);
  return isName && label.length > 3 && !noFirm.test(line) && words.some(begins);
}

/** What a site's firm is called, as its people write it: "Peñalosa S.A." at penalosa.example; empty where no text says so. */
export function writtenAtSite(site: string, ...texts: readonly (string | undefined)[]): string {
  const label = domainName(site).replaceAll('-', '');
  const isIt = (part: string): boolean =>
    part.length < 60 &&
    /\p{Lu}/u.test(part) &&
    [part, writtenOut(part)].some((one) => _coNameCanon(one).replace(/[^\p{L}\p{N}]/gu, '') === label);
  const parts = texts.flatMap((text = '') => text.slice(0, longestText).split(partsOfLine)).map((part) => part.trim());
  return parts.find(isIt) ?? parts.find((part) => goesOnFrom(label, part)) ?? '';
}

/** Where no text says what a site's firm is called, it is called after the site. */
export const nameAtSite = (site: string, ...texts: readonly (string | undefined)[]): string =>
  writtenAtSite(site, ...texts) || _domainBrand(site).brand;
