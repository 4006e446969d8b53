// A rep's closed deals by fiscal quarter, and what is expected of the open ones.
import { closedAt } from '#book/deals/shared/closed-at.ts';
import * as fiscal from '#book/deals/shared/fiscal-quarters.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import type { QuotaPeriod } from '#book/deals/shared/quota.ts';
import { isClosed, isOpen, isWon } from '#book/deals/shared/stages.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { ReviewDeal, SalesRecord, Sender } from '#zones/hub/shared/work.ts';
import { amountOf } from '#zones/work-zones/shared/rules.ts';

export interface QuotaSetting {
  amount?: number | string | undefined;
  period?: QuotaPeriod | (string & {}) | undefined;
}
/** The page's copy carries no `id`: it only joins a deal's report and reasons to it. */
export type Reviewed = ReviewDeal & { id: string };
export type Record_ = Omit<SalesRecord, 'deals'> & { deals: Reviewed[] };
type Deal = Partial<Opportunity> & { id: string };

const mostDeals = 400;
const quarters = { fewest: 4, most: 40 };
const dayMs = 86_400_000;
const inQuarter: { readonly [period: string]: number } = { month: 3, quarter: 1, year: 1 / 4 };

/** Milliseconds; a bare day is its local noon. */
export function timeOf(text: string | undefined = ''): number {
  return Date.parse(/^\d{4}-\d\d-\d\d$/.test(text) ? `${text}T12:00` : text);
}

export function quotaOfQuarter({ amount, period = 'quarter' }: QuotaSetting): number {
  return Math.round(Math.max(0, Number(amount) || 0) * (Object.hasOwn(inQuarter, period) ? inQuarter[period]! : 1));
}

export function quartersOf(
  deals: readonly Deal[],
  setting: QuotaSetting,
  now: number = 0,
  nameOf: (companyId: string) => string = () => '',
  count: number = 0,
  from?: Partial<fiscal.FiscalStart> | null,
): Record_ {
  const at = now || Date.now();
  const quota = quotaOfQuarter(setting);
  const closed = deals
    .filter(({ stage }) => isClosed({ stage }))
    .map((deal) => ({ deal, day: closedAt(deal), time: timeOf(closedAt(deal)) }))
    .filter(({ time }) => time <= at + dayMs);
  const first = Math.min(...closed.filter(({ time }) => time < at).map(({ time }) => time));

  const all = [fiscal.of(at, from)];
  const isEnough = (): boolean =>
    count > 0 ? all.length >= count : all.length >= quarters.fewest && !(all.at(-1)!.start > first && all.length < quarters.most);
  while (!isEnough()) all.push(fiscal.before(all.at(-1)!, from));

  const rows = all.map(({ key, label }, place) => ({
    key,
    label,
    won: 0,
    wonAmount: 0,
    lost: 0,
    lostAmount: 0,
    quota,
    ...(!place && { current: true }),
  }));
  const listed: Reviewed[] = [];
  for (const { deal, day, time } of closed) {
    // What closes today counts from noon, also in a quarter that ends before it.
    const key = fiscal.of(Math.min(time, all[0]!.end), from).key;
    const row = rows.find((one) => one.key === key);
    if (!row) continue;
    const [won, amount] = [isWon({ stage: deal.stage ?? '' }), amountOf(deal)];
    row[won ? 'won' : 'lost'] += 1;
    row[won ? 'wonAmount' : 'lostAmount'] += amount;
    const name = cut(deal.name || deal.title || 'Deal', 120);
    listed.push({ id: cut(deal.id, 60), name, account: cut(nameOf(deal.companyId ?? ''), 120), amount, at: cut(day, 10), won, q: key });
  }
  listed.sort((a, b) => b.at.localeCompare(a.at));
  const { month: fm, day: fd } = fiscal.start(from);
  return { quarters: rows, deals: listed.slice(0, mostDeals), quota, fm, fd };
}

const categories: [label: string, category: RegExp, stage: RegExp][] = [
  ['Commit', /commit/i, /commit/i],
  ['Best case', /best|upside/i, /negotiat/i],
];

/** The open deals of this quarter by how sure they are, and what comes after it. */
export function forecastOf(
  deals: readonly Partial<Opportunity>[],
  now: number,
  from?: Partial<fiscal.FiscalStart> | null,
): NonNullable<Sender['forecast']> {
  const quarter = fiscal.of(now, from);
  const next = fiscal.of(quarter.end + 1, from);
  const rows = new Map(['Commit', 'Best case', 'Pipeline', next.label, 'Later'].map((label) => [label, { label, amount: 0, deals: 0 }]));
  for (const deal of deals.filter((one) => isOpen({ stage: one.stage ?? '' }))) {
    const { forecastCategory: category = '', stage = '', closeDate } = deal;
    const time = timeOf(closeDate);
    const sure = categories.find(([, word, inStage]) => (category ? word.test(category) : inStage.test(stage)))?.[0] ?? 'Pipeline';
    const row = rows.get(time > next.end ? 'Later' : time > quarter.end ? next.label : sure)!;
    row.amount += amountOf(deal);
    row.deals += 1;
  }
  return [...rows.values()].filter((row) => row.deals);
}
