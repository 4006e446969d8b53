// Keeps the buyers' pages in step with the records that they show, without anybody opening them.
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { publishing } from '#zones/hub/server/door.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { listings, type BuyerPages, type LiveZone } from '../door.ts';
import { followMarket } from '../mails/homes-mail.ts';
import { BN_FIELDS, isSearching, searches } from '../matching/searches.ts';
import { _bpBriefRows, _bpZoneRefresh, sweepMatches, type Found } from './new-matches.ts';
import { homesContent, homesSignature, readOwnHomes, type OwnHomes } from './page-content.ts';
import { workAfter, type DueWork } from './page-triggers.ts';
import { followAnswers } from './questions.ts';
import { _bzRoomDown, noteRoomUp } from './zone-records.ts';

/** A pull writes hundreds of listings: the run waits for a quiet moment, but not for ever. */
const quietMs = 3000;
const patienceMs = 60_000;
/** A page that could not be reached is tried again, each time after twice as long. */
const [againMs, longestMs] = [5 * 60_000, 60 * 60_000];

export function makeBuyerPages(app: App): BuyerPages {
  const { store } = app;
  const isoNow = (): string => new Date(app.now()).toISOString();
  let due: DueWork = {};
  let isPlanned = false;
  let running: Promise<void> = Promise.resolve();
  let untold: Found[] = [];
  let failures = 0;
  let isTryPlanned = false;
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

  /** The searches whose wishes are new, with the time since when: what they found before is no answer to them. */
  const changedSearches = new Map<string, string>();
  async function searchAgain(): Promise<void> {
    const changed = [...changedSearches];
    changedSearches.clear();
    for (const [id, since] of changed) {
      const need = store.get('buyer_need', id);
      // The user may have searched meanwhile.
      if (need && isSearching(need) && firstText(need, ...BN_FIELDS) && text(need.matchesAt) < since)
        await app.use(searches)._bnMatches(need, { bake: true });
    }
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
      due = {};
      // The sweep goes first: what is new to a page is told to its readers, not slipped in.
      if (sweep || (refresh && untold.length))
        await sweepMatches(app, sweep ?? 'what was not told yet', _mqRooms, untold).then(
          (missed) => (untold = missed),
          (error: unknown) => app.log(`[buyer-profile] new matches not looked for: ${reasonOf(error)}`),
        );
      else if (bake)
        await searchAgain()
          .then(() => app.use(searches)._bnFitBake())
          .catch((error: unknown) => app.log(`[matches] fits not counted after ${bake}: ${reasonOf(error)}`));
      const isCurrent =
        !refresh ||
        (await _bzRefresh(refresh).catch((error: unknown) => {
          app.log(`[buyer-profile] pages not refreshed: ${reasonOf(error)}`);
          return false;
        }));
      if (!isCurrent || untold.length) tryAgain(refresh ?? 'new matches');
      else if (sweep || refresh) failures = 0;
      if (sweep || refresh)
        await followMarket(app).catch((error: unknown) => app.log(`[matches] waiting mails not brought up to date: ${reasonOf(error)}`));
    }));
  }
  /** Nobody may write anything for days that would wake the pages. */
  function tryAgain(refresh: string): void {
    if (isTryPlanned) return;
    isTryPlanned = true;
    const wait = Math.min(longestMs, againMs * 2 ** failures);
    failures += 1;
    app.after('the pages of buyers that missed a change', wait, () => {
      isTryPlanned = false;
      wake({ refresh });
    });
  }
  function wake(work: DueWork): void {
    if (!Object.keys(work).length) return;
    due = { ...work, ...due };
    plan();
  }

  /** The types of homes on offer, whatever the user calls them. */
  const _bpCarried = (): Set<string> =>
    new Set(
      app
        .use(listings)
        .onOffer()
        .map(({ type }) => type),
    );

  function _bpOnWrite(write: Write): void {
    const { table, record, action } = write;
    if (table === 'prospect_room') void followRoom(record as Zone, write.previous as Zone | undefined, action).catch(() => undefined);
    if (action === 'delete' && (table === 'buyer_zone' || _bpCarried().has(table)))
      void closePage(record.id).catch((error: unknown) => app.log(`[buyer-profile] a page was not taken down: ${reasonOf(error)}`));
    try {
      const work = workAfter(write, (type) => _bpCarried().has(type));
      if (table === 'buyer_need' && work.bake) {
        // Each is written anew, and the one that was changed last stays the latest.
        changedSearches.delete(record.id);
        changedSearches.set(record.id, isoNow());
      }
      wake(work);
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

  /** Republishes the pages on which a buyer would see a difference; false when one of them could not be. */
  async function _bzRefresh(reason: string): Promise<boolean> {
    const config = app.loadConfig();
    const ownHomes = readOwnHomes(app, config);
    let isCurrent = true;
    for (const { roomId, zoneId, token, linked } of _mqRooms()) {
      // Its new homes come with a notice.
      if (untold.some(({ entry }) => linked.includes(entry.contact.id))) continue;
      try {
        if (await refreshOne(config, roomId, zoneId, reason, ownHomes))
          app.log(`[buyer-profile] Rudi Zadu ${token.slice(0, 8)} follows: ${reason}`);
      } catch (error) {
        app.log(`[buyer-profile] Rudi Zadu ${token.slice(0, 8)} not refreshed: ${reasonOf(error)}`);
        isCurrent = false;
      }
    }
    return isCurrent;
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

  return {
    _bpOnWrite,
    _bzSoon: (refresh) => wake({ refresh }),
    _bpSoon: (sweep) => wake({ sweep }),
    async settle() {
      while (due.sweep || due.refresh || due.bake) await run();
      await running;
    },
    _mqRooms,
    _bpZoneRefresh: (config, room, entries) => _bpZoneRefresh(app, config, room, entries),
    _bpBriefRows: () => _bpBriefRows(app, _mqRooms()),
  };
}
