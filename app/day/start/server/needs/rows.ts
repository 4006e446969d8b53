/** What waits for the user, each kind in one row. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { counted } from '#core/shared/counted.ts';
import type { Table } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { _clock } from '#book/records/shared/time-of-day.ts';
import { replyTriage } from '#day/briefs/shared/reply-triage.ts';
import { prepCandidates } from '#day/meetings/shared/prep.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { hotList } from '#outreach/automations/shared/routes.ts';
import { quoteRequests } from '#zones/quotes/server/door.ts';
import { type NeedRow, startNeeds } from '../../shared/needs.ts';
import { agenda, dueDay, dueTasks, linesOfTasks, type Task } from '../agenda.ts';
import { addDays } from '../tasks-due.ts';
import { bounceRow } from './bounces.ts';
import { setupDone } from './setup.ts';

export type Mode = 'work' | 'life' | undefined;
type Row = NeedRow | undefined;
interface Maker {
  /** The tables that the row is made from: it is made anew when one of them was written, or the minute has passed. */
  from: readonly Table[];
  make(app: App, mode: Mode): Promise<Row>;
}

export const joined = (parts: readonly (string | false | undefined)[], by: string): string => parts.filter(Boolean).join(by);
const minute = 60_000;

function ago(at: string, now: number): string {
  const minutes = Math.max(0, Math.floor((now - Date.parse(at)) / minute));
  if (minutes < 2) return 'just now';
  if (minutes < 60) return `${minutes} min ago`;
  return minutes < 1440 ? `${Math.round(minutes / 60)} h ago` : `${Math.round(minutes / 1440)} d ago`;
}
const others = (count: number): string => (count > 1 ? ` (+${count - 1} more)` : '');

const quote: Maker = {
  from: ['prospect_room'],
  async make(app) {
    const open = await app.use(quoteRequests)();
    const [first] = open;
    if (!first) return undefined;
    const { name, account, at, roomId, fields } = first;
    const sent = Object.keys(fields).length;
    return {
      kind: 'quote',
      icon: 'zap',
      title: `${name} asked for pricing · ${account}${others(open.length)}`,
      sub: `${ago(at, app.now())} · sent ${counted(sent, 'number')} from their zone — price it and post it back`,
      n: open.length,
      urgent: true,
      top: true,
      open: { quote: { roomId, at } },
    };
  },
};

/** So long ahead a meeting is worth a thought, and so long before it the thought can't wait. */
const [prepAhead, prepUrgent] = [36 * 60 * minute, 3 * 60 * minute];

/** The next meeting with somebody on file that nothing was prepared for. */
const prep: Maker = {
  from: ['activity', 'meeting_prep', 'meeting' as Table],
  async make(app) {
    const answered = await app.api(prepCandidates, {});
    const now = app.now();
    const ahead = (answered.ok ? answered.meetings : []).filter(({ rec, prep: made, startsAt = '', dateOnly }) => {
      const away = Date.parse(startsAt) - now;
      return rec && !made?.ok && !dateOnly && away > 0 && away < prepAhead;
    });
    const [next] = ahead.toSorted((a, b) => Date.parse(a.startsAt ?? '') - Date.parse(b.startsAt ?? ''));
    if (!next?.rec) return undefined;
    const { id, rec, subject = '', startsAt = '' } = next;
    const start = new Date(startsAt);
    const today = localDay(new Date(now));
    const day = { [today]: 'Today', [addDays(today, 1)]: 'Tomorrow' }[localDay(start)] ?? nearDay(start);
    const when = `${day} at ${_clock(start)}`;
    return {
      kind: 'prep',
      icon: 'calendarday',
      title: `Prepare for “${(subject || 'your meeting').slice(0, 60)}”${others(ahead.length)}`,
      sub: joined([when, rec.name, rec.company !== rec.name && rec.company], ' · '),
      n: ahead.length,
      urgent: start.getTime() - now < prepUrgent,
      open: { prep: { type: rec.type, id: rec.id, title: subject, when: startsAt, meetingId: id } },
    };
  },
};

const followUpMs = 48 * 60 * minute;

function isLeftAlone({ meetingStart, status, outcome, afterAt, transcriptId }: Task, now: number): boolean {
  const since = now - Date.parse(String(meetingStart));
  return (
    status === 'done' &&
    !afterAt &&
    (outcome === 'held' || (Boolean(transcriptId) && outcome !== 'not_held')) &&
    since >= 0 &&
    since <= followUpMs
  );
}

const after: Maker = {
  from: ['activity'],
  async make(app) {
    const { meetings } = await app.use(agenda)();
    const now = app.now();
    const today = localDay(new Date(now));
    const near = [0, -1, -2].flatMap((days) => meetings.get(addDays(today, days)) ?? []);
    const isErrand = await app.use(wall).errands();
    const held = near
      .filter((one) => isLeftAlone(one, now) && !isErrand(one))
      .toSorted((a, b) => Date.parse(String(b.meetingStart)) - Date.parse(String(a.meetingStart)));
    const [last] = held;
    if (!last) return undefined;
    const name = accountWith(app.store, String(last.companyId ?? ''))?.name || String(last.subject ?? '').slice(0, 50) || 'your meeting';
    return {
      kind: 'after',
      icon: 'send',
      title: `After the meeting — ${name}${others(held.length)}`,
      sub: `${last.transcriptId ? 'Recorded · ' : ''}thank-you with next steps, tasks, the deal`,
      n: held.length,
      open: { after: last.id },
    };
  },
};

