// The days by which something must have happened to a home under contract, for the agent who keeps them.
import type { App } from '#core/server/app.ts';
import { counted } from '#core/shared/counted.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { text } from '#book/records/shared/first-text.ts';
import type { Timed } from '#day/start/server/door.ts';
import { isOpen, milestonesOf, type Milestone } from '../shared/transaction.ts';

const soonDays = 2;
/** One that is longer past was kept, and nobody ticked it. */
const lateDays = 14;

interface ContractDate extends Milestone {
  id: string;
  home: string;
}

/** Those of the user's own open sales, the earliest first. */
async function contractDates({ store, now }: App): Promise<ContractDate[]> {
  const today = localDay(new Date(now()));
  const rows = await store.findLiteSoon('transaction', ['transactionStatus', 'status', 'syncedFromInstall']);
  const open = rows.filter((row) => !row.syncedFromInstall && isOpen(row as object)).map(({ id }) => id);
  const dates = store.findLeanIds('transaction', open).flatMap((sale) => {
    const home = text(sale.name) || text(sale.property) || 'A home under contract';
    return milestonesOf(sale, today).flatMap((one) => (one.date && one.key !== 'acceptance' ? { ...one, id: sale.id, home } : []));
  });
  return dates.toSorted((a, b) => a.date.localeCompare(b.date));
}

function dueIn(days: number): string {
  if (days < 0) return `${counted(-days, 'day')} overdue`;
  return ['today', 'tomorrow'][days] ?? `in ${days} days`;
}

/** What is due now or was missed, as the morning page lists it. */
export async function datesDue(app: App): Promise<{ title: string; sub: string; type: string; id: string; overdue: boolean }[]> {
  const due = (await contractDates(app)).filter(({ status, days }) => !status && days <= soonDays && days >= -lateDays);
  return due.map(({ id, home, label, days, overdue }) => ({
    title: `${label} · ${home}`,
    sub: dueIn(days),
    type: 'transaction',
    id,
    overdue,
  }));
}

/** The same on the page of their day. */
export async function datesOn(date: string, app: App): Promise<Timed[]> {
  const own = (await contractDates(app)).filter((one) => one.date === date);
  return own.map(({ id, home, label, status, contingency }) => ({
    start: Infinity,
    entry: {
      of: 'events',
      kind: 'Contract',
      time: 'Any time',
      title: `${label} · ${home}`,
      sub: contingency ? 'Contingency' : '',
      ref: { type: 'transaction', id },
      ...(status && { done: true }),
    },
  }));
}
