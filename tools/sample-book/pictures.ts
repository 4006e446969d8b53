import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Random } from './random.ts';

function slugOf(name: string): string {
  return name.toLowerCase().replace(/[^a-z0-9]+/g, '-');
}

function drawn(name: string, ending: string, mime: string): string | undefined {
  const file = join(import.meta.dirname, 'pictures', slugOf(name) + ending);
  return existsSync(file) ? `data:${mime};base64,${readFileSync(file, 'base64')}` : undefined;
}

/** The person's picture as a data address; most people have none and show their initials. */
export function faceOf(name: string): string | undefined {
  return drawn(name, '.jpg', 'image/jpeg');
}

export function drawnLogo(name: string): string | undefined {
  return drawn(name, '.svg', 'image/svg+xml');
}

const grounds = [
  '#1f2a37',
  '#12505c',
  '#3a6ea8',
  '#44525c',
  '#a4512a',
  '#20294a',
  '#4b2d22',
  '#2f5d3a',
  '#6b2f4a',
  '#f3ecd8',
  '#e9ecf6',
  '#f7efee',
];
const inks = ['#f2b064', '#9adbe8', '#c2492e', '#3fa79c', '#f3c65b', '#8fcfe0'];
const marks = [
  (ink: string, plain: string) => `<circle cx="20" cy="20" r="12" fill="${ink}"/><path fill="${plain}" d="M8 20h24a12 12 0 0 1-24 0z"/>`,
  (ink: string, plain: string) =>
    `<path fill="${plain}" d="M6 30 17 10l6 11 3-5 8 14z"/><path fill="${ink}" d="m17 10 6 11-4 2-3-3-4 3z"/>`,
  (ink: string, plain: string) => `<path fill="${plain}" d="M9 9h10v22H9z"/><path fill="${ink}" d="M21 9h10v10H21zM21 21h10v10H21z"/>`,
  (ink: string, plain: string) =>
    `<path fill="none" stroke="${plain}" stroke-width="5" d="M10 14c5-5 5 5 10 0s5 5 10 0"/><path fill="none" stroke="${ink}" stroke-width="5" d="M10 26c5-5 5 5 10 0s5 5 10 0"/>`,
  (ink: string, plain: string) => `<path fill="${ink}" d="m20 6 14 14-14 14z"/><path fill="${plain}" d="M20 6v28L6 20z"/>`,
  (ink: string, plain: string) =>
    `<path fill="none" stroke="${plain}" stroke-width="5" d="M28 12a11 11 0 1 0 0 16"/><circle cx="27" cy="20" r="4" fill="${ink}"/>`,
];

/** A small tile of a few shapes, in the manner of the drawn ones. */
export function makeLogo(random: Random): string {
  const ground = random.pick(grounds);
  const plain = ground > '#e' ? '#3b4668' : '#fff';
  const tile = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"><path fill="${ground}" d="M0 0h40v40H0z"/>${random.pick(marks)(random.pick(inks), plain)}</svg>`;
  return `data:image/svg+xml;base64,${Buffer.from(tile).toString('base64')}`;
}
