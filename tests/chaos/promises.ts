import { isDeepStrictEqual } from 'node:util';

/** One thing that was written, and how it is read again. */
export interface Written {
  /** Names the place, such as a record's field: a later write of it takes the place of an earlier one. */
  place: string;
  value: unknown;
  read(): Promise<unknown>;
}

/** What the server acknowledged, to be held against what it has. */
export interface Promises {
  /** `kept` tells whether the server said so; without its word, the old value and the new one are both right. */
  note(written: Written, kept: boolean): void;
  /** Something else may have changed the place: anything is right there until the next acknowledged write. */
  forget(place: string): void;
  /** A line for each place that holds something else than promised, told once. */
  broken(): Promise<string[]>;
  count(): number;
}

export function makePromises(): Promises {
  const places = new Map<string, { read: Written['read']; allowed: unknown[] }>();
  const unsure = new Set<string>();
  return {
    count: () => places.size,
    note({ place, value, read }, kept) {
      if (kept) unsure.delete(place);
      if (unsure.has(place)) return;
      const before = places.get(place)?.allowed ?? [undefined];
      places.set(place, { read, allowed: kept ? [value] : [...before, value] });
    },
    forget(place) {
      places.delete(place);
      unsure.add(place);
    },
    async broken() {
      const lines: string[] = [];
      for (const [place, { read, allowed }] of places) {
        const found = await read();
        if (!allowed.some((value) => isDeepStrictEqual(value, found))) {
          lines.push(
            `${place} holds ${JSON.stringify(found)?.slice(0, 200)} in place of ${allowed
              .map((value) => JSON.stringify(value))
              .join(' or ')
              .slice(0, 200)}`,
          );
          places.delete(place);
        }
      }
      return lines;
    },
  };
}
