import { comparableName } from '#book/records/shared/comparable.ts';

/** The words of a person's name, without accents and signs; one word alone tells nobody apart. */
export function nameKey(name: string): string {
  return comparableName(name.replace(/[^\p{L}\p{M}\p{N}]+/gu, ' '));
}
