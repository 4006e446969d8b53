/** Seconds that the view rests at a place, and that it takes to the next. */
export const DWELL = 80;
export const TRAVEL = 50;

export interface Spot {
  x: number;
  y: number;
}
export type PlaceKey = 'home' | 'veil' | 'spiral' | 'giant' | 'ember';

/** The stations of the journey; the last leads back to the first. */
export const PLACES: readonly (Spot & { key: PlaceKey })[] = [
  { key: 'home', x: 0, y: 0 },
  { key: 'veil', x: 2300, y: -500 },
  { key: 'spiral', x: 4500, y: 300 },
  { key: 'giant', x: 3600, y: 1900 },
  { key: 'ember', x: 1200, y: 1500 },
];
/** The size of every place's picture. */
export const picture = { width: 1600, height: 1000 };

const ease = (share: number): number => (1 - Math.cos(Math.PI * share)) / 2;

export function isTravelling(time: number): boolean {
  return time % (DWELL + TRAVEL) > DWELL;
}

/** Where the view is after `t` seconds, on its way around the places, with a slow sway of its own. */
export function camAt(t: number, places: readonly Spot[] = PLACES): Spot {
  const time = Number.isFinite(t) && t > 0 ? t : 0;
  const leg = DWELL + TRAVEL;
  const at = Math.floor(time / leg) % places.length;
  const { x = 0, y = 0 } = places[at] ?? {};
  const next = places[(at + 1) % places.length] ?? { x, y };
  const travelled = ease(Math.max(0, ((time % leg) - DWELL) / TRAVEL));
  return {
    x: x + (next.x - x) * travelled + Math.sin(0.045 * time) * 26,
    y: y + (next.y - y) * travelled + Math.cos(0.037 * time) * 16,
  };
}
