import { route, type Route } from '#core/shared/route.ts';

/** The source of contacts who were taken from a county's roll: owners whom the agent has yet to meet. */
export const countyRecord = 'County record';

/** What a field of a county's parcel roll holds. */
export const countyRoles = [
  'parcel',
  'owner',
  'mail',
  'mailCity',
  'address',
  'city',
  'zip',
  'deedDate',
  'deedNumber',
  'saleDate',
  'salePrice',
  'yearBuilt',
  'sqft',
  'lot',
  'subdivision',
  'use',
  'value',
  'lat',
  'lon',
] as const;
export type CountyRole = (typeof countyRoles)[number];

/** The field of each role; a numbered run of fields together makes one value. */
export type RoleMap = { [Role in CountyRole]?: string | string[] };

export interface LayerField {
  name: string;
  type: string;
}

/** A county whose roll can be read, whether the app knows it or the user found it. */
export interface County {
  id: string;
  name: string;
  /** Two letters. */
  state: string;
  covers: string;
  note: string;
  kind: 'arcgis';
  /** Of the layer. */
  url: string;
  /** How the roll writes its owners; empty where nobody has said. */
  nameOrder: 'last-first' | 'first-last' | '';
  map: RoleMap;
  /** The text fields that hold dates as eight digits. */
  dateText: { [field: string]: 'yyyymmdd' };
  /** Its homes' zips have the four digits behind them, at least some. */
  longZips?: boolean;
}

/** What the latest read of a county found. */
export interface ReadCounts {
  /** Homes that changed hands. */
  homes: number;
  /** Of them, homes that were on file. */
  changedOwner: number;
  /** Of them, homes whose owner's post goes elsewhere. */
  absentee: number;
}

/** A county that the user watches, with their patch in it. */
export interface CountySource extends Partial<Pick<County, 'name' | 'state' | 'url' | 'nameOrder' | 'map' | 'dateText' | 'longZips'>> {
  id: string;
  /** A known county, or the id under which one that the user found was saved. */
  county: string;
  zips?: string[];
  cities?: string[];
  /** Deeds of the last so many days. */
  days?: number;
  homesOnly?: boolean;
  /** Read again once a day. */
  auto?: boolean;
  lastRunAt?: string;
  last?: ReadCounts;
  /** Why the latest read failed; empty since one that didn't. */
  failed?: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    countySources: CountySource[];
  }
}

/** One home as the roll has it, beside what was made of it. */
export interface SampleRow extends Record<'owner' | 'name' | 'mail' | 'address' | 'city' | 'zip' | 'deed' | 'price', string> {}

/** A layer that was read, with the map that was guessed or given. */
export interface Probe {
  url: string;
  name: string;
  map: RoleMap;
  roles: { role: CountyRole; label: string; needed: boolean }[];
  fields: LayerField[];
  /** Needed roles for which the layer has no field. */
  missing: CountyRole[];
  dateText: County['dateText'];
  can: { owner: boolean; sold: boolean };
  canFilterHomes: boolean;
  sample: SampleRow[];
}

/** A layer that was found by a search, read, and carries what is needed. */
export interface Candidate {
  title: string;
  name: string;
  /** Who published it. */
  owner: string;
  url: string;
  dates: { name: string; last30: number }[];
}
/** A layer met on a county's own map server. */
export interface RankedLayer extends Pick<Candidate, 'title' | 'name' | 'url'> {
  score: number;
  can: { owner: boolean; sold: boolean };
}

type Done<More = object> = { ok: true } & More;

export const searchCounty: Route<{ q: string }, Done<{ candidates: Candidate[]; note: string; probed: number }>> = route(
  'POST',
  '/api/county/search',
);
/** Three real rows are read through the map before anything is saved. */
export const probeCounty: Route<{ url: string; map?: RoleMap }, Done<Probe>> = route('POST', '/api/county/probe');
/** Walks a county's own map server, folder by folder. */
export const crawlCounty: Route<{ url: string }, Done<{ layers: RankedLayer[]; read: number }>> = route('POST', '/api/county/crawl');

/** A source with what its county is called and can tell. */
export interface ShownSource extends CountySource {
  name: string;
  can: { owner: boolean; sold: boolean };
}
/** A county that the app knows. */
export interface KnownCounty extends Pick<County, 'id' | 'name' | 'state' | 'covers' | 'note'> {
  canFilterHomes: boolean;
}
/** What the dialog offers before anything is chosen. */
export const countyOptions: Route<
  object,
  Done<{
    known: KnownCounty[];
    /** The known county that is proposed; empty where the homes on file lie in no state of theirs. */
    near: string;
    sources: ShownSource[];
    zips: { zip: string; n: number }[];
  }>
> = route('GET', '/api/county/options');

/** As typed, or as a list. */
export type Places = string | string[];
export interface SaveSource {
  county: string;
  zips?: Places;
  cities?: Places;
  days?: number;
  homesOnly?: boolean;
  auto?: boolean;
  run?: boolean;
  url?: string;
  map?: RoleMap;
  name?: string;
  nameOrder?: string;
}
export const saveSource: Route<SaveSource, Done<{ id: string; sources: ShownSource[] }>> = route('POST', '/api/county/sources/save');
export const updateSource: Route<
  { id: string; remove?: boolean } & Partial<Pick<SaveSource, 'zips' | 'cities' | 'days' | 'homesOnly' | 'auto' | 'name'>>,
  Done<{ sources: ShownSource[] }>
> = route('POST', '/api/county/sources/update');
export const runSource: Route<{ id: string }, Done> = route('POST', '/api/county/sources/run');

/** A home that changed hands. */
export interface SoldRow extends Record<'propertyId' | 'address' | 'city' | 'zip' | 'owner' | 'was' | 'deed', string> {
  /** 0 where the county has none for this deed. */
  price: number;
  /** It was on file before. */
  known: boolean;
  away: boolean | undefined;
  /** The owner is a contact. */
  contact: boolean;
}
export interface ReadReport extends ReadCounts {
  county: string;
  at: string;
  days: number;
  /** The first of them, the latest deed first. */
  rows: SoldRow[];
  /** Not all were read. */
  more: boolean;
}
export interface PullState {
  running: boolean;
  /** The name of the county that is read. */
  county: string;
  log: string[];
  report: ReadReport | null;
  /** Why the latest read failed. */
  failed: string;
}
export const pullStatus: Route<object, Done<PullState & { sources: ShownSource[] }>> = route('GET', '/api/county/pull/status');

/** Looks up the owners of the homes on file. */
export const fillOwners: Route<{ id: string }, Done> = route('POST', '/api/county/owners/fill');
export interface OwnersState {
  running: boolean;
  log: string[];
  failed: string;
  report: { found: number; looked: number; away: number; missed: number } | null;
}
/** `error` stands beside `ok`, as the reason of the latest fill that failed. */
export const ownersStatus: Route<object, Done<Omit<OwnersState, 'failed'> & { error: string }>> = route('GET', '/api/county/owners/status');
/** Makes a home's owner a contact, or finds the one on file, and links the two. */
export const recordOwner: Route<{ propertyId: string }, Done<{ made: boolean; name: string; contactId: string }>> = route(
  'POST',
  '/api/county/owner/record',
);
