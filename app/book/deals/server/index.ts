import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { listOf, listReply } from '#core/server/list-reply.ts';
import { dealList } from '../shared/deal-list.ts';
import { dealProducts } from './door.ts';
import { keepInStep } from './keep-in-step.ts';
import { _oppPricingFields, _oppProducts } from './pricing/deal-products.ts';
import { answerPricing } from './pricing/answer-pricing.ts';
import { _pmInterpret } from './pricing/interpret.ts';
import { _pmGridFromUpload } from './pricing/upload.ts';
import { answerRating } from './rating/answer-rating.ts';
import { answerExtract } from './summary/extract.ts';

/** What a list of deals shows; `all` sends them whole. */
const fields = ['name', 'company', 'companyId', 'stage', 'amount', 'closeDate', 'createdAt', 'updatedAt'] as const;

export const deals: ServerFeature = {
  services: [
    provide(dealProducts, ({ store }) => ({
      _oppProducts: (deal) => _oppProducts(store, deal),
      _oppPricingFields: (deal) => _oppPricingFields(store, deal),
      _pmGridFromUpload,
      _pmInterpret,
    })),
  ],
  routes: [
    answer(dealList, { all: z.string().optional() }, async ({ all }, { store }, asked) => {
      const version = store.tableVersion('opportunity');
      if (all) return listReply(asked, 'opps', `all.${version}`, () => store.texts('opportunity'));
      await store.findLiteWarm('opportunity', fields);
      return listReply(asked, 'opps', version, () => listOf(store.findLite('opportunity', fields)));
    }),
    ...answerRating,
    answerExtract,
    ...answerPricing,
  ],
  beforeWrite: (incoming, app) => keepInStep(incoming, app.now()),
  tables: { indexed: { opportunity: ['companyId', 'partnerId', 'contactId', 'renewalOf'] } },
};
