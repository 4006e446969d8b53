import { route, type Route } from '#core/shared/route.ts';
import type { LocalInsights } from '#packs/homes/shared/home-records.ts';

/** Where a home lies. Each text is empty where the Census doesn't say. */
export interface HomePoint extends Record<'tract' | 'tractName' | 'county' | 'countyName' | 'place' | 'state' | 'stateFips', string> {
  lat: number;
  lon: number;
  /** The home's own coordinates, or those that the Census finds for its address. */
  source: 'county' | 'census';
}
export interface School extends Record<'name' | 'district' | 'level' | 'grades' | 'city', string> {
  enrollment: number;
  /** Pupils for each teacher. */
  ratio: number;
  charter: boolean;
  dist?: number;
}
export const nearbyKinds = ['grocery', 'park', 'cafe', 'restaurant', 'pharmacy', 'clinic', 'gym', 'transit'] as const;
export type NearbyKind = (typeof nearbyKinds)[number];
export interface Nearby {
  radiusMi: 3;
  counts: Record<NearbyKind, number>;
  within1: Record<NearbyKind, number>;
  nearest: { [Kind in NearbyKind]?: { name: string; dist: number } };
}
export interface Air {
  aqi?: number;
  band: string;
  pm25?: number;
  ozone?: number;
  at: string;
}
/** Reported crimes of the last full year for each 100,000 people. */
export interface Crime {
  agency?: string;
  year?: string;
  violent?: number;
  property?: number;
  /** The same in the whole country. */
  usViolent?: number;
  usProperty?: number;
  /** Why there is nothing to show. */
  none?: string;
}
/** The sections of a reading; one that never answered is null. */
export interface Surroundings {
  schools?: School[] | null;
  nearby?: Nearby | null;
  air?: Air | null;
  crime?: Crime | null;
}
export type SectionKey = keyof Surroundings;
export const sectionTitles: Readonly<Record<SectionKey, string>> = {
  schools: 'Schools',
  nearby: 'What is near',
  air: 'Air',
  crime: 'Reported crime',
};
declare module '#packs/homes/shared/home-records.ts' {
  interface LocalInsights extends Surroundings {}
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The user's own key for the crime figures of the FBI. */
    fbiCrimeKey: string;
  }
}

type Done<More = object> = { ok: true } & More;
interface About {
  type: string;
  id: string;
}

/** What lies around a home; `force` reads it anew though a fresh reading is kept. */
export const localInsights: Route<About & { force: boolean }, Done<{ insights: LocalInsights }>> = route('POST', '/api/local-insights');
export const localInsightsSection: Route<About & { section: string }, Done<{ insights: LocalInsights }>> = route(
  'POST',
  '/api/local-insights/section',
);
export const saveCrimeKey: Route<{ key: string }, Done> = route('POST', '/api/local-insights/key');
export const localInsightsHtml: Route<About & { mode?: string; theme?: string }, Done<{ html: string; subject: string }>> = route(
  'GET',
  '/api/local-insights/html',
);
