// The numbers that a reader gives for a quote answer the questions of the deal that they are for.
import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { dealsAt } from '#book/companies/server/door.ts';
import { dealProducts } from '#book/deals/server/door.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { saveAnswers } from '#book/deals/shared/pricing-routes.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { pricingBlock } from '#zones/quotes/shared/rows.ts';
import type { Act } from '../../shared/acts.ts';
import { _qfTrim, headingIn } from '../../shared/quote-fields.ts';
import { authorOf } from '../../shared/threads.ts';
import type { Zone } from '../../shared/zone.ts';

/** By the question as the page asks it, the metric of the deal. */
function metricsOf(app: App, deal: Opportunity): Map<string, string> {
  const metrics = app.use(dealProducts)._oppPricingFields(deal).fields;
  const asked = (metric: string): string => _qfTrim([metric], (text, most) => String(text ?? '').slice(0, most)).fields[0] ?? '';
  return new Map(metrics.filter((line) => headingIn(line) === undefined).map((metric) => [asked(metric), metric]));
}

/** The deal that the page's questions were taken from; without one, the only open deal of the account that asks them. */
async function dealFor(app: App, zone: Zone, labels: readonly string[]): Promise<Opportunity | undefined> {
  const { store } = app;
  const about = zone.entityType === 'opportunity' ? (zone.entityId ?? '') : '';
  const named = store.get('opportunity', String(pricingBlock(zone.content?.blocks)?.['oppId'] ?? '')) ?? store.get('opportunity', about);
  if (named) return named;
  const reader = zone.entityType === 'contact' && store.get('contact', zone.entityId ?? '');
  const accountId = reader ? firstText(reader, 'companyId', 'partnerId') : zone.entityId;
  const open = accountId ? (await dealsAt(store, accountId)).filter(isOpen) : [];
  const asking = open.filter((deal) => labels.some((label) => metricsOf(app, deal).has(label)));
  return asking.length === 1 ? asking[0] : undefined;
}

/** Gives the deal that took the numbers in. */
export async function takeNumbers(app: App, zone: Zone, act: Act): Promise<Opportunity | undefined> {
  const { fields = {}, changedKeys = Object.keys(fields) } = act;
  const deal = await dealFor(app, zone, Object.keys(fields));
  if (!deal) return undefined;
  const metrics = metricsOf(app, deal);
  // What the seller put right since then stays; what the deal lacks is taken from earlier numbers too.
  const values = Object.fromEntries(
    Object.entries(fields).flatMap(([label, value]): [string, string][] => {
      const metric = metrics.get(label);
      return metric && value && (changedKeys.includes(label) || !deal.pricingValues?.[metric]) ? [[metric, value]] : [];
    }),
  );
  if (Object.keys(values).length)
    await askSelf(app, saveAnswers, { opportunityId: deal.id, values, source: 'zone', who: authorOf(zone, act) });
  return deal;
}
