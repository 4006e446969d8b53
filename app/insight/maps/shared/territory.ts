import { route, type Route } from '#core/shared/route.ts';

/** The most records that are listed of one layer in one city. */
export const mostListed = 400;
export const noCity = '(no city)';
export const homesLayer = 'homes';

export interface MapRow {
  id: string;
  name: string;
  /** The company of a person, a lead or a deal; empty for a company. */
  co: string;
  /** Where it is of another type than its layer. */
  type?: string;
}
export interface MapCity {
  /** As it was first written. */
  label: string;
  n: number;
  counts: { [layer: string]: number };
  by: { [layer: string]: MapRow[] };
}
export interface MapState {
  counts: { [layer: string]: number };
  companies: number;
  contacts: number;
  leads: number;
  /** By the city in lower case. */
  cities: { [city: string]: MapCity };
  /** Some list of the state was cut. */
  capped: boolean;
}
export interface MapLayer {
  id: string;
  label: string;
  color: string;
  /** The type of its records. */
  entity: string;
  total: number;
}

/** What is worth doing, each with the accounts that it is about. */
export const moveKeys = ['closing', 'trips', 'fit', 'won', 'unscored'] as const;
export type MoveKey = (typeof moveKeys)[number];
export interface Move {
  n: number;
  ids: string[];
}
/** By state, so that a territory counts its own. */
export type Moves = { [Key in MoveKey]?: { [state: string]: Move } };

export interface MapData {
  ok: true;
  states: { [state: string]: MapState };
  layers: MapLayer[];
  /** By layer, the records that can't be placed. */
  unplaced: { [layer: string]: number };
  /** Which these are; no more than are listed in a city. */
  offMap: { [layer: string]: MapRow[] };
  scanned: number;
  gaps: { [state: string]: { noContactIds: string[]; events: number } };
  /** Accounts whose website is not known. */
  noDomain: number;
  moves: Moves;
  /** The industry packs that are in use. */
  packs: string[];
}
/** With ids, only these records and none else count. */
export const geoMap: Route<{ ids?: string[] }, MapData> = route('POST', '/api/geo/map');
/** The cities that a postal code covers, in lower case, as the book's own addresses tell. */
export const zipCities: Route<{ zip: string }, { ok: true; cities: string[] }> = route('GET', '/api/geo/zip');

export interface IcpCandidate {
  name: string;
  domain: string;
  city: string;
  state: string;
  why: string;
}
export const icpFind: Route<{ state: string }, { ok: true; candidates: IcpCandidate[] } | { ok: false; error: string; needsAi?: boolean }> =
  route('POST', '/api/geo/icp-find');
/** Fills in the websites of accounts from the mail addresses of their people. */
export const enrichDomains: Route<object, { ok: true; updated: number }> = route('POST', '/api/companies/enrich-domains');

export const bulkActions = ['enroll', 'task'] as const;
export type BulkAction = (typeof bulkActions)[number];
export interface BulkItem {
  type: string;
  id: string;
}
export interface BulkDone {
  ok: true;
  done: number;
  skipped: number;
  results: { ok: boolean; note?: string }[];
}
export const geoBulk: Route<{ action: BulkAction; items: BulkItem[]; sequenceId?: string; text?: string }, BulkDone> = route(
  'POST',
  '/api/geo/bulk',
);

/** Keeps where a home stands, so that it is looked up once. */
export const placeHome: Route<{ propertyId: string; lat: number; lon: number }, { ok: true }> = route('POST', '/api/geo/homes/place');
export interface MapHome {
  type: string;
  id: string;
  address: string;
  city: string;
  state: string;
  zip: string;
  lat?: number;
  lon?: number;
  price?: string | number;
  status?: string;
  propertyId?: string;
}
/** The homes that stand in these states, where a pack keeps homes. */
export const homesOnMap: Route<{ states: string }, { ok: true; homes: MapHome[] }> = route('GET', '/api/geo/homes');

/** A short-lived right to draw Apple's maps. */
export const mapToken: Route<object, { ok: true; token: string; ttl: number }> = route('GET', '/api/maps/token');
