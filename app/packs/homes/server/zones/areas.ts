import type { App } from '#core/server/app.ts';
import type { Document } from '#book/documents/shared/document.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { _areaPick, type Placed } from '../../shared/area-pick.ts';
import { areaSections, type Area, type Property } from '../../shared/home-records.ts';
import { propertyIdOf } from '../../shared/listing.ts';
import type { AreaOnPage } from '../../shared/zone-payload.ts';
import type {} from '#packs/areas/shared/area-page.ts';
import type { AreaCover, HomeAreas } from '../door.ts';
import { _bzHeroPhoto, photosOf, pictureOf } from './photos.ts';

/** The large one, and those beside it. */
export const mostAreaPhotos = 4;

/** Whose picture it is, as it must stand beside it. */
const creditOf = ({ credit = '', license = '' }: Pick<Document, 'credit' | 'license'>): string =>
  [credit, license].filter(Boolean).join(' · ');

async function _areaCoverOpts(app: App, area: Area): Promise<AreaCover> {
  const photo = await _bzHeroPhoto(app, 'area', area.id);
  if (!photo) return { photo: '', credit: '' };
  const [first, ...others] = await photosOf(app, 'area', area.id, area).catch(() => []);
  const credit = first && creditOf(first);
  const more: NonNullable<AreaCover['more']> = [];
  for (const one of others.slice(0, mostAreaPhotos - 1)) {
    const src = await pictureOf(app, one.id);
    if (src) more.push({ src, credit: creditOf(one) });
  }
  return {
    photo,
    credit: credit ? `Photo: ${credit}${first?.photoFrom === 'wikimedia' ? ', via Wikimedia Commons' : ''}` : '',
    ...(more.length && { more }),
  };
}

export function makeHomeAreas(app: App): HomeAreas {
  const { store } = app;
  const _areaAll = (): Area[] => store.getAll('area');
  const _areaForProp = (home: Placed & { id?: string }, areas: readonly Area[] = _areaAll()): Area | undefined =>
    areas.length ? _areaPick(home, areas, new Set(home.id ? store.getLinked(home.id) : [])) : undefined;

  return {
    _areaCoverOpts: (area) => _areaCoverOpts(app, area),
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
    parts: areaSections.flatMap(([key, label]): AreaOnPage['parts'] => (text(area[key]) ? [[label, text(area[key])]] : [])),
  }));
}
