import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import type { TransportKind } from '#team/sharing/server/door.ts';
import {
  acceptZone,
  agreeOnZone,
  allowPartner,
  connectZone,
  declineZone,
  disconnectZone,
  listNetZones,
  netZoneDetail,
  netZoneFn,
  netZonePage,
  updatePage,
} from '../shared/net-zone.ts';
import { agreementWords } from './changes.ts';
import { _netZone, createNetZone, lateDelivery, WIRE_KIND } from './engine.ts';
import { KINDS, take } from './inbound.ts';
import { followAddress } from './moved-address.ts';
import { allow, answerInvite, connect, disconnect, update } from './operations.ts';
import { agree, answerPartner } from './own-changes.ts';
import { fn } from './reader.ts';
import { catchUp } from './restored.ts';
import { detail, list } from './summaries.ts';
import { door, makeViews, servePage, views } from './views.ts';

const [text, optional] = [z.string(), z.string().optional()];
const partner = z.object({ email: z.email('One of the partners’ addresses is not an email address.'), name: optional });
const partners = z.array(partner).max(50, 'A zone can be connected to at most 50 partners.');
const step = z.discriminatedUnion('action', [
  z.object({
    id: text,
    action: z.literal('new'),
    title: optional,
    text: optional,
    need: z.array(text).optional(),
    fromPricing: z.boolean().optional(),
  }),
  z.object({ id: text, action: z.literal('edit'), agreeId: text, title: optional, text: optional }),
  z.object({ id: text, action: z.literal('sign'), agreeId: text, hash: text }),
]);
const received: TransportKind = { take: (record, app) => take(app.use(_netZone), record) };

export const netZones: ServerFeature = {
  // The signed history is the zone's own audit.
  tables: { unaudited: ['net_zone', 'net_zone_picture'] },
  services: [provide(_netZone, createNetZone), provide(views, makeViews)],
  zones: {
    answerThere: (id, said, text, app) => answerPartner(app.use(_netZone), id, said, text),
    actWords: agreementWords,
  },
  addressMoved: followAddress,
  start(app) {
    app.after('connected zones after a restored backup', 5000, () => catchUp(app));
  },
  retried: [lateDelivery],
  transportKinds: Object.fromEntries([WIRE_KIND, ...KINDS].map((kind) => [kind, received])),
  routes: [
    answer(listNetZones, {}, async (_, app) => ({ ok: true, zones: await list(app.use(_netZone)) })),
    answer(netZoneDetail, { id: text }, ({ id }, app) => detail(app.use(_netZone), id)),
    answer(connectZone, { srcRecId: text, partners }, (sent, app) => connect(app.use(_netZone), sent)),
    answer(acceptZone, { id: text }, ({ id }, app) => answerInvite(app.use(_netZone), id, true)),
    answer(declineZone, { id: text }, ({ id }, app) => answerInvite(app.use(_netZone), id, false)),
    answer(allowPartner, { id: text, email: text }, ({ id, email }, app) => allow(app.use(_netZone), id, email)),
    answer(updatePage, { id: text }, ({ id }, app) => update(app.use(_netZone), id)),
    answer(disconnectZone, { id: text, email: optional }, ({ id, email }, app) => disconnect(app.use(_netZone), id, email)),
    answer(agreeOnZone, step, (sent, app) => agree(app.use(_netZone), sent.id, sent)),
    answer(netZonePage, { id: text, p: optional }, ({ id }, app) => servePage(app, id)),
    answer(netZoneFn, z.looseObject({ zoneId: text }), (sent, app) => fn(app.use(_netZone), sent.zoneId, sent), {
      anyOrigin: true,
      admits: ({ req }, app) => door(app.use(views), req),
    }),
  ],
};
