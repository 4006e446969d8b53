import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import type { Refused, Route } from '#core/shared/route.ts';
import { ownName } from '#core/shared/self.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { _pmLines } from '../../shared/metric-lines.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import type { Product } from '../../shared/product.ts';
import {
  type AnsweredBy,
  type DealMetrics,
  dealMetrics,
  previewMetrics,
  type ProductMetrics,
  saveMetrics,
} from '../../shared/pricing-routes.ts';
import { _oppPricingFields } from './deal-products.ts';
import { _pmInterpret } from './interpret.ts';
import { _pmGridFromUpload } from './upload.ts';

// One address takes both; what was sent tells them apart.
const read: Route<{ productId?: string; opportunityId?: string }, ProductMetrics | DealMetrics> = {
  method: dealMetrics.method,
  path: dealMetrics.path,
};
interface Change {
  productId?: string;
  metrics?: string[];
  opportunityId?: string;
  values?: { [metric: string]: string };
  source?: string;
  who?: string;
}
const write: Route<Change, { ok: true; metrics?: string[] }> = { method: saveMetrics.method, path: saveMetrics.path };

const noProduct: Refused = { ok: false, error: 'That product is not on file.' };
const noDeal: Refused = { ok: false, error: 'That deal is not on file.' };

function ofDeal({ store }: App, deal: Opportunity): DealMetrics {
  const { fields, products } = _oppPricingFields(store, deal);
  return {
    ok: true,
    fields,
    values: deal.pricingValues ?? {},
    valuesMeta: deal.pricingAnswers ?? {},
    opportunity: { id: deal.id, name: deal.name ?? '' },
    products: products.map(({ id, name }) => ({ id, name })),
  };
}

/** The deal's answers with the new ones; who answered stays with an answer that is as it was. */
function answered(
  deal: Opportunity,
  values: { [metric: string]: string },
  by: AnsweredBy,
): Pick<Opportunity, 'pricingValues' | 'pricingAnswers'> {
  const pricingValues = { ...deal.pricingValues };
  const pricingAnswers = { ...deal.pricingAnswers };
  for (const [metric, value] of Object.entries(values)) {
    if ((pricingValues[metric] ?? '') === value) continue;
    if (value) {
      pricingValues[metric] = value;
      pricingAnswers[metric] = by;
    } else {
      delete pricingValues[metric];
      delete pricingAnswers[metric];
    }
  }
  return { pricingValues, pricingAnswers };
}

const id = z.string().optional();
/** Some users load whole workbooks. */
const largestFile = 30_000_000;

export const answerPricing: Answered[] = [
  answer(read, { productId: id, opportunityId: id }, ({ productId = '', opportunityId = '' }, app) => {
    const product = app.store.get('product', productId);
    if (product) return { ok: true, metrics: _pmLines(product), product: { id: product.id, name: product.name ?? '' } };
    const deal = app.store.get('opportunity', opportunityId);
    return deal ? ofDeal(app, deal) : productId ? noProduct : noDeal;
  }),
  answer(
    write,
    {
      productId: id,
      metrics: z.array(z.string()).optional(),
      opportunityId: id,
      values: z.record(z.string(), z.string()).optional(),
      source: z.string().optional(),
      who: z.string().optional(),
    },
    async ({ productId = '', metrics, opportunityId = '', values = {}, source = 'seller', who: named }, app) => {
      if (productId && metrics) {
        const product = await app.store.patch('product', productId, {
          pricingMetrics: _pmLines({ id: productId, pricingMetrics: metrics }),
        });
        return product ? { ok: true, metrics: _pmLines(product) } : noProduct;
      }
      const deal = app.store.get('opportunity', opportunityId);
      if (!deal) return noDeal;
      const who = source === 'seller' ? ownName(app.loadConfig()) : named;
      await app.store.patch(
        'opportunity',
        opportunityId,
        answered(deal, values, { source, ...(who && { who }), at: new Date(app.now()).toISOString() }),
      );
      return { ok: true };
    },
  ),
  answer(
    previewMetrics,
    {
      productId: z.string(),
      filename: z.string().optional(),
      data: z.string().optional(),
      text: z.string().optional(),
      commaSplit: z.boolean().optional(),
    },
    async ({ productId, ...upload }, { store }) => {
      const grid = await _pmGridFromUpload(upload).catch(() => undefined);
      if (!grid) return { ok: false, error: 'This file could not be read.' };
      const { multi, groups } = _pmInterpret(grid);
      if (!groups.length) return { ok: false, error: `There are no metrics in this ${upload.data ? 'file' : 'text'}.` };
      const own = store.get('product', productId);
      const all = multi ? store.getAll('product') : [];
      const called = (field: 'name' | 'sku', product: string): Product | undefined =>
        all.find((one) => comparable(one[field]) === comparable(product));
      return {
        ok: true,
        groups: groups.map(({ product, ...lines }) => {
          const match = multi && product ? (called('name', product) ?? called('sku', product)) : own;
          return { ...(match && { productId: match.id }), product: match?.name ?? product, ...lines };
        }),
      };
    },
    { maxBytes: largestFile },
  ),
];
