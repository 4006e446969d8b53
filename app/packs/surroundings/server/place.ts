/** Where a home stands, in the geography of the Census. */
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { _liJson } from '#packs/areas/server/door.ts';
import { _ctyNoUnit, partsOf } from '#packs/homes/shared/address-key.ts';
import type { Property } from '#packs/homes/shared/home-records.ts';
import type { HomePoint } from '../shared/surroundings.ts';

interface Geographies {
  [layer: string]: Fields[] | undefined;
}
interface Match {
  coordinates?: { x?: number; y?: number };
  geographies?: Geographies;
}

/** Fills what the answer tells of a point. */
export function _liGeo(point: HomePoint, geographies: Geographies = {}): void {
  const first = (...layers: string[]): Fields => layers.map((layer) => geographies[layer]?.[0]).find(Boolean) ?? {};
  const [tract, county, state] = [first('Census Tracts'), first('Counties'), first('States')];
  Object.assign(point, {
    tract: text(tract['GEOID']),
    tractName: text(tract['NAME']),
    county: text(county['GEOID']),
    countyName: text(county['NAME']),
    place: text(first('Incorporated Places', 'Census Designated Places')['NAME']).replace(/\s+(?:city|town|village|CDP)$/i, ''),
    state: firstText(state, 'STUSAB', 'NAME'),
    stateFips: text(state['GEOID']),
  });
}

export async function _liWhere(app: App, home: Property): Promise<HomePoint> {
  const ask = async <Result>(kind: 'coordinates' | 'address', query: { [key: string]: string }): Promise<Result | undefined> => {
    const sent = new URLSearchParams({ benchmark: 'Public_AR_Current', vintage: 'Current_Current', format: 'json', ...query });
    const url = `${address(app.loadConfig(), 'censusGeocoderUrl')}/geographies/${kind}?${sent}`;
    const answer = await _liJson<{ result?: Result }>(app, url).catch((error: unknown) => {
      // So it answers an address that lacks its town.
      if (reasonOf(error).startsWith('said 400')) return {} as { result?: Result };
      throw new Error(`the Census Geocoder ${reasonOf(error)}`, { cause: error });
    });
    return answer.result;
  };
  const point = { tract: '', tractName: '', county: '', countyName: '', place: '', state: '', stateFips: '' };
  const lat = Number(firstText(home, 'lat', 'latitude'));
  const lon = Number(firstText(home, 'lon', 'lng', 'longitude'));
  if (lat && lon) {
    const own: HomePoint = { lat, lon, source: 'county', ...point };
    const found = await ask<{ geographies?: Geographies }>('coordinates', { x: `${lon}`, y: `${lat}` }).catch(() => undefined);
    _liGeo(own, found?.geographies);
    return own;
  }
  const written = firstText(home, 'address', 'name');
  if (!written) throw new Error('no address on this record');
  // The town may stand behind the street alone.
  const { street, ...behind } = partsOf(written);
  const [city, state, zip] = [text(home.city) || behind.city, text(home.state) || behind.state, text(home.zip) || behind.zip];
  const find = async (line: string): Promise<Match | undefined> =>
    (await ask<{ addressMatches?: Match[] }>('address', { street: line, city, state, zip }))?.addressMatches?.[0];
  const house = _ctyNoUnit(street);
  const match = (await find(street)) ?? (house && house !== street ? await find(house) : undefined);
  const { x, y } = match?.coordinates ?? {};
  if (!x || !y) throw new Error('the Census Geocoder could not place this address');
  const placed: HomePoint = { lat: y, lon: x, source: 'census', ...point };
  _liGeo(placed, match?.geographies);
  return placed;
}
