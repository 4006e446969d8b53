import { type Rgb, rounded } from '#frame/themes/shared/colour.ts';
import { parseColour } from '../colour.ts';

/** How much light a colour gives, as the contrast rules of the web count it. */
export function luminance(rgb: Rgb): number {
  const [red, green, blue] = rgb.map((channel) => {
    const share = channel / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

const scaled = ([red, green, blue]: Rgb, by: number): Rgb => [red * by, green * by, blue * by];

function hex(rgb: Rgb): string {
  return `#${rounded(rgb)
    .map((channel) => channel.toString(16).padStart(2, '0'))
    .join('')}`;
}

/** A band in a colour of the user's own, made dark enough for white type; undefined for what is no colour. */
export function ownGradient(text: string): string | undefined {
  let colour = parseColour(text);
  if (!colour) return undefined;
  for (let step = 0; step < 40 && 1.05 / (luminance(colour) + 0.05) < 4.5; step++) colour = scaled(colour, 0.94);
  return `linear-gradient(135deg, ${hex(colour)} 0%, ${hex(scaled(colour, 0.72))} 100%)`;
}
