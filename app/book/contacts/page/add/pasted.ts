import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { type PersonParts, splitName } from '../../shared/person-name.ts';

/** The names typed for somebody or, where there are none, those that came with their address: "Anna Huber <anna@…>". */
export function namedBy(first: string, last: string, pasted: string): PersonParts {
  const name = _emailHeaderAddrs(pasted)[0]?.name ?? '';
  return first || last || name.includes('@') ? { first, last } : splitName(name);
}
