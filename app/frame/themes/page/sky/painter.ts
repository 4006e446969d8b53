import { drawSky, pauseAfter, type View } from './picture.ts';

/** What the page sends to its painter: the canvas once, and the view at every change. */
export interface Order {
  canvas?: OffscreenCanvas;
  view: View;
}
/** What comes back: a picture for the mirror, or what went wrong. */
export type Word = { picture: ImageBitmap } | { failed: string } | { gaveUp: true };

const mostFails = 40;

let context: OffscreenCanvasRenderingContext2D | null = null;
let view: View | undefined;
let pending = 0;
let fails = 0;
/** Seconds of the journey. They stand still while nobody looks. */
let time = 0;
let last = 0;

const say = (word: Word, transfer: Transferable[] = []): void => postMessage(word, { transfer });

async function mirror(canvas: OffscreenCanvas): Promise<void> {
  const picture = await createImageBitmap(canvas);
  say({ picture }, [picture]);
}

function frame(now: number): void {
  pending = 0;
  if (!context || !view || fails > mostFails) return;
  if (!view.still) pending = requestAnimationFrame(frame);
  if (!view.still && now - last < pauseAfter(time)) return;
  time += Math.min(0.1, (now - last) / 1000);
  last = now;
  try {
    drawSky(context, view, time);
    if (view.mirrored) void mirror(context.canvas);
  } catch (error) {
    fails += 1;
    if (fails === 1) say({ failed: error instanceof Error ? error.message : String(error) });
    if (fails > mostFails) say({ gaveUp: true });
  }
}

/** Runs in a worker, so that the sky takes nothing from the page. */
addEventListener('message', ({ data }: MessageEvent<Order>) => {
  context = data.canvas?.getContext('2d', { alpha: false }) ?? context;
  view = data.view;
  if (!context) return say({ gaveUp: true });
  const [width, height] = [Math.round(view.width * view.ratio), Math.round(view.height * view.ratio)];
  if (context.canvas.width !== width) context.canvas.width = width;
  if (context.canvas.height !== height) context.canvas.height = height;
  context.setTransform(view.ratio, 0, 0, view.ratio, 0, 0);
  pending ||= requestAnimationFrame(frame);
});
