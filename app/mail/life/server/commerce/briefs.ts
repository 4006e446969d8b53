import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { _spaceAcctSet, _spaceKeep } from '#mail/filing/shared/wall.ts';
import {
  billGroups,
  orderGroups,
  type BillGroup,
  type BillsBrief,
  type FromMail,
  type MailBill,
  type MailOrder,
  type OrderGroup,
  type OrdersBrief,
  type Subscription,
} from '../../shared/commerce.ts';

/** What came to a mailbox that a mode may see. */
export function inMode<Row extends Pick<FromMail, 'accountEmail' | 'emailId'>>(app: App, rows: readonly Row[], mode?: string): Row[] {
  const allowed = _spaceAcctSet(app.loadConfig(), mode);
  return rows.filter((row) => _spaceKeep(row, allowed));
}

const sumOf = (rows: readonly { amount: number | null }[]): number =>
  Math.round(rows.reduce((sum, { amount }) => sum + (amount ?? 0), 0) * 100) / 100;
const shifted = (from: Date, days: number): string => localDay(new Date(from.getFullYear(), from.getMonth(), from.getDate() + days));

/** Weeks end with Sunday. */
export function billGroupOf(due: string, now: Date): BillGroup {
  if (!due) return 'undated';
  const toSunday = (7 - now.getDay()) % 7;
  if (due < localDay(now)) return 'overdue';
  if (due <= shifted(now, toSunday)) return 'thisWeek';
  if (due <= shifted(now, toSunday + 7)) return 'nextWeek';
  return due.slice(0, 7) === localDay(now).slice(0, 7) ? 'thisMonth' : 'later';
}

export async function readBills(app: App, mode?: string): Promise<BillsBrief> {
  const open = inMode(app, await app.store.find('mail_bill', { status: 'open' }), mode).toSorted((a, b) => a.due.localeCompare(b.due));
  const now = new Date(app.now());
  const byGroup = Map.groupBy(open, ({ due }) => billGroupOf(due, now));
  const groups = Object.fromEntries(
    billGroups.map((group) => {
      const bills: MailBill[] = byGroup.get(group) ?? [];
      return [group, { count: bills.length, total: sumOf(bills), bills }];
    }),
  ) as BillsBrief['groups'];
  return { groups, count: open.length, grandTotal: sumOf(open) };
}

const groupOfStatus: Partial<Record<MailOrder['status'], OrderGroup>> = {
  'out for delivery': 'outForDelivery',
  shipped: 'shipped',
  ordered: 'ordered',
  delivered: 'delivered',
};
const deliveredShownMs = 30 * 86_400_000;
const newestFirst = (one: FromMail, other: FromMail): number => other.seenAt.localeCompare(one.seenAt);

export async function readOrders(app: App, mode?: string): Promise<OrdersBrief> {
  const since = new Date(app.now() - deliveredShownMs).toISOString();
  const all = inMode(app, await app.store.find('mail_order'), mode).filter(
    ({ hidden, status, seenAt }) => !hidden && groupOfStatus[status] && (status !== 'delivered' || seenAt >= since),
  );
  const byGroup = Map.groupBy(all.toSorted(newestFirst), ({ status }) => groupOfStatus[status]);
  const groups = orderGroups.map((group) => {
    const orders: MailOrder[] = byGroup.get(group) ?? [];
    return [group, { count: orders.length, total: sumOf(orders), orders }];
  });
  return { groups: Object.fromEntries(groups) as OrdersBrief['groups'] };
}

export async function ordersOf({ store }: App, companyId: string): Promise<MailOrder[]> {
  return (await store.find('mail_order', { companyId })).filter(({ hidden }) => !hidden).toSorted(newestFirst);
}

interface Charge {
  payee: string;
  domain: string;
  companyId: string;
  emailId: string;
  accountEmail: string;
  amount: number;
  at: string;
}

const dayMs = 86_400_000;
const cycles: readonly { every: Subscription['every']; from: number; to: number; endedAfter: number }[] = [
  { every: 'month', from: 25, to: 35, endedAfter: 65 },
  { every: 'year', from: 350, to: 380, endedAfter: 400 },
];

/** What one payee charged at equal distances; `fewest` tells how often it must have come. */
function subscriptionIn(charges: readonly Charge[], fewest: number, now: number): Subscription | undefined {
  // A bill and its receipt tell of the same money: one charge a day counts.
  const byDay = new Map(charges.toSorted((a, b) => a.at.localeCompare(b.at)).map((charge) => [charge.at.slice(0, 10), charge]));
  const each = [...byDay.values()].slice(-6);
  const last = each.at(-1);
  if (!last || each.length < fewest) return undefined;
  const days = each.map(({ at }) => Math.round(Date.parse(at.slice(0, 10)) / dayMs));
  const gaps = days.slice(1).map((day, at) => day - days[at]!);
  const cycle = cycles.find(({ from, to }) => gaps.every((gap) => gap >= from && gap <= to));
  // One that stopped coming was ended.
  if (!cycle || now / dayMs - days.at(-1)! > cycle.endedAfter) return undefined;
  const { domain, payee, companyId, emailId, amount, at } = last;
  const usageBilled = each.some((charge) => charge.amount !== amount);
  return { id: `${domain}:${amount}`, payee, companyId, emailId, amount, lastAt: at.slice(0, 10), every: cycle.every, usageBilled };
}

/** Charges that came back: by the same sum, or where sums vary, from the same payee. */
export async function readSubscriptions(app: App, mode?: string): Promise<Subscription[]> {
  const fields = ['payee', 'domain', 'companyId', 'entityId', 'emailId', 'accountEmail', 'amount', 'at', 'status'] as const;
  const charges: Charge[] = [];
  for (const table of ['mail_bill', tableName('mail_receipt')] as const) {
    await eachInSteps(await app.store.findLiteSoon(table, fields), (row) => {
      const [amount, at, domain] = [Number(row.amount), String(row.at ?? ''), String(row.domain ?? '')];
      if (!amount || !at || !domain || row.status === 'dismissed') return;
      const text = (value: unknown): string => String(value ?? '');
      const companyId = text(row.companyId) || text(row.entityId);
      charges.push({
        payee: text(row.payee),
        domain,
        companyId,
        emailId: text(row.emailId),
        accountEmail: text(row.accountEmail),
        amount,
        at,
      });
    });
  }
  const found = [...Map.groupBy(inMode(app, charges, mode), ({ domain }) => domain).values()].flatMap((ofPayee) => {
    const sums = [...Map.groupBy(ofPayee, ({ amount }) => amount).values()];
    const fixed = sums.flatMap((same) => subscriptionIn(same, 2, app.now()) ?? []);
    return fixed.length ? fixed : (subscriptionIn(ofPayee, 3, app.now()) ?? []);
  });
  return found.toSorted((a, b) => b.amount - a.amount);
}
