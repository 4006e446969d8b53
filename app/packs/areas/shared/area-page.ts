import { route, type Route } from '#core/shared/route.ts';
import type { CensusFigures } from '#insight/maps/shared/census.ts';
import type { AreaSection } from '#packs/homes/shared/home-records.ts';

type Done<More = object> = { ok: true } & More;

/** A town or a point of interest, and how many miles away it lies. */
export interface Near {
  title: string;
  mi: number;
}
export interface NamedPlace {
  name: string;
  mi: number | undefined;
}
export interface AreaPlace {
  lat: number;
  lon: number;
  display: string;
  town: string;
  county: string;
  /** What it was found by. */
  via: string;
}
export interface AreaLead {
  title: string;
  description: string;
  extract: string;
  url: string;
}
interface HighLow {
  hi: number;
  lo: number;
}
/** The last year's weather, in degrees Fahrenheit and inches. */
export interface AreaClimate {
  jul: HighLow | undefined;
  jan: HighLow | undefined;
  rainyDays: number;
  hotDays: number;
  freezingDays: number;
  rainIn: number;
  days: number;
}

export const placeKinds = [
  'beaches',
  'parks',
  'trails',
  'attractions',
  'markets',
  'groceries',
  'hospitals',
  'colleges',
  'libraries',
  'stations',
  'marinas',
  'highways',
] as const;
export type PlaceKind = (typeof placeKinds)[number];

/** What public services say of an area. */
export interface AreaFacts {
  at: string;
  /** Changes with the fields by which the area was looked up. */
  key: string;
  loc?: AreaPlace;
  wiki?: AreaLead;
  near: Near[];
  places?: { [Kind in PlaceKind]: NamedPlace[] };
  climate?: AreaClimate;
  metros: Near[];
  census?: CensusFigures;
  /** What failed or came too late, each in a sentence. */
  errors: string[];
}

/** A free picture of the place, as it is offered. */
export interface PoolPhoto extends Record<'key' | 'url' | 'full' | 'thumb' | 'credit' | 'license' | 'source' | 'caption' | 'from', string> {
  w: number;
  h: number;
}
declare module '#packs/homes/shared/home-records.ts' {
  interface Area {
    areaFacts?: AreaFacts;
    areaPhotoPool?: { at?: string; photos?: PoolPhoto[] };
  }
}
declare module '#book/documents/shared/document.ts' {
  /** Whose picture it is, and under which licence it may be shown. */
  interface Document {
    credit?: string;
    license?: string;
    sourceUrl?: string;
    caption?: string;
    photoFrom?: string;
  }
}

export type AreaFields = Partial<Record<AreaSection, string>>;

/** Writes the sections anew from what is known of the place; nothing is saved. */
export const draftArea: Route<{ id: string; fields: AreaFields }, Done<{ draft: AreaFields; facts: number }>> = route(
  'POST',
  '/api/area/draft',
);

export interface OfferedPhoto extends Pick<PoolPhoto, 'key' | 'thumb' | 'caption' | 'credit' | 'license'> {
  /** It is on file already. */
  have: boolean;
}
/** Free pictures of the place, as they were found last. */
export const areaPhotos: Route<{ id: string }, Done<{ photos: OfferedPhoto[] }>> = route('GET', '/api/area/photos');
export const findAreaPhotos: Route<{ id: string }, Done<{ photos: OfferedPhoto[] }>> = route('POST', '/api/area/photos/find');
/** The small picture of one that is offered, as an image. */
export const offeredThumb: Route<{ id: string; key: string }, unknown> = route('GET', '/api/area/photo');
export interface AddedPhoto extends Record<'id' | 'filename' | 'credit' | 'license', string> {}
export const addAreaPhotos: Route<{ id: string; picks: string[] }, Done<{ added: AddedPhoto[] }>> = route('POST', '/api/area/photos');

/** The page as buyers see it, from the fields as they stand in the editor. */
export const previewArea: Route<{ id: string; theme?: string; fields: AreaFields }, Done<{ html: string }>> = route(
  'POST',
  '/api/area/html',
);
