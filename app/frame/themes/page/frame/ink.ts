import { _frameCssRgb, _frameLumOf, mix, rounded, type Rgb } from '#frame/themes/shared/colour.ts';
import type { Sky } from '#frame/themes/shared/sky.ts';

/** How bright the bar was when its ink was last judged, from 0 to 1. */
export let _frameLastLum: number | undefined;

export function _frameRoot(): HTMLElement {
  return document.documentElement;
}

/** Any colour that the page can draw; null for what it can't. */
export function readColour(text: string): Rgb | null {
  const known = _frameCssRgb(text);
  if (known || !CSS.supports('color', text)) return known;
  const probe = document.createElement('i');
  probe.style.color = text;
  document.body.append(probe);
  const computed = getComputedStyle(probe).color;
  probe.remove();
  return _frameCssRgb(computed);
}

function colourOfTheme(property: string): Rgb | null {
  return readColour(getComputedStyle(_frameRoot()).getPropertyValue(property).trim());
}

/** Tells the style sheet whether the theme is a light one, whoever made it. */
export function _frameLightCheck(): void {
  const page = colourOfTheme('--bg');
  if (!page) return;
  if (_frameLumOf(page) > 0.5) _frameRoot().dataset['light'] = '1';
  else delete _frameRoot().dataset['light'];
}

/** Chooses dark or light words for a bar of this brightness. */
export function _frameInk(luminance: number): void {
  _frameLastLum = luminance;
  _frameRoot().dataset['ink'] = luminance > 0.5 ? 'dark' : 'light';
}

export function forgetInk(): void {
  _frameLastLum = undefined;
  delete _frameRoot().dataset['ink'];
}

/** Clouds or mist over the sky: a colour, and how much of the sky it covers. */
export interface Wash {
  a: number;
  c: Rgb;
}

/** Works out what the bar looks like under a sky, and takes the ink for it. */
export function _frameInkFromSky({ top, hor, alpha = 0.7 }: Pick<Sky, 'top' | 'hor'> & { alpha?: number }, wash?: Wash): void {
  const surface = colourOfTheme('--surface') ?? [17, 23, 51];
  const sky = mix(surface, mix(top, hor, 0.5), alpha);
  const bar = rounded(wash ? mix(sky, wash.c, wash.a) : sky);
  _frameRoot().style.setProperty('--frame-bar', `rgb(${bar.join(', ')})`);
  _frameInk(_frameLumOf(bar));
}

/** Judges a picture by a copy of 24 by 24 pixels. A picture that won't load leaves the ink as it is. */
export async function _frameInkFromImage(address: string): Promise<void> {
  const picture = new Image();
  picture.src = address;
  const loaded = await picture.decode().then(
    () => true,
    () => false,
  );
  const context = new OffscreenCanvas(24, 24).getContext('2d');
  if (!loaded || !context) return;
  context.drawImage(picture, 0, 0, 24, 24);
  const { data } = context.getImageData(0, 0, 24, 24);
  let sum = 0;
  for (let at = 0; at < data.length; at += 4) sum += _frameLumOf([data[at] ?? 0, data[at + 1] ?? 0, data[at + 2] ?? 0]);
  if (_frameRoot().dataset['frame'] === 'image') _frameInk(sum / (data.length / 4));
}
