import { accountWith } from '#book/companies/server/door.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import type { Store } from '#core/server/store.ts';
import { domOf } from '#core/shared/domain.ts';
import { writtenOut } from '#core/shared/searched.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { Contact, EmailCandidate } from '../../shared/contact.ts';
import { namesInLetter } from '../../shared/called-name.ts';
import { _NAME_SUFFIX_RE } from '../../shared/name-marks.ts';
import { mendedParts } from '../../shared/person-name.ts';
import { _contactDupScore } from '../../shared/same-person.ts';
import type { AccountDomain, AddressGuesses } from '../door.ts';

interface Convention {
  key: string;
  label: string;
  /** The part before the @, or nothing when a name it needs is missing. */
  build(first: string, last: string): string;
}

const both =
  (build: Convention['build']): Convention['build'] =>
  (first, last) =>
    first && last ? build(first, last) : '';

/** How firms write their people's addresses, the most common way first. */
export const EMAIL_CONVENTIONS: readonly Convention[] = [
  { key: 'first.last', label: 'First.Last', build: both((first, last) => `${first}.${last}`) },
  { key: 'flast', label: 'F + Last', build: both((first, last) => first.charAt(0) + last) },
  { key: 'first', label: 'First', build: (first) => first },
  { key: 'firstlast', label: 'First + Last', build: both((first, last) => first + last) },
  { key: 'firstl', label: 'First + L', build: both((first, last) => first + last.charAt(0)) },
  { key: 'f.last', label: 'F.Last', build: both((first, last) => `${first.charAt(0)}.${last}`) },
  { key: 'first_last', label: 'First_Last', build: both((first, last) => `${first}_${last}`) },
  { key: 'last', label: 'Last', build: (_, last) => last },
  { key: 'last.first', label: 'Last.First', build: both((first, last) => `${last}.${first}`) },
  { key: 'lastf', label: 'Last + F', build: both((first, last) => last + first.charAt(0)) },
];

/** Letters that no accent was put on. */
const letters: { readonly [letter: string]: string } = { ß: 'ss', æ: 'ae', œ: 'oe', ø: 'o', ł: 'l', đ: 'd', þ: 'th', ı: 'i' };

/** A name as it stands in an address: `Øystein O'Neill Grøn` is `oysteinoneillgron`. */
export function _emNorm(name: unknown): string {
  const plain = String(name ?? '')
    .toLowerCase()
    .normalize('NFD');
  return plain.replace(/[ßæœøłđþı]/g, (letter) => letters[letter] ?? '').replace(/[^a-z\d]/g, '');
}

/** Many firms keep the hyphen of a double name: `jean-luc`. */
const hyphenated = (name: string): string => name.split('-').map(_emNorm).filter(Boolean).join('-');

/** Lists write "Smith Jr.", and no address has that. */
function withoutSuffix(last: string): string {
  const words = last.split(/\s+/);
  while (words.length > 1 && _NAME_SUFFIX_RE.test(words.at(-1)!)) words.pop();
  return words.join(' ');
}

type Spelling = [first: string, last: string];
/** The ways in which firms spell a name in an address: of "Jürgen", `juergen` in German countries first, elsewhere `jurgen`. */
function spellingsOf(firstName: unknown, lastName: unknown, domain = ''): Spelling[] {
  const parts = mendedParts(String(firstName ?? ''), String(lastName ?? ''));
  const { first, last } = namesInLetter({ firstName: parts.first, lastName: parts.last });
  const short: Spelling = [first, withoutSuffix(last)];
  const long: Spelling = [writtenOut(short[0]), writtenOut(short[1])];
  const inOrder = /\.(?:de|at|ch|li)$/i.test(domain) ? [long, short] : [short, long];
  return inOrder.flatMap(([one, two]): Spelling[] => [
    [hyphenated(one), hyphenated(two)],
    [_emNorm(one), _emNorm(two)],
  ]);
}

