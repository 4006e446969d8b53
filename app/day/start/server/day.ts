/** A day: its meetings and events, what is to be done by then, and the mail that went out. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { localDay, shownForm } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _clock } from '#book/records/shared/time-of-day.ts';
import { daysOf, isWithin } from '#day/calendar/shared/activity-days.ts';
import { inboxLists } from '#mail/mailbox/server/door.ts';
import { workAccounts } from '#mail/mailbox/shared/mailbox-side.ts';
import { type CountBox, type DayEntry, type DaySummary, type EmailGroup, type SentRow, startDay } from '../shared/day.ts';
import { startHome } from '../shared/home.ts';
import { agenda, dueDay, dueTasks, linesOfTasks, refOf, titleOf, type Task } from './agenda.ts';
import type { Timed } from './door.ts';
import { hasListings, packOf } from './pack.ts';
import { addDays } from './tasks-due.ts';

const usualLengthMs = 30 * 60_000;
const anyTime = 'Any time';
const mostSent = 300;
/** The home page shows the first few entries of the day. */
const mostAtHome = 8;

type Kind = Pick<DayEntry, 'of' | 'kind' | 'time'>;

function entryOf({ now }: App, row: Task, start: number, given: Kind, lineOf: (row: Task) => string): Timed {
  const ref = refOf(row);
  const end = Date.parse(String(row.meetingEnd ?? ''));
  const url = String(row.meetingUrl || row.joinUrl || '');
  const entry: DayEntry = {
    ...given,
    title: given.of === 'tasks' ? titleOf(row) || 'Task' : String(row.subject || 'Meeting'),
    sub: lineOf(row),
    ...(ref && { ref }),
    ...(url && { url }),
    // A task is not over with its hour.
    ...(given.of !== 'tasks' && (end || start + usualLengthMs) < now() && { past: true }),
    ...(row.status === 'done' && { done: true }),
    ...(given.of === 'meetings' && { ackId: row.id }),
  };
  return { start, entry };
}

function meetingEntry(app: App, row: Task, date: string, lineOf: (row: Task) => string): Timed {
  const kind = row.activityType === 'call' ? 'Call' : 'Meeting';
  const { dateKey, endKey } = daysOf(row);
  if (row.allDay || dateKey !== date) {
    // A day is no moment: it ends at the user's midnight.
    const meetingEnd = new Date(`${addDays(endKey || dateKey, 1)}T00:00`).toISOString();
    return entryOf(app, { ...row, meetingEnd }, Infinity, { of: 'meetings', kind, time: anyTime }, lineOf);
  }
  const [start, end] = [row.meetingStart, row.meetingEnd].map((at) => Date.parse(String(at ?? ''))) as [number, number];
  const time = [start, end].filter((at) => !Number.isNaN(at)).map((at) => _clock(at));
  return entryOf(app, row, start, { of: 'meetings', kind, time: time.join(' – ') || anyTime }, lineOf);
}

/** The hour that a task was given on a day, in milliseconds; infinite without one. */
function hourOf({ meetingStart, dueDate }: Task, date: string): number {
  const given = String(meetingStart || dueDate);
  const at = given.length > 10 ? new Date(given) : undefined;
  return at && localDay(at) === date ? at.getTime() : Infinity;
}

/** The mail that left on a day, read from light columns. */
async function sentOn({ use, store, loadConfig }: App, date: string): Promise<SentRow[]> {
  const wanted: { email: string[]; email_send: string[] } = { email: [], email_send: [] };
  const from = new Date(`${date}T00:00`).toISOString();
  const until = new Date(`${addDays(date, 1)}T00:00`).toISOString();
  let count = 0;
  // The newest come first.
  await eachInSteps(await use(inboxLists).mails(workAccounts(loadConfig())), ({ id, tbl, at, snt }) => {
    if (at < from || count >= mostSent) return false;
    if (at < until && snt) count = wanted[tbl].push(id) && count + 1;
    return true;
  });
  const fields = ['contactName', 'to', 'contactEmail', 'email', 'subject', 'contactId', 'companyId'] as const;
  const when = ['sentAt', 'date', 'createdAt', 'sequenceName'] as const;
  const rows = (['email', 'email_send'] as const).flatMap((table) => store.findLiteIds(table, [...fields, ...when], wanted[table]));
  const sent: SentRow[] = [];
  await eachInSteps(rows, (row) => void sent.push(sentRow(store, row)));
  return sent.toSorted((a, b) => b.at.localeCompare(a.at));
}

