import { type Frame, frameKinds, type FrameKind } from '#frame/themes/shared/frame.ts';
import { PRESET_THEMES } from '../theme/presets.ts';
import { _frameInk, _frameInkFromImage, _frameInkFromSky, _frameLightCheck, _frameRoot, forgetInk } from './ink.ts';
import { _frameDaylightPaint, _frameWeatherPaint } from './live.ts';
import { _frameMark } from './options.ts';

/** The backdrop of this window. */
export let _frameCurrent: Frame = { kind: 'theme' };
export let _frameTimer: ReturnType<typeof setInterval> | undefined;

export const frameProperties: readonly string[] = ['--frame-art', '--frame-bg', '--frame-glow', '--frame-bar'];
const repaintAfter = 2 * 60_000;

function stopRepaint(): void {
  clearInterval(_frameTimer);
  _frameTimer = undefined;
}

/** Takes every trace of a backdrop off the page. */
export function _frameClear(): void {
  const { dataset, style } = _frameRoot();
  stopRepaint();
  delete dataset['frame'];
  delete dataset['wx'];
  forgetInk();
  for (const property of frameProperties) style.removeProperty(property);
}

function putOn(art: string | undefined, glow?: string): void {
  const { style } = _frameRoot();
  style.setProperty('--frame-art', art ?? '');
  style.setProperty('--frame-bg', art ?? '');
  style.setProperty('--frame-glow', glow ?? '');
}

/** A sky that moves on with the sun. Nobody sees it while the window is hidden. */
function repaint(paint: (frame: Frame) => Promise<void>, frame: Frame): void {
  stopRepaint();
  void paint(frame);
  _frameTimer = setInterval(() => document.hidden || void paint(frame), repaintAfter);
}

const dress: Record<FrameKind, (frame: Frame) => void> = {
  theme() {},
  // The waves ride over the theme's own surface and cover about a quarter of it.
  water: () => _frameInkFromSky({ top: [56, 189, 248], hor: [34, 211, 238], alpha: 0.3 }),
  space: () => _frameInk(0.1),
  streaks() {
    _frameInk(0.1);
    putOn(PRESET_THEMES['Quorvel']?.['--shell-art'], PRESET_THEMES['Quorvel']?.['--shell-glow']);
  },
  image({ image }) {
    if (!image) return;
    putOn(`url("${image.replaceAll('"', '%22')}")`);
    void _frameInkFromImage(image);
  },
  daylight: (frame) => repaint(_frameDaylightPaint, frame),
  weather: (frame) => repaint(_frameWeatherPaint, frame),
};

const isLive = (kind: FrameKind): boolean => kind === 'daylight' || kind === 'weather';

/** Puts a backdrop in force, in place of the one before. A sky that stays a sky keeps its colours until it is painted again. */
export function _frameApply(given?: Frame | FrameKind | null): void {
  const frame = typeof given === 'string' ? { kind: given } : (given ?? { kind: 'theme' });
  const { dataset } = _frameRoot();
  if (!isLive(frame.kind) || dataset['frame'] !== frame.kind) _frameClear();
  _frameCurrent = frame;
  _frameLightCheck();
  _frameMark(frame.kind);
  if (frame.kind === 'theme') return;
  dataset['frame'] = frame.kind;
  if (frameKinds.includes(frame.kind)) dress[frame.kind](frame);
}

/** Judges again what depends on the theme's own colours. */
export function surfaceChanged(): void {
  _frameLightCheck();
  if (_frameCurrent.kind === 'water' || isLive(_frameCurrent.kind)) _frameApply(_frameCurrent);
}

document.addEventListener('visibilitychange', () => {
  if (!document.hidden && isLive(_frameCurrent.kind)) _frameApply(_frameCurrent);
});
