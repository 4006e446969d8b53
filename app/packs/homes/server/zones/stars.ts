import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { text } from '#book/records/shared/first-text.ts';

export interface Stars {
  /** People who starred a home, and requests to see it. */
  fav: number;
  req: number;
}
export interface ZoneStars {
  /** By listing, over every Rudi Zadu; two people of one household count as two. */
  _zoneStarTally(): ReadonlyMap<string, Stars>;
}
export const zoneStars: Service<ZoneStars> = service('stars on Rudi Zadus');

/** The listings in a map from people to homes, whatever form it is stored in. */
export function homesIn(map: unknown): string[] {
  const byPerson = typeof map === 'string' && map ? (JSON.parse(map) as unknown) : map;
  return Object.values(Object(byPerson) as object)
    .filter(Array.isArray)
    .flat()
    .map((home: unknown) => text(home) || text((home as { id?: unknown } | null)?.id))
    .filter(Boolean);
}

export function makeZoneStars({ store }: App): ZoneStars {
  let kept: { version: number; tally: Map<string, Stars> } | undefined;
  return {
    _zoneStarTally() {
      const version = store.tableVersion('buyer_zone');
      if (kept?.version === version) return kept.tally;
      const tally = new Map<string, Stars>();
      for (const zone of store.findLite('buyer_zone', ['starredHomes', 'requestedHomes']))
        for (const [field, count] of [
          ['starredHomes', 'fav'],
          ['requestedHomes', 'req'],
        ] as const)
          for (const id of homesIn(zone[field])) {
            const stars = tally.get(id) ?? { fav: 0, req: 0 };
            tally.set(id, { ...stars, [count]: stars[count] + 1 });
          }
      kept = { version, tally };
      return tally;
    },
  };
}