const tasks: Maker = {
  from: ['activity'],
  async make(app) {
    const { today, tasks: due } = await dueTasks(app);
    const [first] = due;
    if (!first) return undefined;
    const overdue = due.filter((task) => dueDay(task) < today).length;
    const counts = joined([overdue > 0 && `${overdue} overdue`, due.length > overdue && `${due.length - overdue} due today`], ', ');
    return {
      kind: 'tasks',
      icon: 'check',
      title: `${counted(due.length, 'task')} · ${counts}`,
      sub: joined([String(first.subject ?? '').slice(0, 90), linesOfTasks(app)(first)], ' — ').slice(0, 130),
      n: due.length,
      urgent: overdue > 0,
      open: { panel: 'activities' },
    };
  },
};

const replies: Maker = {
  from: ['email', 'email_send'],
  async make(app, mode) {
    const waiting = await app.api(replyTriage, { mode });
    const [first] = waiting.ok ? waiting.items : [];
    if (!waiting.ok || !first) return undefined;
    const { interested = 0, question = 0, objection = 0 } = waiting.summary;
    const counts = [
      interested > 0 && `${interested} interested`,
      question > 0 && `${question} with a question`,
      objection > 0 && `${objection} pushing back`,
    ];
    return {
      kind: 'replies',
      icon: 'reply',
      title: `${counted(waiting.total, 'reply', 'replies')} waiting`,
      sub: joined(counts, ' · ') || `${firstNameOf(first.name) || first.from}: ${first.subject.slice(0, 60) || '(no subject)'}`,
      n: waiting.total,
      urgent: interested + question > 0,
      open: { panel: 'triage' },
    };
  },
};

const hot: Maker = {
  from: ['contact', 'lead'],
  async make(app) {
    const answered = await app.api(hotList, {});
    const people = (answered.ok ? answered.hot : []).filter(({ type, id }) => {
      const person = app.store.get(type, id);
      return person && !_doNotContact(person) && !('converted' in person && person.converted) && person.status !== 'converted';
    });
    const [first] = people;
    if (!first) return undefined;
    const names = people.slice(0, 3).map(({ name, email }) => name || email);
    const more = people.length > 3 ? ` and ${people.length - 3} more` : '';
    return {
      kind: 'hot',
      icon: 'zap',
      title: `${counted(people.length, 'person is', 'people are')} hot`,
      sub: joined([`${names.join(', ')}${more}`, first.hotReason?.toLowerCase()], ' — '),
      n: people.length,
      open: people.length === 1 ? { rec: { type: first.type, id: first.id } } : { brief: 'hot' },
    };
  },
};

const approvals: Maker = {
  from: ['automation_pending'],
  async make({ store }) {
    const waiting = await store.find('automation_pending', { status: 'pending' });
    const [first] = waiting.toSorted((a, b) => String(b.at ?? '').localeCompare(String(a.at ?? '')));
    if (!first) return undefined;
    return {
      kind: 'approvals',
      icon: 'sparkle',
      title: `${counted(waiting.length, 'automation')} waiting for your OK`,
      sub: joined([first.ruleName || first.event, first.who], ' · '),
      n: waiting.length,
      open: { dock: 'automations' },
    };
  },
};

const makers: Readonly<Record<NeedRow['kind'], Maker>> = {
  quote,
  prep,
  after,
  tasks,
  replies,
  hot,
  approvals,
  bounces: { from: ['relay_bounce', 'contact'], make: bounceRow },
};
const weight = ({ top, urgent }: NeedRow): number => (top ? 2 : urgent ? 1 : 0);

type Kept = Map<string, () => Promise<Row>>;
const kept = new WeakMap<App['store'], Kept>();

/** A row as it was last made, while nothing that it speaks of has changed. */
function rowOf(app: App, kind: string, { from, make }: Maker, mode: Mode): Promise<Row> {
  const known: Kept = kept.get(app.store) ?? new Map();
  kept.set(app.store, known);
  const name = `what waits: ${kind} ${mode ?? ''}`;
  const version = (): string => [Math.floor(app.now() / minute), ...from.map((table) => app.store.tableVersion(table))].join('.');
  const read = known.get(name) ?? keptBy(app, name, version, () => make(app, mode));
  known.set(name, read);
  return read();
}

/** One that fails is left out, and the others stand. */
export async function rowsFor(app: App, mode: Mode): Promise<NeedRow[]> {
  const made = await Promise.allSettled(Object.entries(makers).map(([kind, maker]) => rowOf(app, kind, maker, mode)));
  for (const one of made) if (one.status === 'rejected') app.log(`[start] a row of what waits: ${one.reason}`);
  return made.flatMap((one) => (one.status === 'fulfilled' && one.value) || []).toSorted((a, b) => weight(b) - weight(a));
}

export const answerNeeds: Answered = answer(
  startNeeds,
  { mode: z.enum(['work', 'life']).optional().catch(undefined) },
  async ({ mode }, app) => ({ ok: true, rows: await rowsFor(app, mode), setup: setupDone(app), at: new Date(app.now()).toISOString() }),
);
