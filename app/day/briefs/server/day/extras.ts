/** What the pages of the day show beside their own lists. */
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { deals } from '#book/deals/server/door.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { wall } from '#mail/filing/server/door.ts';
import { briefExtras, type UncoveredAccount } from '../../shared/morning-brief.ts';
import { hiddenNow, visible } from './mutes.ts';

const mostShown = 12;

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** What a line of work adds to the pages of the day, by its own keys; its page draws them. */
    briefExtras?(app: App): Promise<{ [key: string]: unknown }>;
  }
}

export const uncovered: Service<() => Promise<UncoveredAccount[]>> = service('accounts with a deal and nobody known');

/** Accounts with an open deal and no contact: the first people to find. */
export function makeUncovered(app: App): () => Promise<UncoveredAccount[]> {
  const { store, use } = app;
  async function make(): Promise<UncoveredAccount[]> {
    const withDeal = new Map<string, number>();
    const isOfDay = await use(deals).dealsOfDay();
    const all = await store.findLiteSoon('opportunity', ['companyId', 'stage', 'owner', 'syncedFromInstall']);
    await eachInSteps(await use(wall)._wallFilter('opportunity', all), (deal) => {
      const id = String(deal.companyId ?? '');
      if (id && isOpen({ stage: String(deal.stage ?? '') }) && isOfDay(deal)) withDeal.set(id, (withDeal.get(id) ?? 0) + 1);
    });
    await eachInSteps(await store.findLiteSoon('contact', ['companyId', '_pendingConfirm']), (contact) => {
      if (!isUnderReview(contact)) withDeal.delete(String(contact.companyId ?? ''));
    });
    const accounts: UncoveredAccount[] = [];
    for (const [id, count] of withDeal) {
      const company = accounts.length < mostShown ? store.get('company', id) : null;
      if (company) accounts.push({ id, name: displayName('company', company), why: count > 1 ? `${count} open deals` : 'an open deal' });
    }
    return accounts;
  }
  const version = (): string => [use(wall).version(), store.tableVersion('opportunity'), store.tableVersion('contact')].join('.');
  return keptBy(app, 'uncovered accounts', version, make);
}

export const answerExtras: Answered = answer(briefExtras, {}, async (_, app) => {
  const [quota, closing, coverage, ...packs] = await Promise.all([
    app.use(deals).quotaProgress(),
    app.use(deals)._closingSoonDeals(),
    app.use(uncovered)(),
    ...app.gather('briefExtras').map((extras) => extras(app)),
  ]);
  const shown = await visible(hiddenNow(app), 'closing', 'opportunity', closing);
  return { ...Object.assign({}, ...packs), ok: true, quota, closing: shown, coverage };
});
