import { ask } from '#core/page/ask.ts';
import { type Frame, frameWeather, type Point } from '#frame/themes/shared/frame.ts';
import { _frameSkyFor, _frameSun, glowAt, rgba, type Sky, type Sun } from '#frame/themes/shared/sky.ts';
import { _frameWxScene, _frameWxWords, type Scene, type Weather } from '#frame/themes/shared/weather.ts';
import { _frameInkFromSky, _frameRoot } from './ink.ts';
import { _frameOption } from './options.ts';
import { _frameWhereLoad } from './place.ts';
import { washOf } from './wash.ts';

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
  const { layer, ink } = washOf(scene);
  const isOpen = scene === 'clear' || scene === 'cloud';
  _frameRoot().dataset['wx'] = scene;
  put(`${layer}, ${sky.art}`, isOpen ? sky.glow : glowAt(50, rgba([100, 116, 139], 0.18)));
  _frameInkFromSky(sky, ink);
  const words = _frameWx ? _frameWxWords(scene, _frameWx) : 'weather not reached yet';
  tell('weather', `${words}${flags._frameWxForce ? ' (forced)' : ''} · ${place.source === 'clock' ? byClock : 'where your homes are'}`);
}
