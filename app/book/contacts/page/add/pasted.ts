import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { type PersonParts, splitName } from '../../shared/person-name.ts';

/**
 * The names typed for somebody or, where there are none, those that came with their address: "Anna Huber <anna@…>". Some
 * put the whole name into the first field.
 */
export function namedBy(first: string, last: string, pasted: string): PersonParts {
  const name = first || (_emailHeaderAddrs(pasted)[0]?.name ?? '');
  return last || name.includes('@') ? { first, last } : splitName(name);
}
