import { route, type Route } from '#core/shared/route.ts';
import type { Scene, Weather } from './weather.ts';

export const frameKinds = ['theme', 'water', 'space', 'streaks', 'image', 'daylight', 'weather'] as const;
export type FrameKind = (typeof frameKinds)[number];

/** The backdrop of the bars, as the user chose it; `theme` is none. */
export interface Frame {
  kind: FrameKind;
  /** The user's picture, as a data address. */
  image?: string;
  /** A place for the sky, in place of the one that is found. */
  lat?: number;
  lon?: number;
  /** A weather that stays. */
  wx?: Scene;
}

export interface Point {
  lat: number;
  lon: number;
}
/** The middle of the homes on file. */
export const frameWhere: Route<object, Point & { ok: true; source: string }> = route('GET', '/api/frame/where');
export const frameWeather: Route<Point, Weather & { ok: true }> = route('GET', '/api/frame/weather');
