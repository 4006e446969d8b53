/** Red, green and blue, each from 0 to 255. */
export type Rgb = readonly [red: number, green: number, blue: number];

/** Each channel of `from` moved toward `to` by a share from 0 to 1. */
export function mix(from: Rgb, to: Rgb, share: number): Rgb {
  const channel = (at: 0 | 1 | 2): number => from[at] + (to[at] - from[at]) * share;
  return [channel(0), channel(1), channel(2)];
}

export function rounded([red, green, blue]: Rgb): Rgb {
  return [Math.round(red), Math.round(green), Math.round(blue)];
}

/** How bright a colour is, from 0 for black to 1 for white. */
export function _frameLumOf([red, green, blue]: Rgb): number {
  return (0.2126 * red + 0.7152 * green + 0.0722 * blue) / 255;
}

function channelsOf(text: string): number[] {
  const [, hex] = /^#([\da-f]{3}|[\da-f]{6})$/i.exec(text) ?? [];
  if (hex) return (hex.length === 3 ? hex.replace(/./g, '$&$&') : hex).match(/../g)?.map((pair) => Number.parseInt(pair, 16)) ?? [];
  const [, inner] = /^rgba?\((.*)\)$/i.exec(text) ?? [];
  return inner?.match(/[\d.]+/g)?.map(Number) ?? [];
}

/** Reads `#rgb`, `#rrggbb`, `rgb(…)` and `rgba(…)`; null for any other text. */
export function _frameCssRgb(text: string): Rgb | null {
  const [red, green, blue] = channelsOf(text.trim());
  return red === undefined || green === undefined || blue === undefined ? null : [red, green, blue];
}
