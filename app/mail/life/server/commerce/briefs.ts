import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { tableName } from '#core/shared/records.ts';
import { _cfDayOf, localDay, localDayOf } from '#book/records/shared/calendar-day.ts';
import { wholeAmount } from '#book/records/shared/field-format.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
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

/** Who is still owed money writes again: long after its day, or its last mail, a bill was paid in a way that no mail told of. */
const askedForDays = 45;

/** The bills still to be paid, the next one first and those without a day last; with `companyId` only that place's. */
export async function openBills({ store, now }: App, companyId?: string): Promise<MailBill[]> {
  const since = shifted(new Date(now()), -askedForDays);
  const open = await store.find('mail_bill', { status: 'open', ...(companyId && { companyId }) });
  return open
    .filter(({ due, seenAt }) => due >= since || _cfDayOf(seenAt) >= since)
    .toSorted((a, b) => (a.due || '9').localeCompare(b.due || '9'));
}

export async function readBills(app: App, mode?: string): Promise<BillsBrief> {
  const all = await openBills(app);
  const open = inMode(app, all, mode);
  const now = new Date(app.now());
  const byGroup = Map.groupBy(open, ({ due }) => billGroupOf(due, now));
  const groups = Object.fromEntries(
    billGroups.map((group) => {
      const bills: MailBill[] = byGroup.get(group) ?? [];
      return [group, { count: bills.length, total: sumOf(bills), bills }];
    }),
  ) as BillsBrief['groups'];
  return { groups, count: open.length, grandTotal: sumOf(open), elsewhere: all.length > 0 && !open.length };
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
  const all = (await app.store.find('mail_order')).filter(
    ({ hidden, status, seenAt }) => !hidden && groupOfStatus[status] && (status !== 'delivered' || seenAt >= since),
  );
  const shown = inMode(app, all, mode);
  const byGroup = Map.groupBy(shown.toSorted(newestFirst), ({ status }) => groupOfStatus[status]);
  const groups = orderGroups.map((group) => {
    const orders: MailOrder[] = byGroup.get(group) ?? [];
    return [group, { count: orders.length, total: sumOf(orders), orders }];
  });
  return { groups: Object.fromEntries(groups) as OrdersBrief['groups'], elsewhere: all.length > 0 && !shown.length };
}

export async function ordersOf({ store }: App, companyId: string): Promise<MailOrder[]> {
  return (await store.find('mail_order', { companyId })).filter(({ hidden }) => !hidden).toSorted(newestFirst);
}

interface Charge {
  payee: string;
  /** The payee's domain, or the name of one that takes its money through a payment service. */
  domain: string;
  companyId: string;
  emailId: string;
  accountEmail: string;
  amount: number | null;
  asked: string;
  at: string;
}
/** The sum by which a charge is known again. */
const sumOfCharge = ({ amount, asked }: Pick<Subscription, 'amount' | 'asked'>): string => String(amount || asked);

const dayMs = 86_400_000;
const cycles: readonly { every: Subscription['every']; from: number; to: number; endedAfter: number }[] = [
  { every: 'month', from: 25, to: 35, endedAfter: 65 },
  { every: 'year', from: 350, to: 380, endedAfter: 400 },
];

/** What one payee charged at equal distances; `fewest` tells how often it must have come. */
function subscriptionIn(charges: readonly Charge[], fewest: number, now: number): Subscription | undefined {
  // A bill and its receipt tell of the same money: one charge a day counts.
  const byDay = new Map(charges.toSorted((a, b) => a.at.localeCompare(b.at)).map((charge) => [localDayOf(charge.at), charge]));
  const each = [...byDay.values()].slice(-6);
  const last = each.at(-1);
  if (!last || each.length < fewest) return undefined;
  const days = each.map(({ at }) => Math.round(Date.parse(localDayOf(at)) / dayMs));
  const gaps = days.slice(1).map((day, at) => day - days[at]!);
  const cycle = cycles.find(({ from, to }) => gaps.every((gap) => gap >= from && gap <= to));
  // One that stopped coming was ended.
  if (!cycle || now / dayMs - days.at(-1)! > cycle.endedAfter) return undefined;
  const { domain, payee, companyId, emailId, amount, asked, at } = last;
  const usageBilled = each.some((charge) => sumOfCharge(charge) !== sumOfCharge(last));
  const charged = { amount, ...(asked && { asked }), lastAt: localDayOf(at), every: cycle.every, usageBilled };
  return { id: `${domain}:${sumOfCharge(last)}`, payee, companyId, emailId, ...charged };
}

const endOfPlan = new RegExp(
  rawLines`
    \b(?:subscription|membership|plan|auto-?renew\w*)\b.*(?<!\b(?:be|being|not|avoid|before) )\bcancell?(?:ed|ation)\b|
    \bcancell?(?:ed|ation)\b.*\b(?:subscription|membership|plan)\b
  `,
  'i',
);

/** When each sender last wrote that a subscription was cancelled. */
async function readEnds(app: App): Promise<Map<string, string>> {
  const ends = new Map<string, string>();
  await eachInSteps(await app.use(mailIndex).mails(), ({ dir, addr, at, subject }) => {
    if (dir !== 'in' || !endOfPlan.test(subject)) return;
    const { dom } = _domainBrand(addr.slice(addr.indexOf('@') + 1));
    if (at > (ends.get(dom) ?? '')) ends.set(dom, at);
  });
  return ends;
}

const valueOf = ({ amount, asked }: Subscription): number => amount ?? wholeAmount(asked) ?? 0;

/** Charges that came back: by the same sum, or where sums vary, from the same payee. */
export async function readSubscriptions(app: App, mode?: string): Promise<Subscription[]> {
  const fields = [
    'payee',
    'domain',
    'companyId',
    'entityId',
    'emailId',
    'accountEmail',
    'amount',
    'asked',
    'at',
    'status',
    'seller',
  ] as const;
  const charges: Charge[] = [];
  for (const table of ['mail_bill', tableName('mail_receipt')] as const) {
    await eachInSteps(await app.store.findLiteSoon(table, fields), (row) => {
      const text = (value: unknown): string => String(value ?? '');
      const [amount, asked, at, domain] = [Number(row.amount) || null, text(row.asked), text(row.at), text(row.seller || row.domain)];
      if (!(amount || asked) || !at || !domain || row.status === 'dismissed') return;
      const companyId = text(row.companyId) || text(row.entityId);
      charges.push({
        payee: text(row.payee),
        domain,
        companyId,
        emailId: text(row.emailId),
        accountEmail: text(row.accountEmail),
        amount,
        asked: amount ? '' : asked,
        at,
      });
    });
  }
  const found = [...Map.groupBy(inMode(app, charges, mode), ({ domain }) => domain).values()].flatMap((ofPayee) => {
    const sums = [...Map.groupBy(ofPayee, sumOfCharge).values()];
    const fixed = sums.flatMap((same) => subscriptionIn(same, 2, app.now()) ?? []);
    return fixed.length ? fixed : (subscriptionIn(ofPayee, 3, app.now()) ?? []);
  });
  const ends = found.length ? await readEnds(app) : undefined;
  const payeeOf = ({ id }: Subscription): string => id.slice(0, id.lastIndexOf(':'));
  const ofPayee = Map.groupBy(found, payeeOf);
  // Who has several from one payee may have ended any of them.
  const hasEnded = (one: Subscription): boolean => ofPayee.get(payeeOf(one))?.length === 1 && (ends?.get(payeeOf(one)) ?? '') > one.lastAt;
  return found.filter((one) => !hasEnded(one)).toSorted((a, b) => valueOf(b) - valueOf(a));
}
