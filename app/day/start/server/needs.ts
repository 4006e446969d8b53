/** What waits for the user, each kind in one row. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { counted } from '#core/shared/counted.ts';
import { replyTriage } from '#day/briefs/shared/reply-triage.ts';
import { hotList } from '#outreach/automations/shared/routes.ts';
import { type NeedRow, startNeeds } from '../shared/needs.ts';
import { tasksDue } from '../shared/tasks-due.ts';

type Mode = 'work' | 'life' | undefined;
type Maker = (app: App, mode: Mode) => Promise<NeedRow | undefined>;

const joined = (parts: readonly (string | false | undefined)[], by: string): string => parts.filter(Boolean).join(by);

const tasks: Maker = async (app) => {
  const due = await app.api(tasksDue, {});
  const [first] = due.ok ? due.rows : [];
  if (!due.ok || !first) return undefined;
  const n = due.rows.length;
  const overdue = due.rows.filter((task) => task.overdue).length;
  const counts = joined([overdue > 0 && `${overdue} overdue`, n > overdue && `${n - overdue} due today`], ', ');
  return {
    kind: 'tasks',
    icon: 'check',
    title: `${counted(n, 'task')} · ${counts}`,
    sub: joined([first.subject.slice(0, 90), first.who], ' — ').slice(0, 130),
    n,
    urgent: overdue > 0,
    open: { panel: 'activities' },
  };
};

const replies: Maker = async (app, mode) => {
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
    sub: joined(counts, ' · ') || `${(first.name || first.from).split(' ')[0]}: ${first.subject.slice(0, 60)}`,
    n: waiting.total,
    urgent: interested + question > 0,
    open: { panel: 'triage' },
  };
};

const hot: Maker = async (app) => {
  const answered = await app.api(hotList, {});
  const people = answered.ok ? answered.hot : [];
  const [first] = people;
  if (!first) return undefined;
  const names = people.slice(0, 3).map(({ name, email }) => name || email);
  const others = people.length > 3 ? ` and ${people.length - 3} more` : '';
  return {
    kind: 'hot',
    icon: 'zap',
    title: `${counted(people.length, 'person is', 'people are')} hot`,
    sub: joined([`${names.join(', ')}${others}`, first.hotReason?.toLowerCase()], ' — '),
    n: people.length,
    open: people.length === 1 ? { rec: { type: first.type, id: first.id } } : { brief: 'hot' },
  };
};

const approvals: Maker = async ({ store }) => {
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
};

/** One that fails is left out, and the others stand. */
async function rowsFor(app: App, mode: Mode): Promise<NeedRow[]> {
  const made = await Promise.allSettled([tasks, replies, hot, approvals].map((make) => make(app, mode)));
  for (const one of made) if (one.status === 'rejected') app.log(`[start] a row of what waits: ${one.reason}`);
  const rows = made.flatMap((one) => (one.status === 'fulfilled' && one.value) || []);
  return rows.toSorted((a, b) => Number(b.urgent ?? false) - Number(a.urgent ?? false));
}

export const answerNeeds: Answered = answer(
  startNeeds,
  { mode: z.enum(['work', 'life']).optional().catch(undefined) },
  async ({ mode }, app) => ({
    ok: true,
    rows: await rowsFor(app, mode),
    setup: {},
    at: new Date(app.now()).toISOString(),
  }),
);
