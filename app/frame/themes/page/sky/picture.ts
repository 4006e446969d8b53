import { camAt, isTravelling, picture, PLACES, type PlaceKey, type Spot } from './journey.ts';
import { paintPlace } from './places.ts';
import { drawShot, pauseAfterShot, shoot, type Shot } from './shots.ts';
import { seedStars, type Star, tile } from './stars.ts';

/** How the sky is to be drawn, in layout pixels. */
export interface View {
  width: number;
  height: number;
  /** Canvas pixels for one layout pixel. */
  ratio: number;
  /** Behind a light page, where the sky is thin as mist. */
  light: boolean;
  /** One picture in place of a moving one. */
  still: boolean;
  /** Each picture is also sent to the page. */
  mirrored: boolean;
}
type Context = OffscreenCanvasRenderingContext2D;

const stars: Map<string, Star[]> = Map.groupBy(seedStars(), ({ tint }) => tint);
const pictures = new Map<PlaceKey, OffscreenCanvas>();
let shots: Shot[] = [];
let nextShot = pauseAfterShot();

function pictureOf(key: PlaceKey): OffscreenCanvas {
  const painted = pictures.get(key) ?? paintPlace(key);
  pictures.set(key, painted);
  return painted;
}

function drawPlaces(to: Context, { width, height }: View, at: Spot): void {
  const scale = Math.max(1, width / picture.width, height / picture.height);
  const [wide, high] = [picture.width * scale, picture.height * scale];
  for (const place of PLACES) {
    const x = (width - wide) / 2 + (place.x - at.x) * scale;
    const y = (height - high) / 2 + (place.y - at.y) * scale;
    if (x < width && x + wide > 0 && y < height && y + high > 0) to.drawImage(pictureOf(place.key), x, y, wide, high);
  }
}

function drawStars(to: Context, { width, height }: View, at: Spot, time: number): void {
  const wrap = (from: number, length: number): number => ((from % length) + length) % length;
  for (const [tint, group] of stars) {
    to.fillStyle = `rgb(${tint})`;
    for (const star of group) {
      to.globalAlpha = star.light * (0.78 + 0.22 * Math.sin(time * star.twinkle + star.phase));
      for (let x = wrap(star.x - at.x * star.depth, tile.width); x < width; x += tile.width) {
        for (let y = wrap(star.y - at.y * star.depth, tile.height); y < height; y += tile.height) {
          to.beginPath();
          to.arc(x, y, star.size / 2, 0, 6.29);
          to.fill();
        }
      }
    }
  }
  to.globalAlpha = 1;
}

function drawShots(to: Context, { width, height }: View, time: number): void {
  if (time >= nextShot) {
    shots.push(shoot(time, width, height));
    nextShot = time + pauseAfterShot();
  }
  shots = shots.filter(({ born, life }) => time - born < life);
  for (const shot of shots) drawShot(to, shot, time);
}

/** Draws the sky as it is after so many seconds of the journey. */
export function drawSky(to: Context, view: View, time: number): void {
  const at = camAt(time);
  to.fillStyle = '#04060f';
  to.fillRect(0, 0, view.width, view.height);
  drawStars(to, view, at, time);
  drawPlaces(to, view, at);
  if (view.light && !view.mirrored) {
    to.globalCompositeOperation = 'screen';
    to.fillStyle = '#2f3a9e';
    to.fillRect(0, 0, view.width, view.height);
    to.globalCompositeOperation = 'source-over';
  }
  if (!view.still) drawShots(to, view, time);
}

/** Milliseconds until the next picture is worth drawing: at a place, the view moves by a pixel a second. */
export function pauseAfter(time: number): number {
  return shots.length || isTravelling(time) ? 30 : 80;
}
