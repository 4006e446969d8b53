import type { Rgb } from '#frame/themes/shared/colour.ts';

interface Hsl {
  /** Degrees. */
  hue: number;
  /** From 0 to 1, as the next. */
  saturation: number;
  lightness: number;
}
/** The two colours between which a record's band runs. */
export interface Stops {
  a: string;
  b: string;
}

const violet: Rgb = [147, 51, 234];
const grey: Stops = { a: '#334155', b: '#64748b' };
const greyBelow = 0.12;

/** Reads `rgb(…)`, `rgba(…)` and `#` with 3, 4, 6 or 8 digits; how much shines through is left out. */
export function parseColour(text: string): Rgb | undefined {
  const channels = /^\s*rgba?\(\s*(\d+)[\s,]+(\d+)[\s,]+(\d+)/i.exec(text)?.slice(1).map(Number);
  const digits = /^\s*#([\da-f]{3,8})\s*$/i.exec(text)?.[1] ?? '';
  const pairs = digits.length <= 4 ? digits.slice(0, 3).replace(/./g, '$&$&') : digits.length % 2 ? '' : digits.slice(0, 6);
  const [red, green, blue] = channels ?? (pairs.match(/../g) ?? []).map((pair) => Number.parseInt(pair, 16));
  return red === undefined || green === undefined || blue === undefined ? undefined : [red, green, blue];
}

export function toHsl(rgb: Rgb): Hsl {
  const [red, green, blue] = rgb.map((channel) => channel / 255) as [number, number, number];
  const most = Math.max(red, green, blue);
  const least = Math.min(red, green, blue);
  const spread = most - least;
  const lightness = (most + least) / 2;
  if (!spread) return { hue: 0, saturation: 0, lightness };
  const saturation = spread / (lightness > 0.5 ? 2 - most - least : most + least);
  const sixth =
    most === red
      ? (green - blue) / spread + (green < blue ? 6 : 0)
      : most === green
        ? (blue - red) / spread + 2
        : (red - green) / spread + 4;
  return { hue: sixth * 60, saturation, lightness };
}

export function toHex({ hue, saturation, lightness }: Hsl): string {
  const reach = saturation * Math.min(lightness, 1 - lightness);
  const channel = (offset: number): string => {
    const at = (offset + (((hue % 360) + 360) % 360) / 30) % 12;
    const value = lightness - reach * Math.max(-1, Math.min(at - 3, 9 - at, 1));
    return Math.round(value * 255)
      .toString(16)
      .padStart(2, '0');
  };
  return `#${channel(0)}${channel(8)}${channel(4)}`;
}

function within(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(most, value));
}

/** The second colour for each hue of the first, chosen so that no band runs through a muddy middle. */
const partners: readonly (readonly [below: number, partner: string])[] = [
  [18, '#c026d3'],
  [70, '#db2777'],
  [160, '#0891b2'],
  [200, '#4f46e5'],
  [255, '#0891b2'],
  [335, '#06b6d4'],
  [361, '#c026d3'],
];

/** The band of a record type, from the type's accent. */
export function accentStops(accent: string): Stops {
  const { hue, saturation, lightness } = toHsl(parseColour(accent) ?? violet);
  if (saturation < greyBelow) return grey;
  const a = toHex({ hue, saturation: Math.max(0.42, saturation), lightness: within(lightness, 0.3, 0.6) });
  return { a, b: partners.find(([below]) => hue < below)?.[1] ?? '#c026d3' };
}

/** The band in the theme's own colours; undefined when the theme's accent can't be read. */
export function themeStops(accent: string): Stops | undefined {
  const colour = parseColour(accent);
  if (!colour) return undefined;
  const read = toHsl(colour);
  if (read.saturation < greyBelow) return grey;
  const { hue } = read;
  const saturation = within(read.saturation, 0.38, 0.9);
  const lightness = within(read.lightness, 0.34, 0.56);
  const isWarm = hue < 90 || hue >= 330;
  const second = {
    hue: hue + (isWarm ? -18 : 24),
    saturation: Math.min(0.95, saturation + 0.08),
    lightness: within(lightness - 0.14, 0.22, 0.44),
  };
  return { a: toHex({ hue, saturation, lightness }), b: toHex(second) };
}
