import type { App } from '#core/server/app.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { areaSections, type Area, type Property } from '../../shared/home-records.ts';
import type { AreaOnPage } from '../../shared/zone-payload.ts';

const plain = (value: unknown): string => text(value).toLowerCase();

/** The area that a home lies in: the one it is linked to, else the narrowest that names its place. */
export function areaOf(areas: readonly Area[], property: Property, linked: readonly string[]): Area | undefined {
  const zip = text(property.zip).slice(0, 5);
  const score = (area: Area): number => {
    const name = plain(area.name);
    if (linked.includes(area.id)) return 5;
    if (name && name === plain(property.subdivision)) return 4;
    if (zip && text(area.zips).includes(zip) && name === plain(property.city)) return 3;
    if (name && name === plain(property.city)) return 2;
    return zip && text(area.zips).includes(zip) ? 1 : 0;
  };
  const best = areas.map((area) => ({ area, score: score(area) })).toSorted((a, b) => b.score - a.score)[0];
  return best?.score ? best.area : undefined;
}

/** What the agent wrote of the areas in which these homes lie, each once. */
export function areasOnPage({ store }: App, properties: readonly Property[]): AreaOnPage[] {
  const areas = store.getAll('area').filter((area) => areaSections.some(([key]) => text(area[key])));
  const found = properties.flatMap((property) => areaOf(areas, property, store.getLinked(property.id)) ?? []);
  return [...new Map(found.map((area) => [area.id, area])).values()].map((area) => ({
    id: area.id,
    name: firstText(area, 'name'),
    ...(area.photoOrder?.[0] && { heroKey: area.photoOrder[0] }),
    parts: areaSections.flatMap(([key, label]): AreaOnPage['parts'] => (text(area[key]) ? [[label, text(area[key])]] : [])),
  }));
}
