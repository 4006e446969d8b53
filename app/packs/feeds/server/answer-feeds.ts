import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { credentialMask } from '#core/shared/config.ts';
import { newId } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import * as routes from '../shared/feeds.ts';
import type { ListingFeed, ShownFeed } from '../shared/feeds.ts';
import { patchOf } from './closings.ts';
import { providersOf } from './providers.ts';
import { feedPulls } from './pull-feed.ts';
import { whyNot } from './why-not.ts';

const packOff = 'The real estate pack is off. Switch it on under Settings → Data.';
export const isPackOn = (app: App): boolean => app.use(customTypes).all().has('buyer_zone');

const feedOf = (app: App, id: string): ListingFeed | undefined => app.loadConfig().mlsFeeds?.find((feed) => feed.id === id);
const gone = (): Reply => refuse(404, 'This feed is not there any more.');

const shown = (feed: ListingFeed): ShownFeed => ({
  id: feed.id,
  provider: feed.provider ?? '',
  label: feed.label ?? '',
  baseUrl: feed.baseUrl ?? '',
  dataset: feed.dataset ?? '',
  clientId: feed.clientId ?? '',
  originatingSystem: feed.originatingSystem ?? '',
  agentMlsId: feed.agentMlsId ?? '',
  secret: feed.secret ? credentialMask : '',
  lastPullAt: feed.lastPullAt ?? '',
  lastError: feed.lastError ?? '',
  auto: feed.auto === true,
  pullSold: feed.pullSold === true,
});

const typed = z.string().trim().max(500).optional();
const id = z.string();
/** A change of these asks for other listings: all of them are read then, and not only what has changed. */
const whose = ['provider', 'baseUrl', 'dataset', 'originatingSystem', 'agentMlsId'] as const;

export const answerFeeds: Answered[] = [
  answer(routes.listFeeds, {}, (_, app) => {
    if (!isPackOn(app)) return refuse(409, packOff);
    const config = app.loadConfig();
    const providers = providersOf(config).map(({ id: key, label, style, auth, base }) => ({ id: key, label, style, auth, base }));
    return { ok: true, providers, feeds: (config.mlsFeeds ?? []).map(shown), job: app.use(feedPulls).job(), patch: patchOf(config) };
  }),
  answer(
    routes.saveFeed,
    {
      id: typed,
      provider: typed,
      label: typed,
      baseUrl: typed,
      dataset: typed,
      clientId: typed,
      originatingSystem: typed,
      agentMlsId: typed,
      secret: z.string().trim().max(4000).optional(),
      auto: z.boolean().optional(),
      pullSold: z.boolean().optional(),
    },
    async ({ id: known, secret, ...changed }, app) => {
      const stored = known ? feedOf(app, known) : undefined;
      if (known && !stored) return gone();
      const { id: _id, secret: _secret, lastPullAt: _at, lastError: _error, ...settings } = shown(stored ?? { id: '' });
      const sent = { ...settings, ...changed };
      const provider = providersOf(app.loadConfig()).find((one) => one.id === sent.provider);
      if (!provider) return refuse(400, 'Choose the service that your MLS uses.');
      if (!sent.baseUrl && !provider.base) return refuse(400, 'Type the address of the service. Your MLS names it with the credential.');
      if (sent.baseUrl && !/^https?:$/.test(URL.parse(sent.baseUrl)?.protocol ?? ''))
        return refuse(400, 'That is not the address of a service: it begins with https://.');
      if (provider.style === 'reso' && !sent.agentMlsId)
        return refuse(400, 'Type your agent id at the MLS: by it the service knows which listings are yours.');
      const key = known || newId('Feed-');
      const credential = secret && secret !== credentialMask ? { secret } : {};
      await app.saveConfig(({ mlsFeeds = [] }) => {
        const before = mlsFeeds.find((feed) => feed.id === key);
        const isOther = whose.some((field) => (before?.[field] ?? '') !== sent[field]);
        const feed: ListingFeed = {
          ...before,
          ...sent,
          ...credential,
          id: key,
          ...(isOther && { changedTo: '', soldIn: [], onOffer: [] }),
        };
        return { mlsFeeds: before ? mlsFeeds.map((one) => (one === before ? feed : one)) : [...mlsFeeds, feed] };
      });
      return { ok: true, id: key };
    },
  ),
  answer(routes.removeFeed, { id }, async (sent, app) => {
    await app.saveConfig(({ mlsFeeds = [] }) => ({ mlsFeeds: mlsFeeds.filter((feed) => feed.id !== sent.id) }));
    return { ok: true };
  }),
  answer(routes.testFeed, { id }, async (sent, app) => {
    const feed = feedOf(app, sent.id);
    if (!feed) return gone();
    try {
      const cards = await app.use(feedPulls).look(feed);
      return { ok: true, n: cards.length, sample: cards.slice(0, 3).map(({ address, city, status }) => ({ address, city, status })) };
    } catch (error) {
      return refuse(502, whyNot(error));
    }
  }),
  answer(routes.pullFeed, { id }, (sent, app) => {
    const pulls = app.use(feedPulls);
    const feed = feedOf(app, sent.id);
    if (!feed) return gone();
    if (pulls.job()?.running) return refuse(409, `${pulls.job()?.label || 'A feed'} is being pulled. Wait for its end, then try again.`);
    if (!feed.secret) return refuse(400, 'This feed has no credential yet. Edit it and type the one that your MLS gave you.');
    const pull = pulls._mlsPullRun(sent.id);
    app.after('the pull of a listing feed', 0, () => pull);
    return { ok: true };
  }),
  answer(routes.feedPullStatus, {}, (_, app) => ({ ok: true, job: app.use(feedPulls).job() })),
];
