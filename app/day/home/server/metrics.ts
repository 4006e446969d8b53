import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { refuse } from '#core/server/reply.ts';
import type { Lite } from '#core/server/store.ts';
import type { RecordType } from '#core/shared/records.ts';
import { isOpen, OPP_STAGES, stageName } from '#book/deals/shared/stages.ts';
import { _cfDayOf, localDay, startOfLast } from '#book/records/shared/calendar-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';
import { wall } from '#mail/filing/server/door.ts';
import { inboxLists } from '#mail/mailbox/server/door.ts';
import { workAccounts } from '#mail/mailbox/shared/mailbox-side.ts';
import { isMetric, periods, queryMetric, type CardData, type Metric } from '../shared/cards.ts';
import { metricValues, type MetricValues } from './door.ts';

type Period = (typeof periods)[number];
type Row = Readonly<Lite>;

/** One pass over one table. */
interface Measure {
  table: RecordType;
  fields: readonly string[];
  /** For mail, which lies in `email` too and is read from its index. */
  read?(app: App): Promise<readonly Row[]>;
  takes?(row: Row): boolean;
  /** The time by which a row belongs to a period; its creation when absent. */
  timeOf?(row: Row): string;
  figure(rows: readonly Row[], app: App): CardData | Promise<CardData>;
}

const text = (cell: unknown): string => String(cell ?? '');
const count = (rows: readonly Row[]): CardData => ({ value: rows.length });

async function tally(rows: readonly Row[], keyOf: (row: Row) => string): Promise<{ label: string; value: number }[]> {
  const counts = new Map<string, number>();
  await eachInSteps(rows, (row) => {
    const key = keyOf(row);
    if (key) counts.set(key, (counts.get(key) ?? 0) + 1);
  });
  return [...counts].map(([label, value]) => ({ label, value }));
}

function newest(type: 'contact' | 'company'): Measure {
  return {
    table: type,
    fields: [],
    async figure(rows, { store }) {
      let latest: Row[] = [];
      const at = (row?: Row): string => text(row?.['createdAt']);
      await eachInSteps(rows, (row) => {
        if (at(row) >= at(latest[4])) latest = [row, ...latest].toSorted((a, b) => at(b).localeCompare(at(a))).slice(0, 5);
      });
      return { rows: latest.map(({ id }) => ({ type, id, label: displayName(type, store.get(type, id) ?? {}) })) };
    },
  };
}

const openDeals = {
  table: 'opportunity',
  fields: ['stage', 'amount'],
  takes: (row: Row) => isOpen({ stage: text(row['stage']) }),
} as const;
const sentMail = {
  table: 'email_send',
  fields: [],
  read: async (app: App) => (await app.use(inboxLists).mails(workAccounts(app.loadConfig()))) as readonly object[] as readonly Row[],
  takes: (row: Row) => row['snt'] === 1,
  timeOf: (row: Row) => text(row['at']),
} as const;
const waiting = {
  table: 'scheduled_email',
  fields: ['status', 'contactId', 'sequenceId'],
  takes: (row: Row) => row['status'] === 'pending',
} as const;

const measures: Record<Metric, Measure> = {
  contacts_count: { table: 'contact', fields: [], figure: count },
  companies_count: { table: 'company', fields: [], figure: count },
  contacts_newest: newest('contact'),
  companies_newest: newest('company'),
  contacts_by_state: {
    table: 'contact',
    fields: ['personState'],
    async figure(rows) {
      const states = await tally(rows, ({ personState }) => stateName(text(personState)) ?? text(personState));
      return { columns: ['State', 'Contacts'], rows: states.toSorted((a, b) => b.value - a.value).slice(0, 60) };
    },
  },
  opportunities_open: { ...openDeals, figure: count },
  opportunities_value: {
    ...openDeals,
    async figure(rows) {
      let value = 0;
      await eachInSteps(rows, ({ amount }) => (value += readAmount(amount) ?? 0));
      return { value, money: true };
    },
  },
  opportunities_by_stage: {
    ...openDeals,
    async figure(rows) {
      const stages = await tally(rows, ({ stage }) => stageName({ stage }));
      return { rows: stages.toSorted((a, b) => OPP_STAGES.indexOf(a.label) - OPP_STAGES.indexOf(b.label)) };
    },
  },
  emails_sent: { ...sentMail, figure: count },
  emails_by_month: {
    ...sentMail,
    async figure(rows, { now }) {
      const sent = await tally(rows, (row) => _cfDayOf(sentMail.timeOf(row)).slice(0, 7));
      const today = new Date(now());
      const months = Array.from({ length: 12 }, (_, at) => localDay(new Date(today.getFullYear(), today.getMonth() - 11 + at)).slice(0, 7));
      return { rows: months.map((label) => sent.find((one) => one.label === label) ?? { label, value: 0 }) };
    },
  },
  scheduled_pending: { ...waiting, figure: count },
  sequence_enrolled: {
    ...waiting,
    figure: async (rows) => ({ value: (await tally(rows, ({ sequenceId, contactId }) => (sequenceId ? text(contactId) : ''))).length }),
  },
};

/** The first moment of a period, as ISO. */
function startOf(period: Period, now: number): string {
  if (period === 'all') return '';
  return new Date(startOfLast({ today: 1, week: 7, month: 30, year: 365 }[period], now)).toISOString();
}

async function measure(app: App, { table, fields, read, takes, timeOf: when, figure }: Measure, period: Period): Promise<CardData> {
  const start = startOf(period, app.now());
  const taken: Row[] = [];
  const all = await (read?.(app) ?? app.store.findLiteSoon(table, [...fields, 'companyId', 'createdAt', '_pendingConfirm']));
  // The shops and clinics of the user's own life, and who works there, have pages of their own.
  await eachInSteps(await app.use(wall)._wallFilter(table, all), (row) => {
    // What an AI proposed is no record until the user says so.
    if (row['_pendingConfirm']) return;
    if (takes?.(row) !== false && (when?.(row) ?? text(row['createdAt'])) >= start) taken.push(row);
  });
  return figure(taken, app);
}

/** A value is kept until its table is written or the day ends. */
export function makeMetricValues(app: App): MetricValues {
  const kept = new Map<string, () => Promise<CardData>>();
  return (metric, period) => {
    const name = `metric ${metric} ${period}`;
    const { table, read } = measures[metric];
    const version = (): string =>
      [
        app.store.tableVersion(table),
        read && [app.store.tableVersion('email'), workAccounts(app.loadConfig())],
        app.use(wall).version(),
        localDay(new Date(app.now())),
      ].join();
    const value = kept.get(name) ?? keptBy(app, name, version, () => measure(app, measures[metric], period));
    kept.set(name, value);
    return value();
  };
}

export const answerMetric: Answered = answer(queryMetric, { metric: z.string(), period: z.string().optional() }, async (asked, app) => {
  const period = periods.find((one) => one === (asked.period || 'all'));
  if (!isMetric(asked.metric)) return refuse(404, `There is no metric named "${asked.metric}".`);
  if (!period) return refuse(400, `A period is one of ${periods.join(', ')}.`);
  return { ok: true, data: await app.use(metricValues)(asked.metric, period) };
});
