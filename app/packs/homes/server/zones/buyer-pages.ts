// Keeps the buyers' pages in step with the records that they show, without anybody opening them.
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { counted } from '#core/shared/counted.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text, type Fields } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { publishing } from '#zones/hub/server/door.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { _bnCriteria, BN_NUM } from '../../shared/criteria.ts';
import type { BuyerNeed, MatchRow } from '../../shared/home-records.ts';
import { isOnMarket } from '../../shared/listing.ts';
import { isPhoto } from '../../shared/photos.ts';
import { _bzBuyers } from '../buyers.ts';
import { listings, type BriefRow, type BuyerPages, type FreshMatches, type LiveZone } from '../door.ts';
import { followMarket } from '../mails/homes-mail.ts';
import { _bpGood, isResting, isSearching, searches } from '../matching/searches.ts';
import { homesContent, homesSignature, readOwnHomes, type OwnHomes } from './page-content.ts';
import { followAnswers } from './questions.ts';
import { _bzRoomDown, noteRoomUp } from './zone-records.ts';

/** A pull writes hundreds of listings: the run waits for a quiet moment, but not for ever. */
const quietMs = 3000;
const patienceMs = 60_000;
const homeFacts = ['beds', 'baths', 'sqft', 'lotSize', 'yearBuilt', 'propertyType', 'garage', 'hoaFee', 'annualTax', 'photoOrder'];
const asText = (value: unknown): string => JSON.stringify(value ?? '');
/** What the number of searches that fit a home depends on. */
const wishesOf = (need: object): string => JSON.stringify([isSearching(need), _bnCriteria(need)]);
const priceOf = (listing: object): number => BN_NUM(firstText(listing, 'listPrice', 'price'));

