import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import {
  changeDeal,
  contentCalendar,
  cutsOf,
  dealMoney,
  dealMoneyOf,
  dueList,
  mediaKit,
  repurpose,
  type BrandDeal,
} from '../shared/creator.ts';
import { CONTENT_CREATORS } from './content-creators.ts';
import { creatorDeadlines } from './creator-deadlines.ts';
import { calendar, dealPatch, followDeliverables, kitOf, makeCuts, readCuts, today, whatIsDue } from './creator-pack.ts';

const id = z.string();

export const creators: ServerFeature = {
  verticalPacks: [CONTENT_CREATORS],
  agentJobs: [creatorDeadlines],
  tables: { indexed: { content_piece: ['channel', 'series', 'repurposedFrom'] } },
  beforeWrite: followDeliverables,
  routes: [
    answer(contentCalendar, { type: z.enum(['creator_channel', 'content_series']), id }, (sent, app) => calendar(app, sent.type, sent.id)),
    answer(dealMoney, { id }, (sent, app) => {
      const deal = app.store.get('brand_deal', sent.id);
      return deal ? { ok: true, money: dealMoneyOf(deal, today(app)) } : refuse(200, 'no such deal');
    }),
    answer(changeDeal, { id, patch: z.record(z.string(), z.unknown()).catch({}) }, (sent, app) => dealPatch(app, sent.id, sent.patch)),
    answer(mediaKit, { id }, (sent, app) => kitOf(app, sent.id)),
    answer(dueList, { within: z.string().optional() }, ({ within }, app) => ({
      ok: true,
      due: whatIsDue(app, Number(within)).map((one) =>
        one.kind === 'unpublished' ? one : { ...one, money: dealMoneyOf(one.rec as unknown as BrandDeal, today(app)) },
      ),
    })),
    answer(repurpose, { id }, (sent, app) => makeCuts(app, sent.id)),
    answer(cutsOf, { id }, (sent, app) => readCuts(app, sent.id)),
  ],
};
