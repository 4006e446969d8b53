import type { Order, Word } from './painter.ts';

/** Set while the idle veil holds the sky running. */
export let _zvSpaceHold = false;
/** Gets each drawn picture while the veil is up. */
export let _zvSpaceMirror: ((picture: ImageBitmap) => void) | null = null;

const root = document.documentElement;
const calm = matchMedia('(prefers-reduced-motion: reduce)');
let painter: Worker | undefined;

/** Tells the painter how the sky is to look now; sharper on a dense screen, never twice as fine. */
function order(canvas?: OffscreenCanvas): void {
  const view = {
    width: innerWidth || 1280,
    height: innerHeight || 800,
    ratio: Math.min(devicePixelRatio || 1, 1.5),
    light: root.dataset['light'] === '1',
    still: calm.matches,
    mirrored: _zvSpaceMirror !== null,
  };
  painter?.postMessage({ view, ...(canvas && { canvas }) } satisfies Order, canvas ? [canvas] : []);
}

function hear({ data }: MessageEvent<Word>): void {
  if ('picture' in data) _zvSpaceMirror?.(data.picture);
  else if ('failed' in data) console.warn(`[space-deep] a picture could not be drawn: ${data.failed}`);
  else stop();
}

function start(): void {
  if (painter) return;
  try {
    const canvas = document.createElement('canvas');
    canvas.id = 'zvSpaceDeep';
    canvas.ariaHidden = 'true';
    document.body.prepend(canvas);
    painter = new Worker(new URL('./painter.ts', import.meta.url), { type: 'module' });
    painter.onmessage = hear;
    order(canvas.transferControlToOffscreen());
    root.classList.add('zv-space-deep');
  } catch (error) {
    console.warn(`[space-deep] ${error instanceof Error ? error.message : error}`);
    stop();
  }
}

function stop(): void {
  painter?.terminate();
  painter = undefined;
  root.classList.remove('zv-space-deep');
  document.getElementById('zvSpaceDeep')?.remove();
}

/** The sky behind the app: a slow journey between painted places. */
export const _zvSpaceDeep: { isOn(): boolean; start(): void; stop(): void } = { isOn: () => painter !== undefined, start, stop };

/** Starts the sky for the veil, which ends it again; false where there is none. */
export function hold(held: boolean): boolean {
  _zvSpaceHold = held;
  if (held) start();
  else check();
  return painter !== undefined;
}

export function mirrorTo(show: typeof _zvSpaceMirror): void {
  _zvSpaceMirror = show;
  order();
}

function check(): void {
  if (root.dataset['frame'] === 'space') start();
  else if (!_zvSpaceHold) stop();
}

/** Runs the sky while it is the chosen backdrop. */
export function bootDeep(): void {
  check();
  new MutationObserver(check).observe(root, { attributeFilter: ['data-frame'] });
  new MutationObserver(() => order()).observe(root, { attributeFilter: ['data-light'] });
  calm.addEventListener('change', () => order());
  addEventListener('resize', () => order());
}
