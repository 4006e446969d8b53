import map from './us-map.json' with { type: 'json' };

export type Point = [x: number, y: number];
interface Geometry {
  w: number;
  h: number;
  /** The outline of each state, as path data. */
  paths: { [state: string]: string };
  centers: { [state: string]: Point };
  /** Known towns, by `STATE|name in lower case`. */
  cities: { [key: string]: Point };
}

const pair = /(-?\d+(?:\.\d+)?),(-?\d+(?:\.\d+)?)/g;
const tenth = (value: number): number => Math.round(value * 10) / 10;

/** Moves Alaska into its box at the bottom left, where its outline reaches beyond the canvas. */
export function fitAlaska(geometry: Geometry): void {
  const { w, h, paths, centers, cities } = geometry;
  const points = [...(paths['AK'] ?? '').matchAll(pair)].map(([, x, y]): Point => [Number(x), Number(y)]);
  if (!points.length) return;
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  const [left, right, top, bottom] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
  if (left >= 0 && top >= 0 && right <= w && bottom <= h) return;
  const scale = Math.min(192 / (right - left), 112 / (bottom - top));
  const foot = 486 + 112 - (bottom - top) * scale;
  const move = ([x, y]: Point): Point => [tenth(10 + (x - left) * scale), tenth(foot + (y - top) * scale)];
  paths['AK'] = paths['AK']!.replace(pair, (_, x: string, y: string) => move([Number(x), Number(y)]).join(','));
  if (centers['AK']) centers['AK'] = move(centers['AK']);
  for (const key of Object.keys(cities)) if (key.startsWith('AK|')) cities[key] = move(cities[key]!);
}

function read(): Geometry {
  const towns = Object.entries(map.cities).flatMap(([state, list]) =>
    list.split(';').map((town): [string, Point] => {
      const [name, x, y] = town.split(',');
      return [`${state}|${name}`, [Number(x), Number(y)]];
    }),
  );
  return {
    w: map.w,
    h: map.h,
    paths: { ...map.paths },
    centers: { ...map.centers } as unknown as Geometry['centers'],
    cities: Object.fromEntries(towns),
  };
}

export const _US_MAP: Geometry = read();
fitAlaska(_US_MAP);

/** The measuring outlines, in a drawing that nobody sees. */
export const _geoHitPaths: { [state: string]: SVGPathElement | null } = {};

export function _geoHitPath(state: string): SVGPathElement | null {
  // What stands in no document has no shape.
  if (_geoHitPaths[state]?.isConnected || _geoHitPaths[state] === null) return _geoHitPaths[state]!;
  const outline = _US_MAP.paths[state];
  if (!outline) return (_geoHitPaths[state] = null);
  let drawing = document.getElementById('geoHitSvg');
  if (!drawing) {
    document.body.insertAdjacentHTML(
      'beforeend',
      '<svg id="geoHitSvg" aria-hidden="true" width="0" height="0" style="position:fixed;left:-9999px;pointer-events:none"></svg>',
    );
    drawing = document.getElementById('geoHitSvg')!;
  }
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
  path.setAttribute('d', outline);
  drawing.append(path);
  return (_geoHitPaths[state] = path);
}

export function _geoInState(state: string, x: number, y: number): boolean {
  return _geoHitPath(state)?.isPointInFill(new DOMPoint(x, y)) ?? false;
}

export function _geoHash(text: string): number {
  let hash = 0;
  for (const letter of text) hash = (Math.imul(hash, 31) + letter.codePointAt(0)!) >>> 0;
  return hash;
}

export interface CityPoint {
  xy: Point;
  /** The town is not known: the point is somewhere in its state, always the same one. */
  approx: boolean;
}
const placed = new Map<string, CityPoint | undefined>();

export function _geoCityXY(state: string, city: string): CityPoint | undefined {
  const key = `${state}|${city}`;
  if (!placed.has(key)) placed.set(key, find(state, key));
  return placed.get(key);
}

/** "St. Paul" and "Saint Paul" are one town, and so are "New York" and "New York City". */
const spelled = (key: string): string =>
  key
    .normalize('NFD')
    .replace(/[\p{M}.'’‘ʻ]/gu, '')
    .replace(/(?<=[| ])st(?= )/g, 'saint')
    .replace(/(?<=\|)ft(?= )/, 'fort')
    .replace(/(?<=\|)mt(?= )/, 'mount')
    .replace(/ city$/, '');
let bySpelling: Map<string, Point> | undefined;

function find(state: string, key: string): CityPoint | undefined {
  if (Object.hasOwn(_US_MAP.cities, key)) return { xy: _US_MAP.cities[key]!, approx: false };
  bySpelling ??= new Map(Object.entries(_US_MAP.cities).map(([one, point]) => [spelled(one), point]));
  const xyKnown = bySpelling.get(spelled(key));
  if (xyKnown) return { xy: xyKnown, approx: false };
  const center = _US_MAP.centers[state];
  if (!center) return undefined;
  const hash = _geoHash(key);
  const [dx, dy] = [(hash % 45) - 22, ((hash >>> 6) % 45) - 22];
  const near = [1, 0.7, 0.45, 0.25, 0].map((part): Point => [center[0] + dx * part, center[1] + dy * part]);
  const around = Array.from({ length: 11 * 8 }, (_, at): Point => {
    const [radius, angle] = [4 + 4 * Math.floor(at / 8), ((at % 8) * Math.PI) / 4];
    return [center[0] + Math.cos(angle) * radius, center[1] + Math.sin(angle) * radius];
  });
  const xy = [...near, ...around].find(([x, y]) => _geoInState(state, x, y)) ?? center;
  return { xy, approx: true };
}

export interface ViewBox {
  x: number;
  y: number;
  w: number;
  h: number;
  /** Its width beside the canvas's. */
  k: number;
}
export const _geoVbCache: { [territory: string]: ViewBox } = {};

/** What shows of the map: all of it, or these states with some room around them. */
export function viewOf(states: readonly string[]): ViewBox {
  const whole = { x: 0, y: 0, w: _US_MAP.w, h: _US_MAP.h, k: 1 };
  const key = states.join(',');
  if (!key) return whole;
  return (_geoVbCache[key] ??= zoomTo(states) ?? whole);
}

function zoomTo(states: readonly string[]): ViewBox | undefined {
  const boxes = states.flatMap((state) => _geoHitPath(state)?.getBBox() ?? []).filter(({ width }) => width > 0);
  if (!boxes.length) return undefined;
  const [left, top] = [Math.min(...boxes.map(({ x }) => x)), Math.min(...boxes.map(({ y }) => y))];
  const [right, bottom] = [Math.max(...boxes.map(({ x, width }) => x + width)), Math.max(...boxes.map(({ y, height }) => y + height))];
  const [padX, padY] = [Math.max(14, (right - left) * 0.1), Math.max(14, (bottom - top) * 0.1)];
  let [w, h] = [right - left + 2 * padX, bottom - top + 2 * padY];
  const shape = _US_MAP.w / _US_MAP.h;
  const [middleX, middleY] = [(left + right) / 2, (top + bottom) / 2];
  if (w / h < shape) w = h * shape;
  else h = w / shape;
  return { x: middleX - w / 2, y: middleY - h / 2, w, h, k: w / _US_MAP.w };
}
