import type { Store } from '#core/server/store.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { productNames } from '../../shared/money.ts';
import { _pmLines, headingOf } from '../../shared/metric-lines.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import type { Product } from '../../shared/product.ts';
import type { PricingFields } from '../door.ts';

/** The products that a deal names by id, by name or by a link, each once. */
export function _oppProducts(store: Store, deal: Opportunity): Product[] {
  const all = store.getAll('product');
  const byId = new Map(all.map((product) => [product.id, product]));
  const byName = new Map(all.map((product) => [comparable(product.name), product]));
  // A deal that names no product has none that has no name yet.
  byName.delete('');
  const names = productNames(
    deal,
    all.map(({ name }) => name),
  );
  const ids = Array.isArray(deal.productIds) ? deal.productIds : [];
  const named = [
    ...ids.map((id) => byId.get(String(id))),
    ...names.map((name) => byName.get(comparable(name))),
    ...store.getLinked(deal.id).map((id) => byId.get(id)),
  ];
  return [...new Set(named)].filter((product) => product !== undefined);
}

export function _oppPricingFields(store: Store, deal: Opportunity): PricingFields {
  const products = _oppProducts(store, deal).map((product) => ({
    id: product.id,
    name: String(product.name ?? ''),
    metrics: _pmLines(product),
  }));
  const measured = products.filter(({ metrics }) => metrics.length);
  const fields: string[] = [];
  for (const { name, metrics } of measured) {
    if (measured.length > 1) fields.push(`## ${name}`);
    for (const line of metrics) {
      const heading = headingOf(line);
      if (heading !== undefined) fields.push(measured.length > 1 ? `## ${name} — ${heading}` : line);
      else if (!fields.includes(line)) fields.push(line);
    }
  }
  return { products, fields };
}
