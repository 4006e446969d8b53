import { seeded } from './random.ts';

/** Stars repeat over tiles of this size, so that the sky never ends. */
export const tile = { width: 2400, height: 1700 };

export interface Star {
  x: number;
  y: number;
  size: number;
  light: number;
  /** How much of the journey it moves by: near stars pass faster. */
  depth: number;
  twinkle: number;
  phase: number;
  tint: string;
}

interface Layer {
  until: number;
  depth: number;
  smallest: number;
  largest: number;
}
const layers: Layer[] = [
  { until: 240, depth: 0.16, smallest: 1, largest: 1.5 },
  { until: 365, depth: 0.3, smallest: 1.3, largest: 2.1 },
  { until: 420, depth: 0.5, smallest: 1.9, largest: 3.2 },
];
const warm = '255,236,205';
const cool = '200,220,255';
const white = '255,255,255';

/** The same 420 stars at every start. */
export function seedStars(): Star[] {
  const random = seeded(20261202);
  const between = (least: number, most: number): number => least + random() * (most - least);
  const stars: Star[] = [];
  for (const { until, depth, smallest, largest } of layers) {
    while (stars.length < until) {
      stars.push({
        x: between(0, tile.width),
        y: between(0, tile.height),
        size: between(smallest, largest),
        light: between(0.45, 1),
        depth,
        twinkle: between(0.3, 1.7),
        phase: between(0, 6.28),
        tint: random() < 0.16 ? warm : random() < 0.3 ? cool : white,
      });
    }
  }
  return stars;
}
