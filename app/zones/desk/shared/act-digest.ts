import { isPassive } from '#zones/hub/shared/acts.ts';
import type { ZoneEvent } from '#zones/hub/shared/room-inbox.ts';

export interface Bucket {
  label: string;
  n: number;
  last: string;
}
/** One person's visits and reading in a zone. */
export interface Visitor {
  key: string;
  roomId: string;
  name: string;
  items: ZoneEvent[];
  views: number;
  first: string;
  last: string;
  read: Bucket[];
  opened: Bucket[];
  played: Bucket[];
}

const timesOf = (items: ZoneEvent[]): string[] => items.flatMap(({ at }) => at || []).sort();
const latestFirst = (a: { last: string }, b: { last: string }): number => b.last.localeCompare(a.last);

function bucketsOf(items: ZoneEvent[], kind: string, unnamed: string): Bucket[] {
  const labelOf = (item?: ZoneEvent): string => item?.label || item?.text || unnamed;
  const alike = Map.groupBy(
    items.filter((item) => item.kind === kind),
    (item) => labelOf(item).toLowerCase(),
  );
  return [...alike.values()]
    .map((same) => ({ label: labelOf(same[0]), n: same.length, last: timesOf(same).at(-1) ?? '' }))
    .sort(latestFirst);
}

function visitorOf([key, items]: [string, ZoneEvent[]]): Visitor {
  const times = timesOf(items);
  return {
    key,
    roomId: items[0]?.roomId ?? '',
    name: items[0]?.name || 'Someone',
    items,
    views: items.filter(({ kind }) => kind === 'view').length,
    first: times[0] ?? '',
    last: times.at(-1) ?? '',
    read: bucketsOf(items, 'tab', 'a section'),
    opened: bucketsOf(items, 'doc', 'a document'),
    played: bucketsOf(items, 'media', 'a video'),
  };
}

/** What wants a reading or an answer, and the rest by person. */
export function _zvRiDigest(items: ZoneEvent[]): { active: ZoneEvent[]; people: Visitor[] } {
  const byPerson = Map.groupBy(items.filter(isPassive), ({ name }) => name?.trim().toLowerCase() || '~');
  return { active: items.filter((item) => !isPassive(item)), people: [...byPerson].map(visitorOf).sort(latestFirst) };
}
