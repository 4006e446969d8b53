import type { App } from '#core/server/app.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { _areaPick, type Placed } from '../../shared/area-pick.ts';
import { areaSections, type Area, type Property } from '../../shared/home-records.ts';
import { propertyIdOf } from '../../shared/listing.ts';
import type { AreaOnPage } from '../../shared/zone-payload.ts';
import type { HomeAreas } from '../door.ts';

export function makeHomeAreas({ store }: App): HomeAreas {
  const _areaAll = (): Area[] => store.getAll('area');
  const _areaForProp = (home: Placed & { id?: string }, areas: readonly Area[] = _areaAll()): Area | undefined =>
    areas.length ? _areaPick(home, areas, new Set(home.id ? store.getLinked(home.id) : [])) : undefined;

  return {
    _areaAll,
    _areaForProp,
    _areaForHome(record, areas = _areaAll()) {
      const property = store.get('property', propertyIdOf(record));
      const home = property ?? (firstText(record, 'address', 'city', 'zip') ? (record as Placed) : undefined);
      if (!home) return undefined;
      const found = _areaForProp(home, areas);
      if (found || home === record) return found;
      const linked = store.getLinked(record.id);
      return areas.find(({ id }) => linked.includes(id));
    },
  };
}

/** What the agent wrote of the areas in which these homes lie, each once. */
export function areasOnPage(app: App, properties: readonly Property[]): AreaOnPage[] {
  const { _areaAll, _areaForProp } = makeHomeAreas(app);
  const areas = _areaAll().filter((area) => areaSections.some(([key]) => text(area[key])));
  const found = properties.flatMap((property) => _areaForProp(property, areas) ?? []);
  return [...new Map(found.map((area) => [area.id, area])).values()].map((area) => ({
    id: area.id,
    name: firstText(area, 'name'),
    ...(area.photoOrder?.[0] && { heroKey: area.photoOrder[0] }),
    parts: areaSections.flatMap(([key, label]): AreaOnPage['parts'] => (text(area[key]) ? [[label, text(area[key])]] : [])),
  }));
}
