// How deeply a reader read each section of a zone.
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { ZoneItem } from './items.ts';

/** What one person did on a zone; labels are in lower case. */
export interface Reading {
  tabs: Map<string, { opens: number; days: Set<string>; secs: number }>;
  docs: Map<string, number>;
  media: Map<string, number>;
  /** Whole seconds with the section in front of them. */
  time: Map<string, number>;
  /** They asked for a price, or somebody else did. */
  quoted: boolean;
  quotedByOther: boolean;
  /** Days on which they were there. */
  visits: number;
  minutes: number;
  lastAt: string;
}
export type Band = 'none' | 'glanced' | 'read' | 'studied';

const plain = (text: unknown): string =>
  String(text ?? '')
    .trim()
    .toLowerCase();
const own = <Value>(map: Record<string, Value> | undefined, key: string): Value | undefined =>
  map && Object.hasOwn(map, key) ? map[key] : undefined;
const add = (counts: Map<string, number>, key: string): unknown => counts.set(key, (counts.get(key) ?? 0) + 1);

type Read = Partial<Pick<Zone, 'activity' | 'engage' | 'engageTab' | 'viewLog'>>;

export function behaviour({ activity = [], engage, engageTab, viewLog }: Read, ref: string, name: string): Reading {
  const isTheirs = (act: Act): boolean => (act.ref ? act.ref === ref : plain(name) !== '' && plain(act.name) === plain(name));
  const times = Object.entries(own(engageTab, ref) ?? {}).map(([section, ms]): [string, number] => [plain(section), Math.round(ms / 1000)]);
  const reading: Reading = {
    tabs: new Map(),
    docs: new Map(),
    media: new Map(),
    time: new Map(times),
    quoted: false,
    quotedByOther: false,
    visits: 0,
    minutes: Math.round((own(engage, ref) ?? 0) / 60_000),
    lastAt: '',
  };
  const days = new Set<string>();
  for (const act of activity) {
    const theirs = isTheirs(act);
    // Numbers that were only saved ask for nothing yet.
    if (act.kind === 'quote' && act.requested !== false) reading[theirs ? 'quoted' : 'quotedByOther'] = true;
    if (!theirs) continue;
    const [at, label] = [act.at ?? '', plain(act.label)];
    const day = localDayOf(at);
    if (at > reading.lastAt) reading.lastAt = at;
    if (day) days.add(day);
    if (!label) continue;
    if (act.kind === 'doc') add(reading.docs, label);
    if (act.kind === 'media') add(reading.media, label);
    if (act.kind === 'tab') {
      const tab = reading.tabs.get(label) ?? { opens: 0, days: new Set(), secs: 0 };
      reading.tabs.set(label, { opens: tab.opens + 1, days: tab.days.add(day), secs: tab.secs + (Number(act.secs) || 0) });
    }
  }
  const wasThere = own(viewLog, ref) !== undefined || own(engage, ref) || times.length > 0;
  reading.visits = days.size || Number(Boolean(wasThere));
  return reading;
}

/** The page tells a section's seconds by its tab, or by its title where it stands on none. */
const keysOf = ({ tab, title }: ZoneItem): string[] => [plain(tab), plain(title)].filter(Boolean);

export function secsOn(item: ZoneItem, { time, tabs }: Reading): number {
  const seconds = keysOf(item).map((key) => Math.max(time.get(key) ?? 0, tabs.get(key)?.secs ?? 0));
  return Math.max(0, ...seconds);
}

export function band(item: ZoneItem | undefined, reading: Reading | undefined): Band {
  if (!item || !reading) return 'none';
  const tab = keysOf(item)
    .map((key) => reading.tabs.get(key))
    .find(Boolean);
  const secs = secsOn(item, reading);
  let points = tab ? 1 + Number(tab.days.size > 1) + Number(tab.opens > 2) : 0;
  if (!points && secs >= 8) points = 1;
  points += Math.min(4, Math.floor(secs / 60));
  for (const part of item.parts.map(plain)) points += 2 * Number(reading.docs.has(part)) + 2 * Number(reading.media.has(part));
  if (item.kind === 'pricing' && reading.quoted) points += 4;
  return points >= 4 ? 'studied' : points >= 2 ? 'read' : points ? 'glanced' : 'none';
}
