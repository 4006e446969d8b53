import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { townKey } from '#packs/homes/shared/address-key.ts';
import type { Property } from '#packs/homes/shared/home-records.ts';
import type { County, CountySource, ShownSource } from '../../shared/county.ts';
import { _ctyCounty } from './catalogue.ts';
import { _ctyCan, _ctyFieldList } from './roles.ts';
import { _ctyZip } from './rows.ts';

export const _ctySources = ({ countySources }: Partial<Config>): CountySource[] => (Array.isArray(countySources) ? countySources : []);

/** The county behind a source: a known one, or the one that the user found and checked. */
export function _ctySrcCounty(source: CountySource | undefined): County | undefined {
  if (!source) return undefined;
  const known = _ctyCounty(source.county);
  if (known) return known;
  const { county, name, state, url, nameOrder, map, dateText, longZips } = source;
  if (!url || !map || !_ctyFieldList(map.owner).length) return undefined;
  return {
    id: county || 'custom',
    name: name || 'A county',
    state: state || '',
    covers: '',
    note: '',
    kind: 'arcgis',
    url,
    nameOrder: nameOrder || '',
    map,
    dateText: { ...dateText },
    ...(longZips && { longZips }),
  };
}

export function shownSources(config: Partial<Config>): ShownSource[] {
  return _ctySources(config).map((source) => {
    const county = _ctySrcCounty(source);
    return { ...source, name: source.name || county?.name || 'A county', can: _ctyCan(county?.map) };
  });
}

const sameTown = (one: string, other: string): boolean => one !== '' && townKey(one) === townKey(other);

/**
 * The county whose roll tells of a home: the one that it came from, else a watched one that names its zip, its town or its
 * county. Where none does, the first may still hold it, and is a guess.
 */
export function countyOfHome(config: Partial<Config>, home: Partial<Property>): { county?: County | undefined; isGuess: boolean } {
  const sources = _ctySources(config);
  const [from, zip, town] = [firstText(home, 'countySource'), _ctyZip(firstText(home, 'zip')), firstText(home, 'city')];
  const named = firstText(home, 'county')
    .replace(/ county$/i, '')
    .toLowerCase();
  const own =
    sources.find(({ county }) => county === from) ??
    sources.find(({ zips }) => zips?.includes(zip)) ??
    sources.find((source) => named && _ctySrcCounty(source)?.name.toLowerCase().startsWith(named)) ??
    sources.find(({ cities }) => cities?.some((city) => sameTown(city, town)));
  const county = _ctyCounty(from) ?? _ctySrcCounty(own);
  return county ? { county, isGuess: false } : { county: _ctySrcCounty(sources[0]), isGuess: true };
}

/** Merges into a source what a run found. It never fails the run. */
export async function _ctySourceNote(app: App, id: string, patch: Partial<CountySource>): Promise<void> {
  try {
    await app.saveConfig((config) => ({
      countySources: _ctySources(config).map((source) => (source.id === id ? { ...source, ...patch } : source)),
    }));
  } catch (error) {
    app.log(`[county] source not noted: ${reasonOf(error)}`);
  }
}
