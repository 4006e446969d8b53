import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { turns } from '#zones/hub/server/door.ts';
import type { Listing } from '#packs/homes/shared/home-records.ts';
import { isOnMarket } from '#packs/homes/shared/listing.ts';
import type { FeedPull, ListingCard, ListingFeed } from '../shared/feeds.ts';
import { CredentialRefused, makeFeedService } from './ask-service.ts';
import { landClosings, patchOf } from './closings.ts';
import { openLanding, takeOffMarket } from './land.ts';
import { _sitePullPhotos } from './photos.ts';
import { providersOf, type Provider } from './providers.ts';
import { makeQueries, MLS_CAP } from './queries.ts';
import { _siteMlsKey, readOnFile } from './twins.ts';
import { whyNot } from './why-not.ts';

const dayMs = 86_400_000;
const MLS_AUTO_EVERY_MS = 4 * 3_600_000;
/** Sales are reported some days after they close. */
const lateDays = 21;

export interface FeedPulls {
  /** The pull that runs, else the last one. */
  job(): FeedPull | null;
  /** Pulls one feed and waits for its end; what fails stands in the job. */
  _mlsPullRun(feedId: string, options?: { auto?: boolean }): Promise<FeedPull>;
  /** Pulls the automatic feed that has waited longest, if any is due. */
  _mlsAutoSweep(): Promise<void>;
  /** The agent's listings as the service has them; nothing is written. */
  look(feed: ListingFeed): Promise<ListingCard[]>;
}
export const feedPulls: Service<FeedPulls> = service('the pulls of listing feeds');

