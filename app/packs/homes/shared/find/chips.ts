// Shows what a buyer looks for as chips, which can be taken off or rewritten.
import { stateName } from '#insight/maps/shared/us-states.ts';
import { lacked } from '../criteria.ts';
import { addArea, empty, uniqPush, type BuyerProfile } from './buyer-profile.ts';
import type { Options } from './buyer-profile.ts';
import { parse } from './buyer-text.ts';
import { cap, titleCase } from './plain-text.ts';
import { GROUPS, type Group } from './words.ts';

export function fmtMoney(value: number | null | undefined): string {
  if (value === null || value === undefined || !Number.isFinite(value)) return '';
  const millions = value / 1_000_000;
  if (millions >= 1) return `$${millions >= 10 ? Math.round(millions) : Math.round(millions * 100) / 100}M`;
  return value >= 1000 ? `$${Math.round(value / 1000)}K` : `$${Math.round(value)}`;
}
const fmtNum = (value: number): string => Math.round(value).toLocaleString('en-US');
const fmtAcres = (value: number): string => `${value} ${value === 1 ? 'acre' : 'acres'}`;

export interface Chip {
  id: string;
  label: string;
  /** Shown as not certain. */
  soft?: true;
  /** Something that is not wanted. */
  neg?: true;
}
export interface ChipGroup {
  group: Group;
  items: Chip[];
}

const range = (low: number | null, high: number | null, write: (value: number) => string, unit = ''): string => {
  if (low !== null && high !== null) return `${write(low)}–${write(high)}${unit}`;
  return high === null ? `${write(low ?? 0)}+${unit}` : `Up to ${write(high)}${unit}`;
};

export function chips(profile: BuyerProfile): ChipGroup[] {
  const { priceMin, priceMax, bedsMin, bathsMin, sqftMin, sqftMax, lotMinAcres, preApproved, preApprovedAmount, financing, timeline } =
    profile;
  const listed = (field: 'kinds' | 'mustHaves' | 'dealBreakers' | 'motivation' | 'extras', more: Partial<Chip> = {}): Chip[] =>
    profile[field].map((label, at) => ({ id: `${field}:${at}`, label, ...more }));
  const one = (id: string, label: string | false | null): Chip[] => (label ? [{ id, label }] : []);
  const approved = preApproved
    ? `Pre-approved${preApprovedAmount ? ` for ${fmtMoney(preApprovedAmount)}` : ''}`
    : preApproved === false && !financing && 'Not pre-approved yet';
  const items: Record<Group, Chip[]> = {
    Where: profile.areas.map(({ name, known }, at) => ({ id: `areas:${at}`, label: name, ...(!known && { soft: true as const }) })),
    Budget: one('price', (priceMin !== null || priceMax !== null) && range(priceMin, priceMax, fmtMoney)),
    Size: [
      ...one('bedsMin', bedsMin !== null && `${bedsMin}+ ${bedsMin === 1 ? 'bed' : 'beds'}`),
      ...one('bathsMin', bathsMin !== null && `${bathsMin}+ ${bathsMin === 1 ? 'bath' : 'baths'}`),
      ...one('sqft', (sqftMin !== null || sqftMax !== null) && range(sqftMin, sqftMax, fmtNum, ' sq ft')),
      ...one('lotMinAcres', lotMinAcres !== null && `${fmtAcres(lotMinAcres)}+`),
    ],
    'Kind of home': listed('kinds'),
    'Must-haves': listed('mustHaves'),
    'Deal-breakers': listed('dealBreakers', { neg: true }),
    When: [...one('timeline', timeline), ...listed('motivation')],
    Money: [...one('preApproved', approved), ...one('financing', financing)],
    'Also mentioned': listed('extras', { soft: true }),
  };
  return GROUPS.map((group) => ({ group, items: items[group] }));
}

export function removeChip(profile: BuyerProfile, id: string): BuyerProfile {
  const [field = '', at] = id.split(':');
  const list = profile[field as keyof BuyerProfile];
  if (at !== undefined && Array.isArray(list)) list.splice(Number(at), 1);
  else if (field === 'price') Object.assign(profile, { priceMin: null, priceMax: null });
  else if (field === 'sqft') Object.assign(profile, { sqftMin: null, sqftMax: null });
  else if (field === 'preApproved') Object.assign(profile, { preApproved: null, preApprovedAmount: null });
  else if (Object.hasOwn(profile, field)) Object.assign(profile, { [field]: Array.isArray(list) ? [] : null });
  return profile;
}

