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
