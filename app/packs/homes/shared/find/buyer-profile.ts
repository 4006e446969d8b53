// What a buyer looks for. The buyer's page and the agent's install share it, as all that stands beside it.
export interface AreaEntry {
  name: string;
  /** Whether it is a place that the agent serves, and not only read from free words. */
  known: boolean;
}
export interface BuyerProfile {
  priceMin: number | null;
  priceMax: number | null;
  bedsMin: number | null;
  bathsMin: number | null;
  sqftMin: number | null;
  sqftMax: number | null;
  lotMinAcres: number | null;
  areas: AreaEntry[];
  kinds: string[];
  mustHaves: string[];
  dealBreakers: string[];
  timeline: string | null;
  financing: string | null;
  preApproved: boolean | null;
  preApprovedAmount: number | null;
  motivation: string[];
  extras: string[];
}
type NumberField = 'priceMin' | 'priceMax' | 'bedsMin' | 'bathsMin' | 'sqftMin' | 'sqftMax' | 'lotMinAcres' | 'preApprovedAmount';
const numberFields: readonly NumberField[] = [
  'priceMin',
  'priceMax',
  'bedsMin',
  'bathsMin',
  'sqftMin',
  'sqftMax',
  'lotMinAcres',
  'preApprovedAmount',
];
const listFields = ['kinds', 'mustHaves', 'dealBreakers', 'motivation', 'extras'] as const;

export function empty(): BuyerProfile {
  return {
    priceMin: null,
    priceMax: null,
    bedsMin: null,
    bathsMin: null,
    sqftMin: null,
    sqftMax: null,
    lotMinAcres: null,
    areas: [],
    kinds: [],
    mustHaves: [],
    dealBreakers: [],
    timeline: null,
    financing: null,
    preApproved: null,
    preApprovedAmount: null,
    motivation: [],
    extras: [],
  };
}

export function uniqPush(list: string[], item: string): void {
  if (!list.includes(item)) list.push(item);
}
export function addArea(areas: AreaEntry[], name: string, known: boolean): void {
  const same = areas.find((area) => area.name.toLowerCase() === name.toLowerCase());
  if (same) same.known ||= known;
  else areas.push({ name, known });
}
const mostItems = 40;
const isBlank = (value: unknown): boolean => value === null || value === undefined || value === '';

/** The one shape in which a profile travels and is kept; whatever else was sent is left out. */
export function clean(given: unknown): BuyerProfile {
  const from = Object(given) as Record<string, unknown>;
  const listAt = (field: string): unknown[] => (Array.isArray(from[field]) ? (from[field] as unknown[]).slice(0, mostItems) : []);
  const textOf = (value: unknown, most: number): string =>
    isBlank(value) || typeof value === 'object' ? '' : String(value).slice(0, most);
  const profile = empty();
  profile.areas = listAt('areas').flatMap((area) => {
    const name = textOf(typeof area === 'object' ? Object(area).name : area, 80);
    return name ? [{ name, known: Boolean(Object(area).known) }] : [];
  });
  for (const field of listFields) profile[field] = listAt(field).flatMap((item) => textOf(item, 160) || []);
  for (const field of ['timeline', 'financing'] as const) profile[field] = textOf(from[field], 80) || null;
  profile.preApproved = isBlank(from['preApproved']) ? null : from['preApproved'] !== false && from['preApproved'] !== 0;
  for (const field of numberFields) {
    const value = isBlank(from[field]) ? Number.NaN : Number(from[field]);
    profile[field] = Number.isFinite(value) && value >= 0 ? value : null;
  }
  return profile;
}

export interface Options {
  /** The places that the agent serves. */
  areas?: readonly (string | { name: string })[];
  budgetSteps?: readonly number[];
  /** How many questions at most. */
  max?: number;
}

export const areaNames = ({ areas = [] }: Options): string[] =>
  areas.map((area) => (typeof area === 'string' ? area : area.name)).filter(Boolean);
