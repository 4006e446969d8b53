import { _domainBrand } from '#core/shared/domain.ts';
import { smallInPlace } from '#core/shared/searched.ts';
import { accountOfDomain, _domainFromEmail } from '../../shared/domain-from-email.ts';
import { subjectPrefixes } from '../../shared/reading/languages.ts';
import type { CompanyMaps, NamedBucket } from './company-maps.ts';

const isLetterOrDigit = (mark: string | undefined): boolean => mark !== undefined && /[a-z0-9]/.test(mark);

function* placesOf(name: string, text: string): Iterable<number> {
  for (let at = name ? text.indexOf(name) : -1; at >= 0; at = text.indexOf(name, at + 1))
    if (!isLetterOrDigit(text[at - 1]) && !isLetterOrDigit(text[at + name.length])) yield at;
}

/** Whether a text names something and not merely a longer word that contains it; both are compared as they come. */
export function _hasWholeWord(text: string, name: string): boolean {
  for (const _ of placesOf(name, text)) return true;
  return false;
}

/** The bucket of one address: by what the user taught, by the company's site, else by a company that the subject names. */
export function _matchEmailCompany(
  address: string,
  subject: string,
  ruleMap: Pick<ReadonlyMap<string, string>, 'get'>,
  domainMap: CompanyMaps['domainMap'],
  nameList: CompanyMaps['nameList'],
  ownDoms: ReadonlySet<string>,
): string {
  const domain = _domainFromEmail(address);
  const { dom } = _domainBrand(domain);
  if (!domain || ownDoms.has(domain) || ownDoms.has(dom)) return '';
  return accountOfDomain(domain, ruleMap, domainMap) ?? namedIn(subject, nameList);
}

const isSmall = (text: string): boolean => text === text.toLowerCase() && text !== text.toUpperCase();

/** The longest name counts: "Harlow Roofing" before "Harlow". "Take it to the next level" doesn't name the firm Next Level. */
function namedIn(subject: string, nameList: CompanyMaps['nameList']): string {
  const small = smallInPlace(subject);
  const isAllSmall = (): boolean => isSmall(subject.replace(subjectPrefixes, ''));
  const isMeant = ({ name, written }: NamedBucket): boolean =>
    small.includes(name) &&
    [...placesOf(name, small)].some(
      (at) => !isSmall(subject.slice(at, at + name.length)) || isSmall(written.slice(0, name.length)) || isAllSmall(),
    );
  const lengthOf = ({ name, written }: NamedBucket): number => (small.includes(written.toLowerCase()) ? written : name).length;
  const words = new Set(small.match(/[\p{L}\p{N}]+/gu));
  const named = [...words].flatMap((word) => nameList.get(word) ?? []).filter(isMeant);
  return named.reduce<NamedBucket | undefined>((best, one) => (best && lengthOf(best) >= lengthOf(one) ? best : one), undefined)?.id ?? '';
}