function sentRow({ get }: Store, mail: { id: string }): SentRow {
  const [contactId, companyId] = [firstText(mail, 'contactId'), firstText(mail, 'companyId')];
  const account = accountWith({ get }, companyId);
  const ref = contactId ? { type: 'contact', id: contactId } : account && { type: account.type, id: account.id };
  return {
    id: mail.id,
    at: firstText(mail, 'sentAt', 'date', 'createdAt'),
    to: (displayName('contact', get('contact', contactId) ?? {}) || firstText(mail, 'contactName', 'to', 'contactEmail', 'email')).slice(
      0,
      120,
    ),
    subject: (firstText(mail, 'subject') || '(no subject)').slice(0, 160),
    company: account?.name.slice(0, 80) ?? '',
    group: firstText(mail, 'sequenceName'),
    ...(ref && { ref }),
  };
}

/** The day's mail by what it was sent for, the largest group first. */
function groupsOf(sent: readonly SentRow[]): EmailGroup[] {
  return [...Map.groupBy(sent, ({ group }) => group)]
    .map(([name, mails]) => ({ label: name || 'Written one by one', n: mails.length }))
    .toSorted((a, b) => b.n - a.n);
}

function wordFor(date: string, today: string): string {
  return { [today]: 'today', [addDays(today, 1)]: 'tomorrow', [addDays(today, -1)]: 'yesterday' }[date] ?? `on ${shownForm(date)}`;
}

/** When the next of these begins, or that all are over. */
function nextNote(entries: readonly DayEntry[], isToday: boolean): string {
  const [first] = entries;
  const next = entries.find(({ past, done }) => !past && !done);
  if (!first || (!next && !isToday)) return '';
  if (!next) return entries.length === 1 ? 'Done for today' : `${entries.length} done for today`;
  if (next.time === anyTime) return '';
  return `${next === first ? 'First' : 'Next'} at ${next.time.split(' – ')[0]}`;
}

/** With `most`, no more tasks are told one by one; all are counted. */
export async function dayOf(app: App, date: string, most: number = Infinity): Promise<DaySummary> {
  const [{ tasks: all, meetings, long }, { today, tasks: due }] = await Promise.all([app.use(agenda)(), dueTasks(app)]);
  const tasks = date === today ? due : all.filter(({ dueDate, endDate }) => isWithin({ dueDate, endDate }, date));
  const lineOf = linesOfTasks(app);
  const entries: Timed[] = [];
  const held = new Set([...(meetings.get(date) ?? []), ...long.filter((row) => isWithin(row, date))]);
  await eachInSteps([...held], (row) => void entries.push(meetingEntry(app, row, date, lineOf)));
  for (const found of await Promise.allSettled(app.gather('dayEntries').map((read) => read(date, app)))) {
    if (found.status === 'fulfilled') entries.push(...found.value);
    else app.log(`[start] a part of the day could not be read: ${found.reason}`);
  }
  const hours = new Map(tasks.map((row) => [row, hourOf(row, date)]));
  const [timed, others] = [tasks.filter((row) => hours.get(row) !== Infinity), tasks.filter((row) => hours.get(row) === Infinity)];
  await eachInSteps([...timed, ...others].slice(0, most), (row) => {
    const start = hours.get(row) ?? Infinity;
    const time = start === Infinity ? anyTime : _clock(start);
    entries.push(entryOf(app, row, start, { of: 'tasks', kind: 'Task', time }, lineOf));
  });
  const items = entries.toSorted((a, b) => (a.start === b.start ? 0 : a.start - b.start)).map(({ entry }) => entry);
  const sent = await sentOn(app, date);

  const word = wordFor(date, today);
  const count = (go: 'meetings' | 'events', label: string): CountBox => {
    const own = items.filter(({ of }) => of === go);
    return { go, label: `${label} ${word}`, value: String(own.length), note: nextNote(own, date === today) };
  };
  const overdue = tasks.filter((task) => dueDay(task) < today).length;
  const metrics: CountBox[] = [
    count('meetings', 'Meetings'),
    count('events', 'Events'),
    {
      go: 'tasks',
      label: `Tasks due ${word}`,
      value: String(tasks.length),
      ...(overdue > 0 && { note: `${overdue} overdue`, warn: true }),
    },
  ];
  // None can have gone out on a day to come.
  if (date <= today)
    metrics.push({
      go: 'emails',
      label: `Emails sent ${word}`,
      value: String(sent.length),
      note: sent[0] ? `Last to ${sent[0].to}` : '',
    });
  return { date, metrics, items, sent, emailGroups: groupsOf(sent) };
}

export const dayRoutes: Answered[] = [
  answer(startDay, { date: z.union([z.iso.date(), z.literal('')]) }, async ({ date }, app) => ({
    ok: true,
    ...(await dayOf(app, date || localDay(new Date(app.now())))),
  })),
  answer(startHome, {}, async (_, app) => ({
    ok: true,
    listingsOn: hasListings(app),
    pack: packOf(app),
    today: await dayOf(app, localDay(new Date(app.now())), mostAtHome),
  })),
];
