import type { App } from '#core/server/app.ts';
import type { Incoming } from '#core/server/store.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { listings } from './door.ts';

/** A home is called by its address and a listing by its home: where that is corrected the name follows, unless the user gave another. */
export function followAddress({ table, record, previous }: Incoming, app: App): void {
  const field = table === 'property' ? 'address' : app.use(listings).isOffered(table) ? 'property' : undefined;
  if (!field || !previous || record['name'] !== previous['name']) return;
  const [before, now] = [firstText(previous, field), firstText(record, field)];
  const name = firstText(record, 'name');
  if (before && now && (name === before || name === `${before} — Listing`)) record['name'] = now + name.slice(before.length);
}
