import { z } from 'zod';
import { answer, provide, type Answered, type ServerFeature } from '#core/server/feature.ts';
import { listOnce } from '#core/server/list-reply.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { wall } from '#mail/filing/server/door.ts';
import { workAccounts } from '#mail/mailbox/shared/mailbox-side.ts';
import { _trackClickBase } from '../shared/hosted.ts';
import { trackingList, trackingMint, trackingSync } from '../shared/tracking.ts';
import { makeAskReader } from './asks.ts';
import { makeCloudQueue } from './cloud-queue.ts';
import { _seqCloud, askReader, deadAddresses, systemMail, trackedSends, trackingFigures } from './door.ts';
import { onInbound } from './inbound.ts';
import { makeKeyRegistration } from './register-key.ts';
import { pollRelay } from './relay-bounces.ts';
import { giveUpAddress, settleAddress } from './reply-effects.ts';
import { _trackLinkKeyEnsure, makeTrackedSends, sendHooks } from './sends.ts';
import { answerTrackingSummary, tracksOf } from './summary.ts';
import { handOver, makeTrackingFigures } from './sync.ts';
import { makeSystemMailer } from './system-mail.ts';
import { workTracks } from './work-tracks.ts';
import { answerHostCheck } from './host-check.ts';

const syncEveryMs = 5 * 60_000;
const relayEveryMs = 15 * 60_000;

const routes: Answered[] = [
  answerHostCheck,
  answerTrackingSummary,
  answer(trackingSync, {}, (_, { use }) => use(trackingFigures).sync()),
  answer(trackingList, { contactId: z.string().optional() }, async ({ contactId }, app, asked) => {
    const { store, use } = app;
    const version = [
      store.tableVersion('email_track'),
      // Beside a private mailbox it also counts who has an account.
      (contactId || workAccounts(app.loadConfig())) && store.tableVersion('contact'),
      use(wall).version(),
      app.config.version(),
    ].join('.');
    return listOnce(asked, 'rows', version, async () => {
      const found = contactId ? await tracksOf(store, 'contact', contactId) : await workTracks(app, await store.find('email_track'));
      return sortInSteps(found, ({ sentAt: a = '' }, { sentAt: b = '' }) => Number(a < b) - Number(a > b));
    });
  }),
  answer(
    trackingMint,
    { to: z.array(z.string()).default([]), subject: z.string().default(''), html: z.string(), via: z.string().default('eml') },
    async ({ html: body, ...info }, { use, loadConfig }) => {
      const [sends, config] = [use(trackedSends), loadConfig()];
      const { html, trk } = await sends._trackPrepare(config, sends._unsubAppend(config, body, info.to));
      if (trk) await sends._trackRecordSend(trk, info);
      return { ok: true, html };
    },
  ),
];

export const tracking: ServerFeature = {
  services: [
    provide(trackedSends, makeTrackedSends),
    provide(trackingFigures, makeTrackingFigures),
    provide(askReader, makeAskReader),
    provide(_seqCloud, makeCloudQueue),
    provide(deadAddresses, (app) => ({
      async giveUp(contactId, to, reason) {
        const contact = app.store.get('contact', contactId);
        return Boolean(contact && (await giveUpAddress(app, contact, { to: comparable(to), reason }, null)).retargeted);
      },
    })),
    provide(systemMail, makeSystemMailer),
  ],
  routes,
  mail: { ...sendHooks, onInbound },
  tables: { unaudited: ['tracking_mark'], indexed: { email_track: ['contactId', 'toKey'], engagement_signal: ['contactId', 'entityId'] } },
  wiping: { along: { email_send: ['email_track', 'engagement_signal'] } },
  config: {
    secrets: ['trackLinkKey', 'trackSecret', 'handedTracking[].secret', 'handedTracking[].key'],
    mintedOnce: ['trackLinkKey', 'trackSecret'],
  },
  handOver: [handOver],
  onWrite: (write, app) => settleAddress(app, write),
  start(app) {
    const { _trackKeyRegisterSoon } = makeKeyRegistration(app);
    app.config.whenOpen(async () => _trackKeyRegisterSoon(await _trackLinkKeyEnsure(app)));
    // Also while tracking is off: the unsubscribe links of earlier mail go on working.
    const hasSent = (): boolean => {
      const config = app.loadConfig();
      const wasRead = app.store.get('tracking_mark', _trackClickBase(config));
      return app.store.count('email_track') > 0 || Boolean(wasRead || config.handedTracking?.length);
    };
    app.every('the sync of opens and clicks', syncEveryMs, () => hasSent() && app.use(trackingFigures).sync());
    app.every('the bounces at the relay', relayEveryMs, () => pollRelay(app));
  },
};