export function makeBuyerPages(app: App): BuyerPages {
  const { store } = app;
  const isoNow = (): string => new Date(app.now()).toISOString();
  const due = { sweep: '', refresh: '', bake: '' };
  let isPlanned = false;
  let running: Promise<void> = Promise.resolve();
  let rooms: { version: string; list: LiveZone[] } | undefined;

  function _mqRooms(): LiveZone[] {
    // Links have no version of their own, so who is on a page is read each time.
    const version = `${store.tableVersion('prospect_room')}`;
    if (rooms?.version !== version) {
      const found = store
        .findLite('prospect_room', ['entityType', 'entityId', 'roomToken', 'unpublishedAt', 'teamZone'])
        .filter((room) => room.entityType === 'buyer_zone' && isLive(room) && !room.teamZone);
      const list = found.map(({ id, roomToken, entityId }) => ({
        roomId: id,
        token: String(roomToken),
        zoneId: String(entityId),
        linked: [],
      }));
      rooms = { version, list };
    }
    return rooms.list.map((room) => ({ ...room, linked: store.getLinked(room.zoneId) }));
  }

  const woken = { first: 0, last: 0 };
  function plan(): void {
    woken.last = app.now();
    if (isPlanned) return;
    isPlanned = true;
    woken.first = woken.last;
    const wait = (): void =>
      app.after('the pages of buyers', quietMs, () => {
        const now = app.now();
        return now - woken.last < quietMs && now - woken.first < patienceMs ? wait() : run();
      });
    wait();
  }
  function run(): Promise<void> {
    isPlanned = false;
    return (running = running.then(async () => {
      const { sweep, refresh, bake } = due;
      Object.assign(due, { sweep: '', refresh: '', bake: '' });
      // The sweep goes first: what is new to a page is told to its readers, not slipped in.
      if (sweep) await _bpSweep(sweep).catch((error: unknown) => app.log(`[buyer-profile] new matches not looked for: ${reasonOf(error)}`));
      else if (bake)
        await app
          .use(searches)
          ._bnFitBake()
          .catch((error: unknown) => app.log(`[matches] fits not counted after ${bake}: ${reasonOf(error)}`));
      if (refresh) await _bzRefresh(refresh).catch((error: unknown) => app.log(`[buyer-profile] pages not refreshed: ${reasonOf(error)}`));
      if (sweep || refresh)
        await followMarket(app).catch((error: unknown) => app.log(`[matches] waiting mails not brought up to date: ${reasonOf(error)}`));
    }));
  }
  const wake =
    (job: keyof typeof due) =>
    (reason: string): void => {
      due[job] ||= reason;
      plan();
    };
  const [_bzSoon, _bpSoon, bakeSoon] = [wake('refresh'), wake('sweep'), wake('bake')];

  /** The types of homes on offer, whatever the user calls them. */
  const _bpCarried = (): Set<string> =>
    new Set(
      app
        .use(listings)
        .onOffer()
        .map(({ type }) => type),
    );

  function react({ action, table, record, previous }: Write): void {
    const next: Fields = record;
    const before: Fields | undefined = previous;
    const name = firstText(record, 'name', 'id');
    const changed = (...fields: string[]): boolean => fields.some((field) => asText(next[field]) !== asText(before?.[field]));
    const isOffered = (type: unknown): boolean => _bpCarried().has(text(type));

    if (table === 'area') return before && onlyHero(next, before) ? undefined : _bzSoon(`area ${name}`);
    if (table === 'showing_day')
      return before && !changed('date', 'status', 'stops', 'breaks') ? undefined : _bzSoon(`showing day ${name}`);
    if (table === 'showing') return _bzSoon(`what was said of a home ${name}`);
    if (table === 'buyer_need') {
      if (!before || wishesOf(record) !== wishesOf(before)) bakeSoon(`a change of ${name}`);
      return before && !changed('areas') ? undefined : _bzSoon(`buyer profile areas ${name}`);
    }
    if (table === 'buyer_zone') return before && changed('starredHomes', 'requestedHomes') ? bakeSoon(`stars on ${name}`) : undefined;
    if (table === 'document') {
      const { entityType, entityId } = next;
      const isOfHome = entityType === 'area' || entityType === 'property' || isOffered(entityType);
      return isPhoto({ mimeType: text(next['mimeType']) }) && isOfHome
        ? _bzSoon(`photo on ${text(entityType)} ${text(entityId)}`)
        : undefined;
    }
    if (table === 'property')
      return before && changed(...homeFacts) ? _bzSoon(`property ${firstText(record, 'address', 'id')}`) : undefined;
    // A home that was deleted must not stay on anybody's page.
    if (!isOffered(table)) return undefined;
    if (action === 'delete') {
      _bpSoon(`listing removed ${name}`);
      return _bzSoon(`listing removed ${name}`);
    }
    if (!before) return isOnMarket(record) ? _bpSoon(`new listing ${name}`) : undefined;
    const price = priceOf(record);
    const isOtherPrice = price !== 0 && price !== priceOf(before);
    // What a search found names each home's price and status, and no home that is gone.
    const wasOffered = isOnMarket(record) || isOnMarket(before);
    if (wasOffered && (isOtherPrice || changed('listingStatus', 'status'))) _bpSoon(`listing changed ${name}`);
    if (isOtherPrice || changed('listingStatus', 'status', 'faq', 'photoOrder', 'description', 'sdFeedback'))
      _bzSoon(`listing changed ${name}`);
  }

  function _bpOnWrite(write: Write): void {
    const { table, record, action } = write;
    if (table === 'prospect_room') void followRoom(record as Zone, write.previous as Zone | undefined, action).catch(() => undefined);
    if (action === 'delete' && (table === 'buyer_zone' || _bpCarried().has(table)))
      void closePage(record.id).catch((error: unknown) => app.log(`[buyer-profile] a page was not taken down: ${reasonOf(error)}`));
    try {
      react(write);
    } catch (error) {
      app.log(`[buyer-profile] ${reasonOf(error)}`);
    }
  }

  /** A page that nothing stands behind any more would show its last state for good. */
  async function closePage(entityId: string): Promise<void> {
    for (const { id, teamZone, ...room } of await store.find('prospect_room', { entityId }))
      if (isLive(room) && !teamZone) await app.use(publishing).unpublish(id, 'its record was deleted');
  }

  /** The Rudi Zadu's own record follows its page, whoever publishes it or takes it down. */
  async function followRoom(room: Zone, before: Zone | undefined, action: Write['action']): Promise<void> {
    if (room.entityType !== 'buyer_zone' || room.teamZone) return;
    if (action === 'update') await followAnswers(app, room, before);
    if (action === 'delete' || (room.unpublishedAt && !before?.unpublishedAt)) await _bzRoomDown(app, room, room.unpublishedAt);
    else if (isLive(room) && (room.publishedAt !== before?.publishedAt || before?.unpublishedAt)) await noteRoomUp(app, room);
  }

  /** Republishes the pages on which a buyer would see a difference. */
  async function _bzRefresh(reason: string): Promise<void> {
    const config = app.loadConfig();
    const ownHomes = readOwnHomes(app, config);
    for (const { roomId, zoneId, token } of _mqRooms()) {
      try {
        if (await refreshOne(config, roomId, zoneId, reason, ownHomes))
          app.log(`[buyer-profile] Rudi Zadu ${token.slice(0, 8)} follows: ${reason}`);
      } catch (error) {
        app.log(`[buyer-profile] Rudi Zadu ${token.slice(0, 8)} not refreshed: ${reasonOf(error)}`);
      }
    }
  }
  async function refreshOne(config: Config, roomId: string, zoneId: string, reason: string, ownHomes: OwnHomes): Promise<boolean> {
    const [zone, room] = [store.get('buyer_zone', zoneId), store.get('prospect_room', roomId)];
    if (!zone || !room?.content) return false;
    const homes = await homesContent(app, config, zone, room.content, { bake: true, ownHomes });
    if (homesSignature(homes) === homesSignature(room.content)) return false;
    const fields = { autoRefreshedAt: isoNow(), autoRefreshWhy: reason.slice(0, 200) };
    await app.use(publishing).republish(roomId, (content) => ({ ...content, ...homes, publishedAt: isoNow() }), { fields, quiet: true });
    return true;
  }

  async function _bpZoneRefresh(config: Config, room: Zone, entries: readonly FreshMatches[]): Promise<number> {
    const zone = store.get('buyer_zone', room.entityId ?? '');
    if (!zone || !room.content) return 0;
    const before = new Set(room.content.fits?.map(({ id }) => id));
    const fresh = new Set(entries.flatMap((entry) => entry.fresh.map(({ id }) => id)));
    const homes = await homesContent(app, config, zone, room.content, { bake: true });
    const [at, added] = [isoNow(), new Set<string>()];
    homes.fits = homes.fits?.map((card) => {
      if (!fresh.has(card.id) || before.has(card.id)) return card;
      added.add(card.id);
      return { ...card, newAt: at };
    });
    if (!added.size) return 0;
    const names = entries.map(({ contact }) => text(contact.firstName)).filter(Boolean);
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
  function freshOf(need: BuyerNeed, rows: readonly MatchRow[]): MatchRow[] {
    const { matchSeen } = need;
    if (matchSeen) return _bpGood(rows).filter(({ id }) => !Object.hasOwn(matchSeen, id));
    const began = need.createdAt ?? '';
    return _bpGood(rows).filter(({ id }) => text(app.use(listings)._bzFindListing(id)?.createdAt) > began);
  }

  async function _bpSweep(reason: string): Promise<void> {
    const { _bnSearchers, _bnMatches, _bpMarkSeen, _bnFitBake } = app.use(searches);
    const found: { need: BuyerNeed; entry: FreshMatches }[] = [];
    for (const { need, contact } of await _bnSearchers()) {
      const result = await _bnMatches(need, { bake: true });
      // What came up meanwhile is news once it goes on.
      if (isResting(need)) continue;
      const stored = store.get('buyer_need', need.id);
      const fresh = stored ? freshOf(stored, result.rows) : [];
      if (fresh.length && stored) {
        const at = isoNow();
        const newMatches = [...(stored.newMatches ?? []), ...fresh.map((row) => ({ ...row, at }))].slice(-mostNew);
        await store.patch('buyer_need', need.id, { newMatches }, { actor: 'system' });
        found.push({ need, entry: { contact: contact ?? { id: '' }, fresh } });
      }
      await _bpMarkSeen(need, result);
    }
    const config = app.loadConfig();
    for (const { roomId, linked, token } of found.length ? _mqRooms() : []) {
      const ofZone = found.filter(({ entry }) => linked.includes(entry.contact.id));
      const room = ofZone.length ? store.get('prospect_room', roomId) : null;
      if (!room) continue;
      try {
        const added = await _bpZoneRefresh(
          config,
          room,
          ofZone.map(({ entry }) => entry),
        );
        for (const { need } of added ? ofZone : [])
          await store.patch('buyer_need', need.id, { newMatchesZone: { at: isoNow() } }, { actor: 'system' });
      } catch (error) {
        app.log(`[buyer-profile] Rudi Zadu ${token.slice(0, 8)} not told of new matches: ${reasonOf(error)}`);
      }
    }
    const { wrote } = await _bnFitBake();
    if (found.length || wrote) app.log(`[buyer-profile] ${reason}: ${counted(found.length, 'search', 'searches')} with new matches`);
  }

  async function _bpBriefRows(): Promise<BriefRow[]> {
    const since = Date.parse(`${localDay(new Date(app.now()))}T00:00`);
    const live = _mqRooms();
    const rows = (await store.findLiteSoon('buyer_need', ['newMatches'])).flatMap(({ id, newMatches }): BriefRow[] => {
      const need = newMatches ? store.get('buyer_need', id) : null;
      const today = (need?.newMatches ?? []).filter(({ at }) => Date.parse(at) >= since);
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

  return {
    _bpOnWrite,
    _bzSoon,
    _bpSoon,
    async settle() {
      while (due.sweep || due.refresh || due.bake) await run();
      await running;
    },
    _mqRooms,
    _bpZoneRefresh,
    _bpBriefRows,
  };
}

const mostNew = 200;

/** Whether a write only kept the large picture that a page was made with. */
function onlyHero(next: Fields, before: Fields): boolean {
  const rest = (record: Fields): string =>
    JSON.stringify(Object.entries(record).filter(([field]) => !/^(?:zoneHero|updatedAt|updatedByInstallId)$/.test(field)));
  return rest(next) === rest(before);
}
