import { _domainBrand } from '#core/shared/domain.ts';
import { plainSubject } from '#mail/mailbox/shared/reading/languages.ts';
import type { InboxMessage } from './message.ts';
import { _ZV_GENERIC_LOCALS, _zvBareAddr, domainOf, nameFromLocal } from './turns/names.ts';

type Sorted = Pick<InboxMessage, 'dir' | 'from' | 'to' | 'subject' | 'at' | 'contactEmail'>;

/** What has no name sorts after everything that has. */
const last = 'zzzz';

/** The header that names the other party. */
const partyLine = ({ dir, from, to }: Sorted): string => (dir === 'in' ? from : to) ?? '';

export function partyAddress(message: Sorted): string {
  return _zvBareAddr(partyLine(message) || message.contactEmail);
}

/** The text by which a row of the flat list sorts. `accountOf` names the account that a domain is filed under. */
export function sortKeyOf(message: Sorted, key: string, accountOf: (domain: string) => string | undefined): string {
  if (key === 'date') return message.at ?? '';
  if (key === 'subject') return plainSubject(message.subject ?? '').toLowerCase() || last;
  const address = partyAddress(message);
  const firm = (): string => accountOf(domainOf(address)) || _domainBrand(domainOf(address)).brand;
  if (key === 'company') return (firm() || last).toLowerCase();
  // "Last, First" sorts by the last name.
  const written = /^([^<]+)</.exec(partyLine(message))?.[1]?.replaceAll('"', '').split(',')[0]?.trim();
  const isRole = _ZV_GENERIC_LOCALS.has(address.split('@')[0] ?? '');
  return (written || (isRole ? firm() : nameFromLocal(address))).toLowerCase() || `${last} unknown`;
}
