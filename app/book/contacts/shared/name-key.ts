import { comparable } from '#book/records/shared/comparable.ts';

/** The words of a person's name, without accents and signs; one word alone tells nobody apart. */
export function nameKey(name: string): string {
  return comparable(
    name
      .normalize('NFD')
      .replace(/\p{M}/gu, '')
      .replace(/[^\p{L}\p{N}]+/gu, ' '),
  );
}
