import type { Rgb } from '#frame/themes/shared/colour.ts';
import { rgba } from '#frame/themes/shared/sky.ts';
import type { Scene } from '#frame/themes/shared/weather.ts';
import type { Wash } from './ink.ts';

type Stop = [colour: Rgb, alpha: number];
interface Painted {
  top: Stop;
  bottom: Stop;
  /** What the ink reckons with: all that moves over the sky, too. */
  ink: Wash;
}

const slate: Rgb = [86, 100, 122];
const mist: Rgb = [203, 213, 225];
const washes: Record<Exclude<Scene, 'clear'>, Painted> = {
  cloud: { top: [[100, 116, 139], 0.35], bottom: [[71, 85, 105], 0.35], ink: { a: 0.35, c: slate } },
  rain: { top: [[71, 85, 105], 0.42], bottom: [[51, 65, 85], 0.42], ink: { a: 0.42, c: slate } },
  drizzle: { top: [[100, 116, 139], 0.3], bottom: [[71, 85, 105], 0.3], ink: { a: 0.3, c: slate } },
  storm: { top: [[51, 65, 85], 0.5], bottom: [[30, 41, 59], 0.5], ink: { a: 0.5, c: slate } },
  fog: { top: [[203, 213, 225], 0.24], bottom: [[148, 163, 184], 0.22], ink: { a: 0.4, c: mist } },
  snow: { top: [[148, 163, 184], 0.28], bottom: [[100, 116, 139], 0.28], ink: { a: 0.35, c: mist } },
};

/** What a weather lays over the sky. */
export function washOf(scene: Scene): { layer: string; ink?: Wash } {
  if (scene === 'clear') return { layer: 'linear-gradient(transparent, transparent)' };
  const { top, bottom, ink } = washes[scene];
  return { layer: `linear-gradient(${rgba(...top)}, ${rgba(...bottom)})`, ink };
}
