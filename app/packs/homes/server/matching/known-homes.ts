import type { App } from '#core/server/app.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import type { HomesByPerson } from '../../shared/home-records.ts';
import { personKeys } from '../door.ts';
import { homesIn } from '../zones/stars.ts';

/** The homes that are no news to somebody: they were shown them, or put them aside on their page. */
export async function knownHomes({ store, use, now }: App, contactId: string): Promise<Set<string>> {
  const keys = [contactId, `contact:${contactId}`, use(personKeys)._zevirPersonKey(contactId)];
  const aside = store.findLeanIds('buyer_zone', store.getLinked(contactId)).flatMap(({ hiddenHomes = {} }) => {
    const own: HomesByPerson = Object.fromEntries(Object.entries(hiddenHomes).filter(([person]) => keys.includes(person)));
    return homesIn(own);
  });
  const today = localDay(new Date(now()));
  const seen = (await store.findAny('showing', { buyerRef: keys, buyerKey: keys })).filter(
    (showing) =>
      firstText(showing, 'showingDate').slice(0, 10) <= today &&
      !/cancel|declin|request/i.test(firstText(showing, 'showingStatus', 'status')),
  );
  return new Set([...aside, ...seen.map(({ listingId }) => text(listingId)).filter(Boolean)]);
}
