import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import type { County, CountySource, ShownSource } from '../../shared/county.ts';
import { _ctyCounty } from './catalogue.ts';
import { _ctyCan, _ctyFieldList } from './roles.ts';

export const _ctySources = ({ countySources }: Partial<Config>): CountySource[] => (Array.isArray(countySources) ? countySources : []);

/** The county behind a source: a known one, or the one that the user found and checked. */
export function _ctySrcCounty(source: CountySource | undefined): County | undefined {
  if (!source) return undefined;
  const known = _ctyCounty(source.county);
  if (known) return known;
  const { county, name, state, url, nameOrder, map, dateText } = source;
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
  };
}

export function shownSources(config: Partial<Config>): ShownSource[] {
  return _ctySources(config).map((source) => {
    const county = _ctySrcCounty(source);
    return { ...source, name: source.name || county?.name || 'A county', can: _ctyCan(county?.map) };
  });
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
