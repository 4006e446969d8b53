import type { Company } from './company.ts';

export type OwnMember = NonNullable<Company['accountTeam']>[number];

/** The people of one's own side who work an account. Imports and older data hold them as a text of names. */
export function ownTeam(given: unknown): OwnMember[] {
  const listed: unknown[] = Array.isArray(given)
    ? given
    : String(given ?? '')
        .split(/[,;\n]/)
        .map((name) => ({ name: name.trim() }));
  return listed.filter((one): one is OwnMember => {
    const { name, email } = (one ?? {}) as Partial<OwnMember>;
    return Boolean(name || email);
  });
}
