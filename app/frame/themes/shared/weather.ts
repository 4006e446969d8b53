/** The weather at a place: a WMO code, cloud cover in percent, °C and km/h. */
export interface Weather {
  code?: number;
  cloud?: number;
  temp?: number;
  wind?: number;
}
export type Scene = 'clear' | 'cloud' | 'fog' | 'drizzle' | 'rain' | 'snow' | 'storm';

const fromCode: [least: number, scene: Scene][] = [
  [95, 'storm'],
  [85, 'snow'],
  [80, 'rain'],
  [71, 'snow'],
  [61, 'rain'],
  [51, 'drizzle'],
];
const words: Partial<Record<Scene, string>> = { cloud: 'cloudy', storm: 'thunder' };

export function _frameWxScene(weather?: Weather | null): Scene {
  const { code, cloud = 0 } = weather ?? {};
  if (typeof code !== 'number') return 'clear';
  const known = fromCode.find(([least]) => code >= least);
  if (known) return known[1];
  if (code === 45 || code === 48) return 'fog';
  return code >= 2 || cloud >= 70 ? 'cloud' : 'clear';
}

export function _frameWxWords(scene: Scene, { temp, wind = 0 }: Weather = {}): string {
  const heat = typeof temp === 'number' && `${Math.round((temp * 9) / 5 + 32)}°F`;
  const blows = wind >= 20 && `wind ${Math.round(wind * 0.621)} mph`;
  return [words[scene] ?? scene, heat, blows].filter(Boolean).join(' · ');
}
