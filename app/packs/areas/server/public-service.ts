// How public services are read: one way to ask, and short sentences for what went wrong.
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _zvUA } from '#core/server/version.ts';
import { address } from '#core/shared/addresses.ts';

export const LI_UA: string = _zvUA();
/** Those who give their work away ask to be told who comes, and where to complain. */
export const AREA_WIKI_UA: string = `${LI_UA} (a desktop app that shows towns to home buyers; www.zovira.com)`;
export const asGuest: { [header: string]: string } = { Accept: 'application/json', 'User-Agent': AREA_WIKI_UA };

const patienceMs = 20_000;
const why = 'Reading public figures of an area';

/** The JSON that a public service answers. What fails throws a short sentence to stand after the service's name. */
export async function _liJson<Data = unknown>(app: App, url: string | URL, options: RequestInit = {}): Promise<Data> {
  const asked = { headers: { Accept: 'application/json', 'User-Agent': LI_UA }, signal: AbortSignal.timeout(patienceMs), ...options };
  const reply = await app.fetch(why, url, asked).catch((error: unknown) => {
    throw new Error(`could not be reached: ${reasonOf(error)}`, { cause: error });
  });
  const said = await reply.text();
  const isPage = /^\s*</.test(said);
  if (!reply.ok)
    throw new Error(isPage ? `was busy (${reply.status})` : `said ${reply.status}: ${said.replaceAll(/\s+/g, ' ').slice(0, 160)}`);
  try {
    return JSON.parse(said) as Data;
  } catch {
    throw new Error(isPage ? 'answered with a page instead of data — busy' : 'did not answer in JSON');
  }
}

const mirrors = ['https://overpass.kumi.systems/api/interpreter', 'https://overpass.private.coffee/api/interpreter'];
/** Where the map is asked, one after the other; an address of the user's own stands alone. */
export function LI_OVERPASS(app: App): string[] {
  const config = app.loadConfig();
  return config.overpassUrl?.trim() ? [address(config, 'overpassUrl')] : [address(config, 'overpassUrl'), ...mirrors];
}

export interface MapElement {
  lat?: number;
  lon?: number;
  center?: { lat?: number; lon?: number };
  tags?: { [tag: string]: string };
}
/** Asks the map; the first mirror that answers is believed. */
export async function askMap(app: App, query: string): Promise<MapElement[]> {
  let last = '';
  for (const mirror of LI_OVERPASS(app)) {
    let answer: { elements?: MapElement[]; remark?: string };
    try {
      answer = await _liJson(app, `${mirror}?data=${encodeURIComponent(query)}`);
    } catch (error) {
      last = error instanceof Error ? error.message : '';
      continue;
    }
    if (/timed out|runtime error/i.test(answer.remark ?? '')) throw new Error(`the map server ${answer.remark!.slice(0, 80)}`);
    return answer.elements ?? [];
  }
  throw new Error(`every Overpass mirror ${last || 'failed'}`);
}

const earthMiles = 3958.8;
const radians = (degrees: number): number => (degrees * Math.PI) / 180;
/** Between two points, along the earth. */
export function _liMiles(lat1: number, lon1: number, lat2: number, lon2: number): number {
  const [down, across] = [radians(lat2 - lat1) / 2, radians(lon2 - lon1) / 2];
  const chord = Math.sin(down) ** 2 + Math.cos(radians(lat1)) * Math.cos(radians(lat2)) * Math.sin(across) ** 2;
  return 2 * earthMiles * Math.asin(Math.min(1, Math.sqrt(chord)));
}
export const toTenth = (miles: number): number => Math.round(miles * 10) / 10;