const GROUP_FIELDS: Record<Group, readonly (keyof BuyerProfile)[]> = {
  Where: ['areas'],
  Budget: ['priceMin', 'priceMax'],
  Size: ['bedsMin', 'bathsMin', 'sqftMin', 'sqftMax', 'lotMinAcres'],
  'Kind of home': ['kinds'],
  'Must-haves': ['mustHaves'],
  'Deal-breakers': ['dealBreakers'],
  When: ['timeline', 'motivation'],
  Money: ['preApproved', 'preApprovedAmount', 'financing'],
  'Also mentioned': ['extras'],
};

const saysWhere = /^(?:in|near|around|by|close to|within|\d+ (?:min|mile|hour)\w*)\b/i;

/** What was typed into a group, read as that group suggests. */
function parseFor(group: Group, text: string, options: Options): BuyerProfile {
  if (group === 'Where') {
    const names = text.split(/[,;/]| or /).flatMap((name) => (stateName(name) ? [] : name.trim() || []));
    if (names.length > 1) {
      // In "Portland, Oregon 97202" the state is no place of its own.
      const areas = names.flatMap((name) => parseFor(group, name, options).areas).filter(({ name }) => !stateName(name));
      return { ...empty(), areas };
    }
    const found = parse(saysWhere.test(text) ? text : `in ${text}`, options);
    return found.areas.length ? found : { ...empty(), areas: [{ name: titleCase(text), known: false }] };
  }
  if (group === 'Budget') {
    const isBare = /^\d/.test(text) && !/[km$]/i.test(text) && Number(text) < 10_000;
    return parse(`budget ${text}${isBare ? (Number(text) < 20 ? 'm' : 'k') : ''}`, options);
  }
  if (group === 'Size') {
    // "3", or "1500-2000".
    const [least = ''] = /\d+$/.exec(text.replaceAll(',', '').replace(/\+$/, '')) ?? [];
    return parse(least ? `${text.replace(/\+$/, '')} ${Number(least) < 20 ? 'beds' : 'sq ft'}` : text, options);
  }
  if (group !== 'Deal-breakers') return parse(text, options);
  // Whom "no garage" puts off wants one.
  const [, wanted] = lacked.exec(text) ?? [];
  if (wanted) return parse(wanted, options);
  const found = parse(`no ${text}`, options);
  return { ...found, dealBreakers: found.dealBreakers.length ? found.dealBreakers : [cap(text)], mustHaves: [] };
}

/** Adds what a parse found in these fields; tells whether there was any. `keepsOwn` leaves single values that are set. */
function land(profile: BuyerProfile, found: BuyerProfile, fields: readonly (keyof BuyerProfile)[], keepsOwn = false): boolean {
  let isAny = false;
  for (const field of fields) {
    const value = found[field];
    if (value === null || (Array.isArray(value) && !value.length)) continue;
    isAny = true;
    if (field === 'areas') for (const { name, known } of found.areas) addArea(profile.areas, name, known);
    else if (Array.isArray(value)) for (const item of value as string[]) uniqPush(profile[field] as string[], item);
    else if (!keepsOwn || profile[field] === null) Object.assign(profile, { [field]: value });
  }
  return isAny;
}

export function applyEdit(profile: BuyerProfile, group: Group, typed: string, options: Options = {}, replaceId?: string): BuyerProfile {
  if (replaceId) removeChip(profile, replaceId);
  const text = typed.trim();
  if (!text) return profile;
  const found = parseFor(group, text, options);
  if (land(profile, found, GROUP_FIELDS[group])) return profile;
  const others = (Object.keys(found) as (keyof BuyerProfile)[]).filter((field) => field !== 'extras');
  if (land(profile, found, others, true)) return profile;
  const words = cap(text);
  if (group === 'When') profile.timeline = words;
  else uniqPush(profile[group === 'Kind of home' ? 'kinds' : group === 'Must-haves' ? 'mustHaves' : 'extras'], words);
  return profile;
}
