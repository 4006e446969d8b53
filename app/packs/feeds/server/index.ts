import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerFeeds, isPackOn } from './answer-feeds.ts';
import { followDeleted } from './deleted.ts';
import { feedPulls, makeFeedPulls } from './pull-feed.ts';
import { answerSites } from './sites/answer-sites.ts';
import { makeSitePulls, sitePulls } from './sites/pull-site.ts';

const sweepEveryMs = 10 * 60_000;

export const feeds: ServerFeature = {
  config: { secrets: ['mlsFeeds[].secret'] },
  tables: { unaudited: ['mls_closing', 'listing_dropped'], indexed: { mls_closing: ['zip'] } },
  services: [provide(feedPulls, makeFeedPulls), provide(sitePulls, makeSitePulls)],
  routes: [...answerFeeds, ...answerSites],
  onWrite: (write, app) => followDeleted(app, write),
  start(app) {
    app.every('listings from feeds', sweepEveryMs, () => (isPackOn(app) ? app.use(feedPulls)._mlsAutoSweep() : undefined));
    app.every('listings from websites', sweepEveryMs, () => (isPackOn(app) ? app.use(sitePulls)._siteAutoSweep() : undefined));
  },
};
