import { unquoted } from '#core/shared/header-addresses.ts';
import { smallInPlace } from '#core/shared/searched.ts';
import type { ImportedMail } from '../../shared/import.ts';

/** The display name that stands before an address in the lines of a request, as it is written there; empty without one. */
export function _impNameFor({ contactEmail, to, cc, from }: ImportedMail, address: string): string {
  const lines = [contactEmail, to, cc, from].map((line) => line ?? '').join(', ');
  const whole = new RegExp(`(?<![^\\s<,;:"'(])${RegExp.escape(address)}(?![^\\s>,;"')])`);
  const at = address ? smallInPlace(lines).search(whole) : -1;
  let start = at;
  let quoted = false;
  while (start > 0 && (quoted || !/[,;]/.test(lines[start - 1]!))) {
    start -= 1;
    if (lines[start] === '"') quoted = !quoted;
  }
  return at < 0 ? '' : unquoted(lines.slice(start, at).replace(/[<\s]+$/, ''));
}
