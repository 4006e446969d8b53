import { text } from '#book/records/shared/first-text.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';
import { townKey } from './address-key.ts';
import type { Area } from './home-records.ts';

export const _areaNorm = (value: unknown): string => text(value).toLowerCase().replaceAll(/\s+/g, ' ');
/** The five-digit codes of an area as they were written; the first is its main one. An area may be named by its only one. */
export const _areaZips = ({ zips, name }: Pick<Area, 'zips' | 'name'>): string[] => (text(zips) || text(name)).match(/\b\d{5}\b/g) ?? [];

/** What of a home or a listing tells where it lies. */
export interface Placed {
  zip?: unknown;
  city?: unknown;
  state?: unknown;
  county?: unknown;
}

/** One for "OR" and "Oregon". */
const stateOf = ({ state }: Pick<Placed, 'state'>): string => _areaNorm(stateName(text(state)) ?? state);
const townOf = (name: unknown): string => townKey(text(name));
const countyOf = (name: unknown): string => townOf(name).replace(/ county$/, '');

/** How closely an area names a home's zip, town or county; 0 when the home lies elsewhere. */
export function areaCloseness(home: Placed): (area: Area) => number {
  const zip = text(home.zip).slice(0, 5);
  const [city, state, county] = [townOf(home.city), stateOf(home), countyOf(home.county)];
  return (area) => {
    const [kind, ofState] = [_areaNorm(area.areaKind), stateOf(area)];
    if (zip && _areaZips(area).includes(zip)) return kind === 'neighborhood' ? 85 : 80;
    // Many states have a Springfield and a Marion County.
    if (state && ofState && state !== ofState) return 0;
    // A neighbourhood is never found by its town alone: that would be any of the town's.
    if (city && townOf(area.city) === city) return kind === 'neighborhood' ? 0 : 60;
    if (city && kind !== 'county' && townOf(area.name) === city) return 50;
    return county && kind === 'county' && [area.county, area.name].some((name) => countyOf(name) === county) ? 30 : 0;
  };
}

/** The area that a home lies in: one it is linked to, else the one that names where it stands most closely. */
export function _areaPick(
  home: Placed | null | undefined,
  areas: readonly Area[],
  linked: ReadonlySet<string> = new Set(),
): Area | undefined {
  if (!home) return undefined;
  const closeness = areaCloseness(home);
  const score = (area: Area): number => (linked.has(area.id) ? 100 : closeness(area));
  let best: { area?: Area; score: number } = { score: 0 };
  for (const area of areas) {
    const own = score(area);
    if (own > best.score) best = { area, score: own };
  }
  return best.area;
}
