import type { App } from '#core/server/app.ts';
import { phrase } from '#core/shared/phrase.ts';
import { isTableName, tableName, type AnyRecord } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { _bzBuyers } from './buyers.ts';
import { dayBlock, internal, listingBlock, needBlock, planBlock, zoneBlock } from './context-blocks.ts';
import { listings } from './door.ts';

const mostOfAKind = 5;

/** The records of a type that are linked to one of these, or name it; the latest changed first. */
async function related({ store }: App, type: string, ids: readonly string[]): Promise<AnyRecord[]> {
  const linked = store.findLeanIds(
    tableName(type),
    ids.flatMap((id) => [id, ...store.getLinked(id)]),
  );
  const people = ids.map((id) => `contact:${id}`);
  const named = { contactId: ids, buyerRef: people, sellerRef: people, propertyRef: ids.map((id) => `property:${id}`) };
  const naming = await store.findAny(tableName(type), named);
  const all = new Map([...linked, ...naming].map((record) => [record.id, record]));
  return [...all.values()].toSorted((a, b) => (b.updatedAt ?? '').localeCompare(a.updatedAt ?? '')).slice(0, mostOfAKind);
}

/** What an agent's records say of a buyer, a search, a Rudi Zadu, a showing day or a home; empty without the pack. */
export async function _reContextForAI(type: string, id: string, app: App): Promise<string> {
  const types = app.use(customTypes).all();
  if (!isTableName(type) || !(type === 'contact' || types.has(type))) return '';
  const isOfBuyers = ['buyer_need', 'buyer_zone', 'showing_day'].includes(type);
  const about = [id, ...(isOfBuyers ? _bzBuyers(app, id).map((buyer) => buyer.id) : [])];
  const of = (kind: string): Promise<AnyRecord[]> | [] => (types.has(kind) ? related(app, kind, about) : []);

  // From the page of a day or a home people write to its agents and sellers too, who must not read of buyers and their money.
  const isOwnPage = ['contact', 'buyer_need', 'buyer_zone'].includes(type);
  const forBuyers = (line: string): string => (isOwnPage ? line : internal(line));
  const ofZones = await of('buyer_zone');
  // Of a couple one has the search, and both buy the home.
  const together = isOwnPage ? ofZones.flatMap((zone) => _bzBuyers(app, zone.id)) : [];
  const ofSearches = types.has('buyer_need') ? await related(app, 'buyer_need', [...about, ...together.map((buyer) => buyer.id)]) : [];
  const searches = ofSearches.flatMap(needBlock).map(forBuyers);
  const zones = await Promise.all(ofZones.map((zone) => zoneBlock(app, zone, type === 'contact' ? id : '')));
  const household = isOwnPage ? [...together, ..._bzBuyers(app, id)].map(({ name }) => name) : [];
  const person = type === 'contact' ? app.store.get('contact', id) : null;
  const own = new Set([...household, ...(person ? [personName(person)] : [])]);
  const days: string[] = [];
  for (const day of await of('showing_day')) {
    const rated = await dayBlock(app, day.id, own);
    days.push(...(rated.length ? rated : planBlock(day)));
  }
  const homes: string[] = [];
  for (const { type: kind } of app.use(listings).onOffer())
    for (const listing of await of(kind)) homes.push(...listingBlock(app, listing, kind));

  const sections = { 'BUYER SEARCHES': searches, 'RUDI ZADUS': zones.flat().map(forBuyers), 'SHOWING DAYS': days, LISTINGS: homes };
  return Object.entries(sections)
    .flatMap(([heading, lines]) => phrase(`=== ${heading} ===\n`, lines.filter(Boolean).join('\n')) || [])
    .join('\n\n');
}
