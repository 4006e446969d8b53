import type { App } from '#core/server/app.ts';
import { tableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Point } from '../shared/frame.ts';

const homes = tableName('property');

const middle = (values: number[]): number => values.sort((one, other) => one - other)[Math.floor(values.length / 2)] ?? 0;

/** The middle of the homes that have a place on the map, which one far away does not move. */
export function placeOfHomes({ store }: App): (Point & { ok: true; source: string }) | Refused {
  const points = store
    .findLite(homes, ['lat', 'latitude', 'lon', 'lng', 'longitude'])
    .map(({ lat, latitude, lon, lng, longitude }) => ({ lat: Number(lat || latitude), lon: Number(lon || lng || longitude) }))
    .filter((point) => point.lat && point.lon);
  if (!points.length) return { ok: false, error: 'No home on file has a place on the map.' };
  return { ok: true, lat: middle(points.map(({ lat }) => lat)), lon: middle(points.map(({ lon }) => lon)), source: 'homes' };
}
