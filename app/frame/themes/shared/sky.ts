import { mix, rounded, type Rgb } from './colour.ts';

/** Where the sun stands: degrees above the horizon, and clockwise from north. */
export interface Sun {
  alt: number;
  az: number;
}
export interface Sky {
  /** CSS layers for the bars, the first on top. */
  art: string;
  /** The glow behind the page. */
  glow: string;
  top: Rgb;
  hor: Rgb;
  /** How much the sky covers of what lies under it. */
  alpha: number;
}
interface Stage {
  top: Rgb;
  hor: Rgb;
}

const night: Stage = { top: [10, 14, 44], hor: [22, 26, 70] };
const astronomical: Stage = { top: [26, 22, 90], hor: [90, 40, 120] };
const civil: Stage = { top: [60, 40, 140], hor: [255, 110, 90] };
const golden: Stage = { top: [120, 110, 210], hor: [255, 170, 70] };
const day: Stage = { top: [96, 165, 250], hor: [190, 232, 255] };

/** Between two stages of the sky, with how much its layers cover and how bright the sun glows in them. */
interface Light {
  from: Stage;
  to: Stage;
  share: number;
  topAlpha: number;
  horAlpha: number;
  sunAlpha: number;
}

function lightAt(alt: number): Light {
  const dark = { topAlpha: 0.85, horAlpha: 0.75 };
  if (alt <= -12) return { from: night, to: night, share: 0, ...dark, sunAlpha: 0 };
  if (alt <= -6) return { from: night, to: astronomical, share: (alt + 12) / 6, ...dark, sunAlpha: 0 };
  if (alt <= 0) return { from: astronomical, to: civil, share: (alt + 6) / 6, ...dark, sunAlpha: 0.35 * ((alt + 6) / 6) };
  if (alt <= 12) return { from: civil, to: golden, share: alt / 12, topAlpha: 0.8, horAlpha: 0.7, sunAlpha: 0.55 + 0.25 * (alt / 12) };
  return { from: golden, to: day, share: Math.min(1, (alt - 12) / 40), topAlpha: 0.62, horAlpha: 0.5, sunAlpha: 0.85 };
}

const round = (value: number): number => Math.round(value * 1000) / 1000;

export function rgba(colour: Rgb, alpha: number): string {
  return `rgba(${colour.join(', ')}, ${round(alpha)})`;
}

/** Across the bar from east to west, in percent: the sun rises at the left. */
function acrossBar(az: number): number {
  if (az < 90) return 4;
  if (az > 270) return 96;
  return Math.max(4, Math.min(96, ((az - 90) / 180) * 100));
}

/** A soft light of the page's own size, hung over its upper edge. */
export function glowAt(across: number, colour: string): string {
  return `radial-gradient(ellipse 900px 500px at ${across}% -20%, ${colour}, transparent 60%)`;
}

/** The sky's colours for a sun at this height and bearing. */
export function _frameSkyFor(alt: number, az: number): Sky {
  const { from, to, share, topAlpha, horAlpha, sunAlpha } = lightAt(alt);
  const top = rounded(mix(from.top, to.top, share));
  const hor = rounded(mix(from.hor, to.hor, share));
  const across = acrossBar(az);
  const sun = rgba(alt > 12 ? [255, 236, 170] : [255, 180, 90], sunAlpha);
  const disc = `radial-gradient(ellipse 160px 120px at ${round(across)}% 105%, ${sun}, transparent 70%)`;
  const air = `linear-gradient(${rgba(top, topAlpha)}, ${rgba(hor, horAlpha)})`;
  return {
    art: sunAlpha > 0 ? `${disc}, ${air}` : air,
    glow: alt >= 0 ? glowAt(Math.round(across), rgba(hor, 0.22)) : glowAt(50, rgba(top, 0.35)),
    top,
    hor,
    alpha: (topAlpha + horAlpha) / 2,
  };
}

const radians = Math.PI / 180;

/** The sun's place over a point of the earth, to about a hundredth of a degree this century. */
export function _frameSun(lat: number, lon: number, date: Date): Sun {
  const days = date.getTime() / 86_400_000 - 10_957.5;
  const anomaly = (357.529 + 0.98560028 * days) * radians;
  const longitude = (280.459 + 0.98564736 * days + 1.915 * Math.sin(anomaly) + 0.02 * Math.sin(2 * anomaly)) * radians;
  const tilt = (23.439 - 0.00000036 * days) * radians;
  const declination = Math.asin(Math.sin(tilt) * Math.sin(longitude));
  const ascension = Math.atan2(Math.cos(tilt) * Math.sin(longitude), Math.cos(longitude));
  const hour = (280.46061837 + 360.98564736629 * days + lon) * radians - ascension;
  const at = lat * radians;
  const alt = Math.asin(Math.sin(at) * Math.sin(declination) + Math.cos(at) * Math.cos(declination) * Math.cos(hour));
  const az = Math.atan2(Math.sin(hour), Math.cos(hour) * Math.sin(at) - Math.tan(declination) * Math.cos(at));
  return { alt: alt / radians, az: (az / radians + 180 + 360) % 360 };
}
