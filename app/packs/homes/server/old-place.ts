import type { Incoming } from '#core/server/store.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { homeKey, townKey } from '../shared/address-key.ts';

const coordinates = ['lat', 'latitude', 'lon', 'lng', 'longitude'] as const;

const hasMoved = (before: Fields, now: Fields): boolean =>
  [[homeKey, 'address'] as const, [townKey, 'city'] as const].some(([keyOf, field]) => {
    const [from, to] = [before, now].map((home) => keyOf(firstText(home, field)));
    return Boolean(from && to && from !== to);
  });

/** A home whose address was corrected stands no more where a county or a feed placed the old one. */
export function leaveOldPlace({ table, record, previous, actor }: Incoming): void {
  // What the app writes comes from a source that knows both, and a colleague's install has gone by this rule itself.
  if (table !== 'property' || actor === 'system' || actor === 'sync' || !previous || !hasMoved(previous, record)) return;
  if (coordinates.some((field) => record[field] !== previous[field])) return;
  for (const field of coordinates) delete record[field];
}
