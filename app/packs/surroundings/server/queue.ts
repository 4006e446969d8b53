/** Reads the homes of new listings without a press, one at a time, so that the public services get no burst. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { listings, type Surroundings } from '#packs/homes/server/door.ts';
import { propertyIdOf } from '#packs/homes/shared/listing.ts';
import { homeReads } from '#packs/values/server/door.ts';
import { _liFor, hasAnswers, isFresh } from './reading.ts';

const pauseMs = 10_000;
const newForMs = 48 * 3_600_000;

export interface ReadQueue extends Surroundings {
  /** Queues the homes of new listings that nobody has read yet, those typed in by hand too. */
  sweep(): Promise<void>;
}

export function makeReadQueue(app: App): ReadQueue {
  const { store } = app;
  const _liQueue: string[] = [];
  const _liQueued = new Set<string>();
  const _liQueueMeta = new Map<string, { type: string; id: string }>();
  let _liWorking = false;

  /** Whether anything was asked of a service, after which the next home waits. */
  async function readOne(id: string): Promise<boolean> {
    const home = store.get('property', id);
    if (!home || isFresh(app, home)) return false;
    const name = firstText(home, 'address', 'name', 'id');
    try {
      const { insights } = await _liFor(app, 'property', id, false);
      const failed = Object.keys(insights.errors ?? {});
      app.log(`[insights] read ${name}${failed.length ? ` — ${failed.join(', ')} did not answer` : ''}`);
    } catch (error) {
      app.log(`[insights] ${id}: ${reasonOf(error)}`);
    }
    const reads = app.use(homeReads);
    await reads._priceCheck('property', id, false).catch(() => undefined);
    const listing = _liQueueMeta.get(id);
    if (!listing) return true;
    _liQueueMeta.delete(id);
    try {
      const read = await reads._dealEval(listing.type, listing.id, 'listing', false);
      if (read) app.log(`[deal-read] wrote the buyer’s read for ${name}`);
    } catch (error) {
      app.log(`[deal-read] ${listing.id}: ${reasonOf(error)}`);
    }
    return true;
  }

  /** Each home is a job of its own, so that a server that closes waits for one and not for all. */
  function _liWork(): void {
    const id = _liQueue.shift();
    _liWorking = id !== undefined;
    if (id === undefined) return;
    app.after('the surroundings of a home', 0, async () => {
      const hasAsked = await readOne(id).catch((error: unknown) => app.log(`[insights] ${id}: ${reasonOf(error)}`));
      // Its address may be corrected while others wait.
      _liQueued.delete(id);
      app.after('the surroundings of the next home', hasAsked === false ? 0 : pauseMs, _liWork);
    });
  }

  function _liEnqueue(propertyId: string, type = '', listingId = ''): void {
    const id = text(propertyId);
    if (!id) return;
    if (type && listingId) _liQueueMeta.set(id, { type, id: listingId });
    if (_liQueued.has(id)) return;
    _liQueued.add(id);
    _liQueue.push(id);
    if (!_liWorking) _liWork();
  }

  return {
    _liEnqueue,
    async sweep() {
      const since = new Date(app.now() - newForMs).toISOString();
      for (const { type } of app.use(listings).onOffer())
        await eachInSteps(await store.findLiteSoon(type, ['createdAt', 'propertyRef']), (row) => {
          const home = text(row.createdAt) > since ? store.get('property', propertyIdOf(row)) : null;
          if (home && !hasAnswers(home.localInsights)) _liEnqueue(home.id, type, row.id);
        });
    },
  };
}
