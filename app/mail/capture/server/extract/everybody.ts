/** The people of a whole text, each once, though a signature may stand in several blocks. */
import { nameFromAddress } from '#core/shared/header-addresses.ts';
import { typedIn } from '#mail/mailbox/shared/reading/form-fields.ts';
import type { CapturedContact } from '../../shared/capture.ts';
import { isPerson } from './lines.ts';
import { nameElsewhere, numbersIn, peopleIn } from './people.ts';
import { endsAs, isShortFor } from './whose-address.ts';

/** The names in blocks without an address, each with the numbers beside it. */
function namesApart(blocks: readonly string[][]): CapturedContact[] {
  const without = blocks.filter((lines) => !lines.some((line) => line.includes('@')));
  return without.flatMap((lines) => lines.filter(isPerson).map((name) => ({ name, ...numbersIn(lines.join('\n')) })));
}

/** Who writes of more people gives a list of them, whose names stand with their addresses. */
const mostNamed = 5;

export function everybodyIn(text: string, blocks: readonly string[][]): CapturedContact[] {
  const apart = namesApart(blocks);
  const found = oneEach(blocks.flatMap(peopleIn)).map((one) => asWritten(one, apart));
  if (found.length > mostNamed) return found;
  const typed = typedIn(text);
  const nameOf = (email: string): string => (email === typed.email && typed.name) || nameElsewhere(text, email) || email;
  return found.map((one) => (one.name === one.email ? { ...one, name: nameOf(one.email) } : one));
}

/** Where a name stands above the firm and the address below it, the address alone doesn't tell how the name is written. */
function asWritten(one: CapturedContact, apart: readonly CapturedContact[]): CapturedContact {
  const { name, phone, mobile } = apart.find((other) => isAddressOf(one, other)) ?? {};
  return name ? { ...one, name, ...(phone && { phone }), ...(mobile && { mobile }) } : one;
}

/** Whose address it is that stands alone: "t.weber@…" is Tom Weber's, and "emma.th@…" Emma Thompson's. */
function isAddressOf({ name, email }: CapturedContact, person: CapturedContact): boolean {
  if (!email || person.email) return false;
  const isRead = name === email || name === nameFromAddress(email);
  const local = email.replace(/@.*/, '');
  return isRead && (endsAs(local, person.name.split(' ').at(-1) ?? '') || isShortFor(local, person.name));
}

/** A signature may stand in several blocks, with the name in one and the address in another. */
export function oneEach(found: readonly CapturedContact[]): CapturedContact[] {
  const kept: CapturedContact[] = [];
  for (const one of found) {
    const same = kept.find(
      (other) =>
        isAddressOf(one, other) ||
        isAddressOf(other, one) ||
        (other.name === one.name && (!other.email || !one.email || other.email === one.email)),
    );
    if (same) Object.assign(same, { ...one, ...same, name: isAddressOf(same, one) ? one.name : same.name });
    else kept.push({ ...one });
  }
  return kept;
}
