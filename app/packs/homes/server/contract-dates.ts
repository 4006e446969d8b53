// The days by which something must have happened to a home under contract, for the agent who keeps them.
import type { App } from '#core/server/app.ts';
import { counted } from '#core/shared/counted.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import type { RecordCalendar } from '#day/calendar/server/door.ts';
import type { Timed } from '#day/start/server/door.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { contactIdOf } from '../shared/listing.ts';
import { isOpen, milestonesOf, type Milestone } from '../shared/transaction.ts';

const soonDays = 2;
/** One that is longer past was kept, and nobody ticked it. */
const lateDays = 14;

interface ContractDate extends Milestone {
  id: string;
  home: string;
}

interface Contract {
  id: string;
  home: string;
  isUnderContract: boolean;
  /** The days that are set. */
  dates: ContractDate[];
}

/** The open sales that the user keeps, and those that a colleague keeps for a client of the user's: an agent at each side. */
async function contracts(app: App): Promise<Contract[]> {
  const { store, now } = app;
  const [today, isOwn] = [localDay(new Date(now())), ownOnes(app)];
  const rows = await store.findLiteSoon('transaction', ['transactionStatus', 'status', 'syncedFromInstall', 'buyerRef', 'sellerRef']);
  const isClient = (ref: unknown): boolean => {
    const contact = store.get('contact', contactIdOf(text(ref)));
    return contact !== null && isOwn(contact);
  };
  const isKept = (row: (typeof rows)[number]): boolean => isOwn(row) || isClient(row.buyerRef) || isClient(row.sellerRef);
  const open = rows.filter((row) => isOpen(row) && isKept(row)).map(({ id }) => id);
  return store.findLeanIds('transaction', open).map((sale) => {
    const [id, home] = [sale.id, text(sale.name) || text(sale.property) || 'A home under contract'];
    const dates = milestonesOf(sale, today).flatMap((one) => (one.date && one.key !== 'acceptance' ? { ...one, id, home } : []));
    return { id, home, isUnderContract: /contract|pending|escrow/i.test(firstText(sale, 'transactionStatus', 'status')), dates };
  });
}

function dueIn(days: number): string {
  if (days < 0) return `${counted(-days, 'day')} overdue`;
  return ['today', 'tomorrow'][days] ?? `in ${days} days`;
}

/** What is due now or was missed, as the morning page lists it. */
export async function datesDue(app: App): Promise<{ title: string; sub: string; type: string; id: string; overdue: boolean }[]> {
  const sales = await contracts(app);
  const due = sales
    .flatMap(({ dates }) => dates)
    .filter(({ status, days }) => !status && days <= soonDays && days >= -lateDays)
    .toSorted((a, b) => a.date.localeCompare(b.date));
  // Nothing would ever be told of a contract whose days nobody has entered.
  const unset = sales.filter(({ isUnderContract, dates }) => isUnderContract && !dates.length);
  return [
    ...due.map(({ id, home, label, days, overdue }) => ({
      title: `${label} · ${home}`,
      sub: dueIn(days),
      type: 'transaction',
      id,
      overdue,
    })),
    ...unset.map(({ id, home }) => ({
      title: `No dates yet · ${home}`,
      sub: 'Enter its deadlines',
      type: 'transaction',
      id,
      overdue: false,
    })),
  ];
}

/** The same on the page of their day. */
export async function datesOn(date: string, app: App): Promise<Timed[]> {
  const own = (await contracts(app)).flatMap(({ dates }) => dates).filter((one) => one.date === date);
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

const wholeDay = (date: string): { start: string; end: string; allDay: true } => {
  const midnight = Date.parse(date);
  return { start: new Date(midnight).toISOString(), end: new Date(midnight + 86_400_000).toISOString(), allDay: true };
};

/** They stand on the user's calendar, and move there with the contract. */
export const contractCalendar: RecordCalendar = {
  name: 'Contracts',
  color: '#1d4ed8',
  isToldApart: true,
  async read(from, to, app) {
    const dates = (await contracts(app)).flatMap((sale) => sale.dates);
    const due = dates.filter(({ date, status }) => date >= from && date <= to && status !== 'waived');
    return due.map(({ id, key, home, label, date }) => ({
      ...wholeDay(date),
      title: `${label} · ${home}`,
      location: '',
      uid: `${id}-${key}`,
      description: '',
      url: '',
      of: { type: 'transaction', id },
    }));
  },
};
