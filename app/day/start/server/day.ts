/** A day in one pass over the activities: its meetings, and what is to be done by then. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Lite } from '#core/server/store.ts';
import { localDay, shownForm } from '#book/records/shared/calendar-day.ts';
import { type CountBox, type DayEntry, type DaySummary, startDay } from '../shared/day.ts';
import { startHome } from '../shared/home.ts';
import { actWho, dueDay, isDue, isUndone, refOf, taskFields } from './tasks-due.ts';

const fields = [...taskFields, 'meetingEnd', 'activityType', 'meetingUrl', 'joinUrl'] as const;
type Row = Readonly<Lite<(typeof fields)[number]>>;
/** An entry with its time in milliseconds; what has no hour comes last. */
interface Timed {
  start: number;
  entry: DayEntry;
}

const clock = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });
const usualLengthMs = 30 * 60_000;

function entryOf({ store, now }: App, row: Row, start: number, given: Pick<DayEntry, 'of' | 'kind' | 'time'>): Timed {
  const ref = refOf(row);
  const end = Date.parse(String(row.meetingEnd ?? ''));
  const url = String(row.meetingUrl || row.joinUrl || '');
  const entry: DayEntry = {
    ...given,
    title: String(row.subject || (given.of === 'meetings' ? 'Meeting' : 'Task')),
    sub: actWho(store, row, ref),
    ...(ref && { ref }),
    ...(url && { url }),
    ...((end || start + usualLengthMs) < now() && { past: true }),
    ...(row.status === 'done' && { done: true }),
    ...(given.of === 'meetings' && { ackId: row.id }),
  };
  return { start, entry };
}

function meetingEntry(app: App, row: Row): Timed {
  const start = Date.parse(String(row.meetingStart));
  const end = Date.parse(String(row.meetingEnd ?? ''));
  const time = [start, end].filter((at) => !Number.isNaN(at)).map((at) => clock.format(at));
  return entryOf(app, row, start, { of: 'meetings', kind: row.activityType === 'call' ? 'Call' : 'Meeting', time: time.join(' – ') });
}

function wordFor(date: string, today: string): string {
  const tomorrow = localDay(new Date(Date.parse(`${today}T12:00`) + 86_400_000));
  return { [today]: 'today', [tomorrow]: 'tomorrow' }[date] ?? `on ${shownForm(date)}`;
}

export async function dayOf(app: App, date: string): Promise<DaySummary> {
  const today = localDay(new Date(app.now()));
  const [meetings, tasks]: [Row[], Row[]] = [[], []];
  await eachInSteps(await app.store.findLiteSoon('activity', fields), (row) => {
    if (row.meetingStart) {
      if (row.status !== 'cancelled' && localDay(new Date(String(row.meetingStart))) === date) meetings.push(row);
    } else if (date === today ? isDue(row, today) : isUndone(row) && dueDay(row) === date) tasks.push(row);
  });
  const entries: Timed[] = [];
  await eachInSteps(meetings, (row) => void entries.push(meetingEntry(app, row)));
  await eachInSteps(
    tasks.toSorted((a, b) => dueDay(a).localeCompare(dueDay(b))),
    (row) => void entries.push(entryOf(app, row, Infinity, { of: 'tasks', kind: 'Task', time: 'Any time' })),
  );
  const items = entries.toSorted((a, b) => (a.start === b.start ? 0 : a.start - b.start)).map(({ entry }) => entry);

  const word = wordFor(date, today);
  const next = items.find(({ of, past, done }) => of === 'meetings' && !past && !done);
  const overdue = tasks.filter((row) => dueDay(row) < today).length;
  const metrics: CountBox[] = [
    {
      go: 'meetings',
      label: `Meetings ${word}`,
      value: String(meetings.length),
      ...(next && { note: `next ${next.time.split(' – ')[0]}` }),
    },
    {
      go: 'tasks',
      label: `Tasks due ${word}`,
      value: String(tasks.length),
      ...(overdue > 0 && { note: `${overdue} overdue`, warn: true }),
    },
  ];
  return { date, metrics, items };
}

export const dayRoutes: Answered[] = [
  answer(startDay, { date: z.union([z.iso.date(), z.literal('')]) }, async ({ date }, app) => ({
    ok: true,
    ...(await dayOf(app, date || localDay(new Date(app.now())))),
  })),
  answer(startHome, {}, async (_, app) => ({ ok: true, listingsOn: false, today: await dayOf(app, localDay(new Date(app.now()))) })),
];