export function makeFeedPulls(app: App): FeedPulls {
  const { _mlsQueryMine, _mlsQuerySold } = makeQueries(app, makeFeedService(app));
  let _mlsPull: FeedPull | null = null;

  const _mlsFeeds = (): ListingFeed[] => app.loadConfig().mlsFeeds ?? [];
  function providerOf({ provider }: ListingFeed): Provider {
    const found = providersOf(app.loadConfig()).find(({ id }) => id === provider);
    if (!found) throw new Error('This feed names no service that zovira knows. Choose one in its settings.');
    return found;
  }
  const note = (feedId: string, fields: Partial<ListingFeed>): Promise<unknown> =>
    app.saveConfig(({ mlsFeeds = [] }) => ({ mlsFeeds: mlsFeeds.map((feed) => (feed.id === feedId ? { ...feed, ...fields } : feed)) }));

  /** Takes off the market what was on offer and is told of no more; gives what is on offer now. */
  async function leftOut({ onOffer = [] }: ListingFeed, cards: readonly ListingCard[], job: FeedPull): Promise<string[]> {
    const told = new Set(cards.map(({ mls }) => _siteMlsKey(mls)));
    // Neither an empty answer nor a part of a long one tells what is missing.
    if (!cards.length || cards.length >= MLS_CAP) return onOffer;
    const gone = new Set(onOffer.filter((number) => !told.has(number)));
    for (const one of gone.size ? await readOnFile(app) : []) {
      const listing = one.mls.some((number) => gone.has(number)) ? (app.store.get(one.type, one.id) as Listing | null) : null;
      if (!listing) continue;
      // On offer under another number, whose word holds from now on.
      const offeredAs = (listing.offeredAs ?? []).filter((number) => !gone.has(number));
      if (one.mls.some((number) => told.has(number)))
        await app.store.patch(one.type, one.id, { offeredAs } as object, { actor: 'system', onlyChanges: true });
      else if (isOnMarket(listing)) job.updated += Number(await takeOffMarket(app, 'mls', one));
    }
    return cards.filter(({ status }) => isOnMarket({ listingStatus: status })).map(({ mls }) => _siteMlsKey(mls));
  }

  async function pull(feed: ListingFeed, job: FeedPull): Promise<Partial<ListingFeed>> {
    const provider = providerOf(feed);
    const cards = await _mlsQueryMine(feed, provider, feed.changedTo);
    // Without an agent the service gives those of a whole office, and names whose each is.
    const landing = await openLanding(app, 'mls', { whose: feed.agentMlsId ? 'me' : 'page', byItself: job.auto });
    // A home that was taken off and listed anew goes on as the same listing: its new number must be known before the old one ends.
    const hasEnded = ({ status }: ListingCard): number => Number(!isOnMarket({ listingStatus: status }));
    for (const card of cards.toSorted((a, b) => hasEnded(a) - hasEnded(b))) {
      await pause();
      const landed = await landing.land(card);
      if (!landed) continue;
      job.listings += 1;
      job.created += Number(landed.created);
      job.updated += Number(landed.changed && !landed.created);
      job.photosAdded += await _sitePullPhotos(app, landed, card.photos, (line) => app.log(`[mls]${line}`), landed.type, 'mls');
    }
    const onOffer = provider.style === 'simplyrets' ? await leftOut(feed, cards, job) : undefined;
    const newest = cards.map(({ modified }) => modified).reduce((one, other) => (one > other ? one : other), feed.changedTo ?? '');

    const zips = feed.pullSold ? patchOf(app.loadConfig()) : [];
    if (zips.length) {
      const isKnown = zips.every((zip) => feed.soldIn?.includes(zip));
      const since = isKnown ? Date.parse(feed.soldAt ?? '') - lateDays * dayMs : NaN;
      const sold = await _mlsQuerySold(feed, provider, zips, new Date(since || app.now() - 365 * dayMs).toISOString());
      await landClosings(app, sold);
      job.sold = sold.length;
    }
    return {
      ...(onOffer && { onOffer }),
      ...(newest && { changedTo: newest }),
      ...(zips.length && { soldIn: zips, soldAt: job.startedAt }),
    };
  }

  async function _mlsPullRun(feedId: string, { auto = false } = {}): Promise<FeedPull> {
    const feed = _mlsFeeds().find(({ id }) => id === feedId);
    const startedAt = new Date(app.now()).toISOString();
    const job: FeedPull = {
      running: true,
      feedId,
      label: feed?.label || feed?.provider || '',
      auto,
      startedAt,
      listings: 0,
      created: 0,
      updated: 0,
      photosAdded: 0,
      sold: 0,
    };
    if (!feed) return { ...job, running: false, error: 'This feed is not there any more.' };
    _mlsPull = job;
    try {
      const read = await app.use(turns)('a pull of listings', () => pull(feed, job));
      await note(feedId, { ...read, lastPullAt: startedAt, lastError: '' });
      app.broadcast({ type: 'feed_answered', id: feedId, label: job.label, refused: '' });
    } catch (error) {
      job.error = whyNot(error);
      app.log(`[mls] ${job.label}: ${job.error}`);
      // It waits its time like any other, so that it holds up no feed that works.
      await note(feedId, { lastPullAt: startedAt, lastError: job.error }).catch(() => undefined);
      if (error instanceof CredentialRefused) app.broadcast({ type: 'feed_answered', id: feedId, label: job.label, refused: job.error });
    } finally {
      Object.assign(job, { running: false, endedAt: new Date(app.now()).toISOString() });
    }
    return job;
  }

  return {
    job: () => _mlsPull,
    _mlsPullRun,
    look: async (feed) => _mlsQueryMine(feed, providerOf(feed)),
    async _mlsAutoSweep() {
      if (_mlsPull?.running) return;
      const pulledAt = ({ lastPullAt = '' }: ListingFeed): number => Date.parse(lastPullAt) || 0;
      const [due] = _mlsFeeds()
        .filter((feed) => feed.auto && feed.secret && Math.abs(app.now() - pulledAt(feed)) >= MLS_AUTO_EVERY_MS)
        .toSorted((a, b) => pulledAt(a) - pulledAt(b));
      if (!due) return;
      app.log(`[mls] automatic pull: ${due.label || due.provider}`);
      await _mlsPullRun(due.id, { auto: true });
    },
  };
}
