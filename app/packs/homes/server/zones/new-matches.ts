// The homes that saved searches find as they come on offer, on the buyers' pages and in the user's brief.
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { counted } from '#core/shared/counted.ts';
import { greetedAs } from '#book/contacts/shared/called-name.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { text } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { publishing } from '#zones/hub/server/door.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { BuyerNeed, MatchRow } from '../../shared/home-records.ts';
import { _siteLive, listingStatus } from '../../shared/listing.ts';
import { listings, type BriefRow, type FreshMatches, type LiveZone } from '../door.ts';
import { _bpGood, isResting, isSearching, searches } from '../matching/searches.ts';
import { homesContent } from './page-content.ts';

const mostNew = 200;
const isoNow = (app: App): string => new Date(app.now()).toISOString();

/** Puts new matches on a page and tells its readers; gives how many were new to it. */
export async function _bpZoneRefresh(app: App, config: Config, room: Zone, entries: readonly FreshMatches[]): Promise<number> {
  const zone = app.store.get('buyer_zone', room.entityId ?? '');
  if (!zone || !room.content) return 0;
  const before = new Set(room.content.fits?.map(({ id }) => id));
  const fresh = new Set(entries.flatMap((entry) => entry.fresh.map(({ id }) => id)));
  const homes = await homesContent(app, config, zone, room.content, { bake: true });
  const [at, added] = [isoNow(app), new Set<string>()];
  homes.fits = homes.fits?.map((card) => {
    if (!fresh.has(card.id) || before.has(card.id)) return card;
    added.add(card.id);
    return { ...card, newAt: at };
  });
  if (!added.size) return 0;
  const names = entries.map(({ contact }) => greetedAs(contact)).filter(Boolean);
  const whose = names.length ? ` for ${names.join(' & ')}` : '';
  const notice = {
    title: added.size === 1 ? 'A new home fits your search' : `${added.size} new homes fit your search`,
    body: `Just added to your Rudi Zadu${whose} — take a look and star the ones you want to see.`,
  };
  const fields = { autoRefreshedAt: at, autoRefreshWhy: 'new matches' };
  await app.use(publishing).republish(room.id, (content) => ({ ...content, ...homes, publishedAt: at }), { fields, notice });
  app.log(`[buyer-profile] Rudi Zadu ${room.roomToken?.slice(0, 8)} republished with ${counted(added.size, 'new match', 'new matches')}`);
  return added.size;
}

/** The good matches that a search has not been shown. One that was never looked at counts only what came after it began. */
function freshOf(app: App, need: BuyerNeed, rows: readonly MatchRow[]): MatchRow[] {
  const { matchSeen } = need;
  if (matchSeen) return _bpGood(rows).filter(({ id }) => !Object.hasOwn(matchSeen, id));
  const began = need.createdAt ?? '';
  return _bpGood(rows).filter(({ id }) => text(app.use(listings)._bzFindListing(id)?.createdAt) > began);
}

/** What a search found that is new to its buyer. */
export interface Found {
  need: BuyerNeed;
  entry: FreshMatches;
}

/**
 * Looks for new matches of every saved search, and brings them onto the pages of whoever searches. Gives those that a page
 * could not be told, which the next call is to be given as `untold`.
 */
export async function sweepMatches(
  app: App,
  reason: string,
  livePages: () => readonly LiveZone[],
  untold: readonly Found[] = [],
): Promise<Found[]> {
  const { store } = app;
  const { _bnSearchers, _bnMatches, _bpMarkSeen, _bnFitBake } = app.use(searches);
  const bySearch = new Map(untold.map((one) => [one.need.id, one]));
  // Each is stored anew, and of a buyer's searches the one that was changed last must stay the latest: their page goes by it.
  const lastChangedLast = (await _bnSearchers()).toSorted((a, b) => text(a.need.updatedAt).localeCompare(text(b.need.updatedAt)));
  for (const { need, contact } of lastChangedLast) {
    const result = await _bnMatches(need, { bake: true });
    // What came up meanwhile is news once it goes on.
    if (isResting(need)) continue;
    const stored = store.get('buyer_need', need.id);
    const fresh = stored ? freshOf(app, stored, result.rows) : [];
    if (fresh.length && stored) {
      const at = isoNow(app);
      const newMatches = [...(stored.newMatches ?? []), ...fresh.map((row) => ({ ...row, at }))].slice(-mostNew);
      await store.patch('buyer_need', need.id, { newMatches }, { actor: 'system' });
      const before = bySearch.get(need.id)?.entry.fresh ?? [];
      bySearch.set(need.id, { need, entry: { contact: contact ?? { id: '' }, fresh: [...before, ...fresh] } });
    }
    await _bpMarkSeen(need, result);
  }
  const config = app.loadConfig();
  const [found, missed] = [[...bySearch.values()], new Set<Found>()];
  for (const { roomId, linked, token } of found.length ? livePages() : []) {
    const ofZone = found.filter(({ entry }) => linked.includes(entry.contact.id));
    const room = ofZone.length ? store.get('prospect_room', roomId) : null;
    if (!room) continue;
    try {
      const added = await _bpZoneRefresh(
        app,
        config,
        room,
        ofZone.map(({ entry }) => entry),
      );
      for (const { need } of added ? ofZone : [])
        await store.patch('buyer_need', need.id, { newMatchesZone: { at: isoNow(app) } }, { actor: 'system' });
    } catch (error) {
      app.log(`[buyer-profile] Rudi Zadu ${token.slice(0, 8)} not told of new matches: ${reasonOf(error)}`);
      for (const one of ofZone) missed.add(one);
    }
  }
  const { wrote } = await _bnFitBake();
  if (found.length || wrote) app.log(`[buyer-profile] ${reason}: ${counted(found.length, 'search', 'searches')} with new matches`);
  return [...missed];
}

/** For the morning brief: whose searches found something today that can still be bought. */
export async function _bpBriefRows(app: App, live: readonly LiveZone[]): Promise<BriefRow[]> {
  const { store } = app;
  const { _bzFindListing } = app.use(listings);
  const isLeft = ({ id }: MatchRow): boolean => {
    const listing = _bzFindListing(id);
    return listing !== undefined && _siteLive(listingStatus(listing));
  };
  const since = Date.parse(`${localDay(new Date(app.now()))}T00:00`);
  const rows = (await store.findLiteSoon('buyer_need', ['newMatches'])).flatMap(({ id, newMatches }): BriefRow[] => {
    const need = newMatches ? store.get('buyer_need', id) : null;
    const today = (need?.newMatches ?? []).filter((row) => Date.parse(row.at) >= since && isLeft(row));
    // Who buys a home by now is told of no other.
    if (!need || !today.length || !isSearching(need) || isResting(need)) return [];
    const contact = app.use(searches)._bpContactOf(need);
    const zone = contact && live.find(({ linked }) => linked.includes(contact.id));
    // Whose buyer it is reads it in their own brief.
    if (need.syncedFromInstall && !zone) return [];
    return [
      {
        needId: id,
        contactId: contact?.id ?? '',
        name: contact ? personName(contact) || text(contact.email) : text(need.name) || 'A buyer',
        email: text(contact?.email),
        count: today.length,
        top: today.toSorted((a, b) => (b.score || 0) - (a.score || 0)).slice(0, 3),
        at:
          today
            .map(({ at }) => at)
            .toSorted()
            .at(-1) ?? '',
        zone: zone ? { live: true, id: zone.zoneId, notified: Date.parse(need.newMatchesZone?.at ?? '') >= since } : null,
      },
    ];
  });
  return rows.toSorted((a, b) => b.count - a.count || b.at.localeCompare(a.at));
}
