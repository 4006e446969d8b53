/** What the pages of the day show beside their own lists. */
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { deals } from '#book/deals/server/door.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { daysUntil } from '#day/calendar/shared/due.ts';
import { briefExtras, type ClosingDeal, type UncoveredAccount } from '../../shared/morning-brief.ts';

const mostShown = 12;
const daysAhead = 7;

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** What a line of work adds to the pages of the day, by its own keys; its page draws them. */
    briefExtras?(app: App): Promise<{ [key: string]: unknown }>;
  }
}

/** The open deals whose close date has passed or is at most a week away, the soonest first. */
export async function closingSoon({ store, now }: App): Promise<ClosingDeal[]> {
  const today = new Date(now());
  const found: ClosingDeal[] = [];
  const fields = ['name', 'company', 'companyId', 'stage', 'stageEnteredAt', 'amount', 'closeDate', 'createdAt'] as const;
  await eachInSteps(await store.findLiteSoon('opportunity', fields), ({ id, name, company, companyId, stage, amount, closeDate }) => {
    const day = _cfDayOf(String(closeDate ?? ''));
    const days = daysUntil(day, today);
    if (!day || days > daysAhead || !isOpen({ stage: String(stage ?? '') })) return;
    found.push({
      id,
      name: String(name || '(unnamed deal)'),
      company: String(company ?? ''),
      companyId: String(companyId ?? ''),
      amount: readAmount(amount) ?? 0,
      stage: String(stage ?? ''),
      closeDate: day,
      days,
    });
  });
  return found.toSorted((a, b) => a.days - b.days).slice(0, mostShown);
}

export const uncovered: Service<() => Promise<UncoveredAccount[]>> = service('accounts with a deal and nobody known');

/** Accounts with an open deal and no contact: the first people to find. */
export function makeUncovered(app: App): () => Promise<UncoveredAccount[]> {
  const { store } = app;
  async function make(): Promise<UncoveredAccount[]> {
    const withDeal = new Map<string, number>();
    await eachInSteps(await store.findLiteSoon('opportunity', ['companyId', 'stage']), ({ companyId, stage }) => {
      const id = String(companyId ?? '');
      if (id && isOpen({ stage: String(stage ?? '') })) withDeal.set(id, (withDeal.get(id) ?? 0) + 1);
    });
    await eachInSteps(await store.findLiteSoon('contact', ['companyId']), ({ companyId }) => void withDeal.delete(String(companyId ?? '')));
    const accounts: UncoveredAccount[] = [];
    for (const [id, count] of withDeal) {
      const company = accounts.length < mostShown ? store.get('company', id) : null;
      if (company) accounts.push({ id, name: displayName('company', company), why: count > 1 ? `${count} open deals` : 'an open deal' });
    }
    return accounts;
  }
  return keptBy(app, 'uncovered accounts', () => `${store.tableVersion('opportunity')}.${store.tableVersion('contact')}`, make);
}

export const answerExtras: Answered = answer(briefExtras, {}, async (_, app) => {
  const [quota, closing, coverage, ...packs] = await Promise.all([
    app.use(deals).quotaProgress(),
    closingSoon(app),
    app.use(uncovered)(),
    ...app.gather('briefExtras').map((extras) => extras(app)),
  ]);
  return { ...Object.assign({}, ...packs), ok: true, quota, closing, coverage };
});
