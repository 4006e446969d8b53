const named = new Map(
  Object.entries({
    black: '#000000',
    white: '#ffffff',
    gray: '#808080',
    grey: '#808080',
    silver: '#c0c0c0',
    whitesmoke: '#f5f5f5',
    ivory: '#fffff0',
    beige: '#f5f5dc',
    red: '#ff0000',
    crimson: '#dc143c',
    maroon: '#800000',
    tomato: '#ff6347',
    coral: '#ff7f50',
    orange: '#ffa500',
    gold: '#ffd700',
    yellow: '#ffff00',
    olive: '#808000',
    lime: '#00ff00',
    green: '#008000',
    teal: '#008080',
    aqua: '#00ffff',
    cyan: '#00ffff',
    blue: '#0000ff',
    navy: '#000080',
    indigo: '#4b0082',
    purple: '#800080',
    fuchsia: '#ff00ff',
    magenta: '#ff00ff',
    pink: '#ffc0cb',
    brown: '#a52a2a',
  }),
);
const rgbForm = /^rgba?\(\s*([\d.]+)[\s,]+([\d.]+)[\s,]+([\d.]+)(?:[\s,/]+([\d.]+)(%?))?\s*\)$/;
const hslForm = /^hsla?\(\s*(-?[\d.]+)(?:deg)?[\s,]+([\d.]+)%[\s,]+([\d.]+)%/;

function written(channels: number[]): string {
  if (channels.some(Number.isNaN)) return '';
  return `#${channels
    .map((channel) =>
      Math.round(Math.min(255, Math.max(0, channel)))
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`;
}

function channelsOf(colour: string): number[] {
  return [1, 3, 5].map((at) => parseInt(colour.slice(at, at + 2), 16));
}

function fromHsl(hue: number, saturation: number, lightness: number): string {
  const reach = saturation * Math.min(lightness, 1 - lightness);
  const channel = (offset: number): number => {
    const place = (offset + (((hue % 360) + 360) % 360) / 30) % 12;
    return 255 * (lightness - reach * Math.max(-1, Math.min(place - 3, 9 - place, 1)));
  };
  return written([0, 8, 4].map(channel));
}

/** A CSS colour as `#rrggbb`; empty for what is none, or mostly transparent. */
export function hex(value: unknown): string {
  const text = String(value ?? '')
    .slice(0, 80)
    .toLowerCase()
    .replace(/\s*!important/, '')
    .trim();
  if (text.includes('var(')) return '';
  if (/^#[\da-f]{3,4}$/.test(text)) return `#${text.slice(1, 4).replace(/./g, '$&$&')}`;
  if (/^#[\da-f]{6}([\da-f]{2})?$/.test(text)) return text.slice(0, 7);
  const rgb = rgbForm.exec(text);
  if (rgb) return Number(rgb[4] ?? 1) / (rgb[5] ? 100 : 1) < 0.5 ? '' : written(rgb.slice(1, 4).map(Number));
  const hsl = hslForm.exec(text);
  return hsl ? fromHsl(Number(hsl[1]), Number(hsl[2]) / 100, Number(hsl[3]) / 100) : (named.get(text) ?? '');
}

const oklchForm = /^oklch\(\s*([\d.]+)(%?)\s+([\d.]+)(%?)\s+(-?[\d.]+|none)(?:deg)?(?:\s*\/\s*([\d.]+)(%?))?\s*\)/i;
const shareOf = (number = '1', percent = '', whole = 1): number => (percent ? (Number(number) / 100) * whole : Number(number));

/** The colours of a website, which may be written as OKLCH: so do many that were made lately, and so browsers tell them. */
export function siteColour(value: unknown): string {
  const [, light, lightPercent, chroma, chromaPercent, hue, alpha, alphaPercent] = oklchForm.exec(String(value ?? '').trim()) ?? [];
  if (!light) return hex(value);
  if (shareOf(alpha, alphaPercent) < 0.5) return '';
  const [lightness, reach, angle] = [
    shareOf(light, lightPercent),
    shareOf(chroma, chromaPercent, 0.4),
    (Number(hue) || 0) * (Math.PI / 180),
  ];
  const [a, b] = [reach * Math.cos(angle), reach * Math.sin(angle)];
  const [long, middle, short] = [
    (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3,
    (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3,
    (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3,
  ] as const;
  const linear = [
    4.0767416621 * long - 3.3077115913 * middle + 0.2309699292 * short,
    -1.2684380046 * long + 2.6097574011 * middle - 0.3413193965 * short,
    -0.0041960863 * long - 0.7034186147 * middle + 1.707614701 * short,
  ];
  return written(linear.map((share) => 255 * (share <= 0.0031308 ? 12.92 * share : 1.055 * share ** (1 / 2.4) - 0.055)));
}

/** From 0 for black to 1 for white. */
export function luminance(colour: string): number {
  const [red = 0, green = 0, blue = 0] = channelsOf(colour)
    .map((channel) => channel / 255)
    .map((share) => (share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4));
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

export function contrast(one: string, other: string): number {
  const both = [luminance(one) + 0.05, luminance(other) + 0.05];
  return Math.max(...both) / Math.min(...both);
}

/** Whether a colour has a hue to speak of. */
export function isVivid(colour: string): boolean {
  return Math.max(...channelsOf(colour)) - Math.min(...channelsOf(colour)) >= 48;
}

/** `one` moved towards `other` by a share from 0 to 1. */
export function mixed(one: string, other: string, share: number): string {
  const goal = channelsOf(other);
  return written(channelsOf(one).map((channel, at) => channel + ((goal[at] ?? 0) - channel) * share));
}

/** The wanted colour where words in it can be read on `ground`, else black or white. */
export function readableOn(ground: string, wanted = ''): string {
  if (wanted && contrast(ground, wanted) >= 3) return wanted;
  return contrast(ground, '#111111') >= contrast(ground, '#ffffff') ? '#111111' : '#ffffff';
}

/** The wanted colour, moved towards `text` only as far as small words on each of the grounds need it. */
export function legible(wanted: string, text: string, ...grounds: string[]): string {
  const inks = [0, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9].map((share) => mixed(wanted, text, share));
  return inks.find((ink) => grounds.every((ground) => contrast(ink, ground) >= 4.5)) ?? text;
}
