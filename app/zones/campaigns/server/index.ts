import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { answer, provide, type Answered, type ServerFeature } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { route, type Route } from '#core/shared/route.ts';
import { zoneSignals } from '#book/record-page/server/door.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { makeTurns } from '#zones/hub/server/door.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import {
  approveMails,
  campaignId,
  campaignPass,
  campaignPreview,
  campaignSetup,
  dueMails,
  editMail,
  holdMails,
  openSignals,
  refreshCampaign,
  sendMailNow,
  signalDone,
  startCampaign,
  stopCampaign,
  unholdMails,
  uneditMail,
  type Campaign,
} from '../shared/campaign.ts';
import { campaignOf, decide, due, edit, markSignal, preview, refresh, sendNow, setup, stop, unedit } from './campaigns.ts';
import { start } from './start.ts';
import { digestActs, sentFor } from './sent.ts';
import { recalling, recallLost } from './cloud.ts';
import { thisRun } from './step.ts';
import { seriesResults, zoneCampaigns } from './door.ts';
import { followLink, pass } from './pass.ts';
import { signals } from './signals.ts';
import { campaignTurns, passSoon } from './turns.ts';

const everyMs = 10 * 60_000;
const soonMs = 3000;

const id = z.string({ error: 'which zone?' }).min(1, 'which zone?');
const text = z.string().optional();
const mail = { id, ref: z.string(), key: z.string() };
const selection = { id, ref: text, key: text, all: z.boolean().optional() };
const noVerb = (method: 'GET' | 'POST'): Answered => {
  const any: Route<object, never> = route(method, '/api/room/campaign/:verb');
  return answer(any, {}, () => refuse(404, 'not found'));
};

export const campaigns: ServerFeature = {
  services: [
    provide(thisRun, () => randomUUID()),
    provide(campaignTurns, makeTurns),
    provide(passSoon, (app) => {
      let isAsked = false;
      return (waitMs = soonMs) => {
        if (isAsked) return;
        isAsked = true;
        app.after('an early pass over the series', waitMs, () => {
          isAsked = false;
          return pass(app);
        });
      };
    }),
    provide(zoneCampaigns, (app) => (zoneId) => Promise.resolve(campaignOf(app, zoneId))),
    provide(zoneSignals, (app) => ({ signals: () => signals(app) })),
    provide(seriesResults, (app) => ({
      sentFor: (roomId) => sentFor(app, campaignOf(app, roomId)),
      digestActs: (roomId, since) => digestActs(sentFor(app, campaignOf(app, roomId)), since),
    })),
  ],
  routes: [
    answer(openSignals, {}, async (_, app) => ({ ok: true, signals: await signals(app) })),
    answer(dueMails, {}, async (_, app) => ({ ok: true, mails: await due(app) })),
    answer(campaignSetup, { id }, (sent, app) => setup(app, sent.id)),
    answer(campaignPreview, mail, (sent, app) => preview(app, sent.id, sent)),
    answer(
      startCampaign,
      {
        id,
        productId: text,
        productName: text,
        industry: text,
        mode: text,
        via: text,
        refs: z.array(z.string()).optional(),
        lens: z.record(z.string(), z.string()).optional(),
        restart: z.boolean().optional(),
      },
      (sent, app) => start(app, sent.id, sent),
    ),
    answer(refreshCampaign, { id }, (sent, app) =>
      campaignOf(app, sent.id) ? refresh(app, sent.id) : refuse(404, 'no campaign on this zone'),
    ),
    answer(approveMails, selection, (sent, app) => decide(app, sent.id, sent, 'approved')),
    answer(holdMails, selection, (sent, app) => decide(app, sent.id, sent, 'held')),
    answer(unholdMails, selection, (sent, app) => decide(app, sent.id, sent, 'review')),
    answer(stopCampaign, { id, ref: text }, (sent, app) => stop(app, sent.id, sent.ref)),
    answer(editMail, { ...mail, subject: z.string(), html: z.string() }, (sent, app) => edit(app, sent.id, sent)),
    answer(uneditMail, mail, (sent, app) => unedit(app, sent.id, sent)),
    answer(signalDone, { id, sid: z.string() }, (sent, app) => markSignal(app, sent.id, sent.sid)),
    answer(campaignPass, {}, (_, app) => pass(app)),
    answer(sendMailNow, mail, (sent, app) => sendNow(app, sent.id, sent)),
    noVerb('GET'),
    noVerb('POST'),
  ],
  retried: [recalling],
  tables: { indexed: { zone_campaign: ['status'] }, heavy: { zone_campaign: ['tracks'] } },
  async onWrite({ table, record, previous, action }, app) {
    if (table === 'zone_campaign' && previous) await recallLost(app, previous as unknown as Campaign, record as unknown as Campaign);
    if (table === 'zone_campaign' && action === 'delete') await recallLost(app, record as unknown as Campaign);
    const isZone = table === 'prospect_room';
    const before = (action === 'delete' ? record : previous) as Zone | undefined;
    const link = (isZone && before?.url) || '';
    if (link && link !== (record as Zone).url && app.store.get('zone_campaign', campaignId(record.id)))
      await followLink(app, record as Zone, link);
    const hasLeft = (table === 'contact' || table === 'lead') && _doNotContact(record) && !_doNotContact(previous);
    const isUp = (zone: Zone): boolean => isLive(zone) && !zone.archivedAt;
    const isDown = isZone && before && isUp(before) && (action === 'delete' || !isUp(record as Zone));
    // What the cloud holds for them is taken back before it leaves.
    if (isDown ? app.store.get('zone_campaign', campaignId(record.id)) : hasLeft && app.store.count('zone_campaign')) app.use(passSoon)();
  },
  behaviours: () => [
    {
      name: 'Email series of zones',
      when: 'an email of a zone’s series is approved, or the series is automatic',
      // eslint-disable-next-line unicorn/no-thenable -- a sentence
      then: 'sends it on its day, files it, and tells you who reads deeply',
      cadence: 'every 10 minutes',
      status: 'on',
      where: 'Shares → Email series',
    },
  ],
  start(app) {
    app.every('the series of zones', everyMs, () => pass(app));
    app.use(passSoon)();
  },
};
