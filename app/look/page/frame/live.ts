import { ask } from '#core/page/ask.ts';
import type { Rgb } from '#look/shared/colour.ts';
import { type Frame, frameWeather, type Point } from '#look/shared/frame.ts';
import { _frameSkyFor, _frameSun, glowAt, rgba, type Sky, type Sun } from '#look/shared/sky.ts';
import { _frameWxScene, _frameWxWords, type Scene, type Weather } from '#look/shared/weather.ts';
import { _frameInkFromSky, _frameRoot } from './ink.ts';
import { _frameOption } from './options.ts';
import { _frameWhereLoad } from './place.ts';

const weatherFor = 10 * 60_000;

/** The weather as last heard, and when. */
export let _frameWx: Weather | undefined;
export let _frameWxAt = 0;

interface Flags {
  /** A scene for this window, whatever the weather is. */
  _frameWxForce?: Scene | undefined;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Flags {}
}
const flags = window as Flags;

interface Painted {
  top: Rgb;
  bottom: Rgb;
  alpha: number;
  bottomAlpha?: number;
  /** What the wash is for the ink: thicker than it is painted where it moves. */
  ink: { a: number; c: Rgb };
}
const rainy: Rgb = [86, 100, 122];
const pale: Rgb = [203, 213, 225];
const washes: Record<Exclude<Scene, 'clear'>, Painted> = {
  cloud: { top: [100, 116, 139], bottom: [71, 85, 105], alpha: 0.35, ink: { a: 0.35, c: rainy } },
  rain: { top: [71, 85, 105], bottom: [51, 65, 85], alpha: 0.42, ink: { a: 0.42, c: rainy } },
  drizzle: { top: [100, 116, 139], bottom: [71, 85, 105], alpha: 0.3, ink: { a: 0.3, c: rainy } },
  storm: { top: [51, 65, 85], bottom: [30, 41, 59], alpha: 0.5, ink: { a: 0.5, c: rainy } },
  fog: { top: [203, 213, 225], bottom: [148, 163, 184], alpha: 0.24, bottomAlpha: 0.22, ink: { a: 0.4, c: pale } },
  snow: { top: [148, 163, 184], bottom: [100, 116, 139], alpha: 0.28, ink: { a: 0.35, c: pale } },
};

function isOn(kind: Frame['kind']): boolean {
  return _frameRoot().dataset['frame'] === kind;
}

/** Rain and snow are not in it: the style sheet moves them over the bars, `--wx1` and `--wx2`, where that costs the page no work. */
function put(art: string, glow: string): void {
  const { style } = _frameRoot();
  style.setProperty('--frame-art', art);
  style.setProperty('--frame-bg', art);
  style.setProperty('--frame-glow', glow);
}

function tell(kind: Frame['kind'], words: string): void {
  const option = _frameOption(kind);
  if (option) option.title = words;
}

function skyOver({ lat, lon }: Point): { sun: Sun; sky: Sky } {
  const sun = _frameSun(lat, lon, new Date());
  return { sun, sky: _frameSkyFor(sun.alt, sun.az) };
}

const byClock = 'placed by your clock — add a home with an address to pin it';

export async function _frameDaylightPaint(frame: Partial<Frame>): Promise<void> {
  const place = await _frameWhereLoad(frame);
  if (!isOn('daylight')) return;
  const { sun, sky } = skyOver(place);
  put(sky.art, sky.glow);
  _frameInkFromSky(sky);
  const stands = `Sun ${sun.alt >= 0 ? 'up' : 'down'} · ${Math.round(sun.alt)}° high, bearing ${Math.round(sun.az)}°`;
  tell('daylight', `${stands} · ${place.source === 'clock' ? byClock : 'from your homes on file'}`);
}

async function hearWeather({ lat, lon }: Point): Promise<void> {
  if (_frameWx && Date.now() - _frameWxAt <= weatherFor) return;
  const answer = await ask(frameWeather, { lat, lon });
  if (!answer.ok) return;
  _frameWx = answer;
  _frameWxAt = Date.now();
}

export async function _frameWeatherPaint(frame: Partial<Frame>): Promise<void> {
  const place = await _frameWhereLoad(frame);
  if (!isOn('weather')) return;
  await hearWeather(place);
  if (!isOn('weather')) return;
  const scene = flags._frameWxForce || frame.wx || _frameWxScene(_frameWx);
  const { sky } = skyOver(place);
  const wash = scene === 'clear' ? undefined : washes[scene];
  const painted = wash ? `linear-gradient(${rgba(wash.top, wash.alpha)}, ${rgba(wash.bottom, wash.bottomAlpha ?? wash.alpha)})` : 'linear-gradient(transparent, transparent)';
  _frameRoot().dataset['wx'] = scene;
  _frameInkFromSky(sky, wash?.ink);
  const glow = scene === 'clear' || scene === 'cloud' ? sky.glow : glowAt(50, rgba([100, 116, 139], 0.18));
  put(`${painted}, ${sky.art}`, glow);
  const words = _frameWx ? _frameWxWords(scene, _frameWx) : 'weather not reached yet';
  tell('weather', `${words}${flags._frameWxForce ? ' (forced)' : ''} · ${place.source === 'clock' ? byClock : 'where your homes are'}`);
}
