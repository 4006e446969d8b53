import { inOrder } from '#core/shared/header-addresses.ts';
import { beforeCredentials, isCredential } from '#book/contacts/shared/name-marks.ts';
import type { Company } from './company.ts';

export type OwnMember = NonNullable<Company['accountTeam']>[number];

/** The people whom a text lists. "Eva König, MBA" is one; between semicolons, so is "Müller, Hans". */
export function namesListed(text: string): string[] {
  const pieces = text.split(/[;/\n]/).map((piece) => beforeCredentials(piece.trim()));
  const names = pieces.length > 1 ? pieces.map((piece) => inOrder(piece)) : pieces[0]!.split(',');
  return names.map((name) => name.trim()).filter((name) => name && !isCredential(name));
}

/** The account managers whom a field names: most often one, whom no half of "Müller, Hans" tells from another. */
export const managersIn = (nam: string): string[] => (/^[\p{L}'’-]+, [\p{L}'’-]+$/u.test(nam) ? [nam] : namesListed(nam));

/** The people of one's own side who work an account. Imports and older data hold them as a text of names. */
export function ownTeam(given: unknown): OwnMember[] {
  const listed: unknown[] = Array.isArray(given) ? given : namesListed(String(given ?? '')).map((name) => ({ name }));
  return listed.filter((one): one is OwnMember => {
    const { name, email } = (one ?? {}) as Partial<OwnMember>;
    return Boolean(name || email);
  });
}
