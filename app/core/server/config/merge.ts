import { isDeepStrictEqual } from 'node:util';
import type { Fields } from './places.ts';
import type { Read } from './reader.ts';
import { unopened, type Sealing, type Unopened } from './sealing.ts';

/** The configuration to store after a change, its new credentials sealed; nothing when the change says what is there. */
export function merge({ stored, opened }: Read, change: Fields & Unopened, sealing: Sealing, mintedOnce: string[]): Fields | undefined {
  const readLocked = (key: string): boolean => change[key] === '' && !!change[unopened]?.[key];
  const changed = Object.entries(change).filter(([key, value]) => !readLocked(key) && !isDeepStrictEqual(value, opened[key]));
  if (!changed.length) return undefined;
  const next = { ...stored, ...sealing.seal({ ...Object.fromEntries(changed), [unopened]: opened[unopened] }) };
  for (const key of mintedOnce) next[key] ||= stored[key];
  return next;
}
