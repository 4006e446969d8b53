import type { Fields } from '#book/records/shared/first-text.ts';

/** How many homes the buyers on these Rudi Zadus favorited and asked to see. Each zone keeps a list for each of its people. */
export function zoneSignalsOf(zones: readonly object[]): { favorited: number; asked_to_see: number } {
  const homesIn = (field: string): number =>
    zones.flatMap((zone) =>
      Object.values(Object((zone as Fields)[field]))
        .filter(Array.isArray)
        .flat(),
    ).length;
  return { favorited: homesIn('starredHomes'), asked_to_see: homesIn('requestedHomes') };
}

/** What a buyer did with a home on their page, and how they took it back. */
const verbs: Partial<Record<string, [did: string, undid: string]>> = {
  star: ['starred a home', 'took the star off a home'],
  see: ['asked to see a home', 'no longer asks to see a home'],
  hide: ['put a home aside', 'brought a home back'],
};

/** What a buyer did on their page, in words; empty for what readers of any zone do. */
export const _zaVerb = ({ kind, done }: { kind: string; done?: boolean }): string => verbs[kind]?.[done === false ? 1 : 0] ?? '';
