import type { App } from '#core/server/app.ts';
import type { Incoming } from '#core/server/store.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { BN_NUM } from '../shared/criteria.ts';
import { listings } from './door.ts';

/** What a home was first offered for tells of every reduction, wherever its price is changed. */
export function keepFirstPrice({ table, record, previous }: Incoming, app: App): void {
  if (!previous || firstText(record, 'originalPrice')) return;
  const [was, is] = [previous, record].map((listing) => firstText(listing, 'listPrice', 'price'));
  // Every write comes by here, and most records have no price.
  if (was === is) return;
  const [before, now] = [BN_NUM(was), BN_NUM(is)];
  if (!before || !now || before === now || !app.use(listings).isOffered(table)) return;
  // A slip that is put right on the day it was made is no reduction.
  const today = localDay(new Date(app.now()));
  if (_cfDayOf(firstText(previous, 'createdAt')) !== today) record['originalPrice'] = before;
}