export function _emDomainFromUrl(address: unknown): string {
  const domain = domOf(String(address ?? '').replace(/^[^@]*@/, '')).replace(/:\d+$/, '');
  return /^[a-z\d-]+(\.[a-z\d-]+)+$/.test(domain) ? domain : '';
}

export const _buildEmailCandidates: AddressGuesses['_buildEmailCandidates'] = (firstName, lastName, domain, orderFirst) => {
  if (!domain) return [];
  const spellings = spellingsOf(firstName, lastName, domain);
  const own = EMAIL_CONVENTIONS.filter(({ key }) => key === orderFirst);
  const found = new Map<string, EmailCandidate>();
  for (const { key, label, build } of [...own, ...EMAIL_CONVENTIONS])
    for (const [first, last] of spellings) {
      const local = build(first, last);
      const address = `${local}@${domain}`;
      if (local && !found.has(address)) found.set(address, { address, convention: key, label, deliverable: 'unknown' });
    }
  return [...found.values()];
};

/** The guesses without the addresses that others of the account have: "jsmith" may be John's, where Jane's is looked for. */
export function withoutTaken(
  guesses: readonly EmailCandidate[],
  { firstName, lastName }: Partial<Contact>,
  colleagues: readonly Partial<Contact>[],
): EmailCandidate[] {
  const others = colleagues.filter((one) => _contactDupScore({ firstName, lastName }, one) < 0.9);
  const taken = new Set(others.flatMap(({ email, altEmail }) => [comparable(email), comparable(altEmail)]));
  return guesses.filter(({ address }) => !taken.has(address));
}

/** Of equally many the one that came first. */
function mostCommon(values: Iterable<string>): string {
  const counts = new Map<string, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return [...counts].toSorted(([, a], [, b]) => b - a)[0]?.[0] ?? '';
}

function addressesOf(contacts: readonly Partial<Contact>[]): { local: string; domain: string; contact: Partial<Contact> }[] {
  return contacts.flatMap((contact) => {
    const [, local, domain] =
      /^([^@]+)@([^@]+)$/.exec(
        String(contact.email ?? '')
          .trim()
          .toLowerCase(),
      ) ?? [];
    return local && domain ? [{ local, domain, contact }] : [];
  });
}

function conventionOf(local: string, { firstName, lastName }: Partial<Contact>): string {
  const spellings = spellingsOf(firstName, lastName);
  return EMAIL_CONVENTIONS.find(({ build }) => spellings.some(([first, last]) => build(first, last) === local))?.key ?? '';
}

export const _inferAccountEmailProfile: AddressGuesses['_inferAccountEmailProfile'] = (contacts) => {
  const known = addressesOf(contacts);
  return {
    domain: mostCommon(known.map(({ domain }) => domain)),
    convention: mostCommon(known.map(({ local, contact }) => conventionOf(local, contact)).filter(Boolean)),
  };
};

function siteOf(company: (Company & { website?: string; companyDomain?: string }) | undefined): string {
  const { companyUrl, url, website, companyDomain } = company ?? {};
  return companyUrl || url || website || companyDomain || '';
}

export function makeResolveAcctDomain({ store }: { store: Store }): AddressGuesses['_resolveAcctDomain'] {
  return async ({ hint, urlHint, companyId, contacts = [] }): Promise<AccountDomain> => {
    const hinted = _emDomainFromUrl(ownDomain(hint));
    if (hinted) return { domain: hinted, source: 'hint' };
    const site = [urlHint, siteOf(accountWith(store, companyId)?.record)].map(ownDomain).map(_emDomainFromUrl).find(Boolean);
    if (site) return { domain: site, source: 'url' };
    const domain = mostCommon(addressesOf(contacts).flatMap((one) => (isFreeMail(one.domain) ? [] : [one.domain])));
    return { domain, source: domain && 'siblings' };
  };
}
