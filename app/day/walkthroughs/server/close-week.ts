/** The week as it ends: what slipped, which deals went quiet, and what becomes of both. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { mapInSteps, pause } from '#core/server/pause.ts';
import { counted } from '#core/shared/counted.ts';
import { newId } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { deals } from '#book/deals/server/door.ts';
import { isClosed } from '#book/deals/shared/stages.ts';
import { isOver, isToDo, type Activity } from '#book/notes/shared/activity.ts';
import { localDay, _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { readDay } from '#book/records/shared/read-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { moveWithDate } from '#day/calendar/shared/activity-days.ts';
import { isMeeting } from '#day/meetings/shared/log.ts';
import { agenda, dueDay, dueTasks, linesOfTasks, nextMonday, titleOf } from '#day/start/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import { closeWeek, readWeek, type QuietDeal, type Week, type WeekPlan } from '../shared/close-week.ts';

const most = { tasks: 200, deals: 40 };

async function hasOpenTask({ store }: App, opportunityId: string): Promise<boolean> {
  const tasks = [...(await store.find('activity', { opportunityId })), ...(await store.find('activity', { oppId: opportunityId }))];
  return tasks.some((task) => isToDo(task) && !isMeeting(task));
}

async function weekOf(app: App): Promise<Week> {
  const { today, tasks } = await dueTasks(app);
  const { done, meetings } = await app.use(agenda)();
  const monday = new Date(`${today}T12:00`);
  monday.setDate(monday.getDate() - ((monday.getDay() + 6) % 7));
  const began = localDay(monday);
  const isThisWeek = (day: string): boolean => day >= began && day <= today;
  const counts = [...done].filter(([day]) => isThisWeek(day)).map(([, count]) => count);
  const isErrand = await app.use(wall).errands();
  const held = [...meetings].filter(([day]) => isThisWeek(day)).flatMap(([, all]) => all.filter((one) => !isErrand(one)));

  const lineOf = linesOfTasks(app);
  const slipped = await mapInSteps(tasks.slice(0, most.tasks), (task) => {
    return { id: task.id, subject: titleOf(task), who: lineOf(task), due: dueDay(task) };
  });
  const quiet = (await app.use(deals).stalling()).filter(await app.use(deals).dealsOfDay());
  // Those with a next step stand last, so that closing the week again comes to the others.
  const [waiting, planned]: [QuietDeal[], QuietDeal[]] = [[], []];
  for (const deal of quiet) {
    if (waiting.length === most.deals) break;
    await pause();
    const hasTask = await hasOpenTask(app, deal.id);
    const [name, stage] = [displayName('opportunity', deal), firstText(deal, 'stage')];
    const company = accountWith(app.store, firstText(deal, 'companyId', 'partnerId'))?.name || firstText(deal, 'company');
    (hasTask ? planned : waiting).push({ id: deal.id, name, company, stage, why: deal.why, hasTask });
  }
  return {
    slipped,
    stalling: [...waiting, ...planned].slice(0, most.deals),
    week: {
      nextMonday: nextMonday(today),
      done: counts.reduce((sum, count) => sum + count, 0),
      meetings: held.filter(({ status }) => status === 'done').length,
      slipped: tasks.length,
      stalling: quiet.length,
      closedAt: app.loadConfig().weekClosedAt ?? '',
    },
  };
}

const dayOf = (given: string): string => readDay(given) || _cfDayOf(given);

/** Counts what was written, and what could not be. */
async function each<Entry>(
  entries: readonly Entry[],
  write: (entry: Entry) => Promise<unknown> | false,
): Promise<[done: number, failed: number]> {
  let [done, failed] = [0, 0];
  for (const entry of entries) {
    await pause();
    try {
      // What is gone is passed over.
      if (await write(entry)) done += 1;
    } catch {
      failed += 1;
    }
  }
  return [done, failed];
}

async function close(app: App, { reschedule = [], done = [], drop = [], nextSteps = [] }: WeekPlan): Promise<Part[]> {
  const { store } = app;
  const began = new Date(app.now());
  const now = began.toISOString();
  /** A task that was settled elsewhere meanwhile stays as it is. */
  const change = (id: string, fields: Partial<Activity> & { rescheduledAt?: string; cancelReason?: string }): Promise<unknown> | false =>
    !isOver(store.get('activity', id) ?? {}) && store.patch('activity', id, { ...fields, updatedAt: now }, { reason: 'close-week' });
  const tomorrow = localDay(new Date(began.getFullYear(), began.getMonth(), began.getDate() + 1));

  const moved = await each(reschedule, ({ id, dueDate }) => {
    const [task, due] = [store.get('activity', id), dayOf(dueDate)];
    return task !== null && due !== '' && change(id, { dueDate: due, ...moveWithDate(task, { dueDate: due }), rescheduledAt: now });
  });
  const ended = await each(done, (id) => change(id, { status: 'done', completedAt: now }));
  const dropped = await each(drop, (id) =>
    change(id, { status: 'cancelled', cancelledAt: now, cancelReason: 'dropped at the week’s close' }),
  );
  const added = await each(nextSteps, ({ oppId, subject, dueDate }) => {
    const deal = store.get('opportunity', oppId);
    if (!deal || isClosed(deal)) return false;
    const id = newId('Act-');
    const { companyId } = deal;
    return store.put('activity', {
      id,
      cardId: `Card-${id}`,
      activityType: 'task',
      subject: subject.trim() || `Next step on ${displayName('opportunity', deal) || 'the deal'}`,
      dueDate: dayOf(dueDate) || tomorrow,
      status: 'open',
      date: now,
      createdAt: now,
      opportunityId: oppId,
      source: 'close_week',
      ...(companyId && { companyId, entityType: 'company', entityId: companyId }),
    });
  });

  const failed = [moved, ended, dropped, added].reduce((sum, [, count]) => sum + count, 0);
  const tasks = (count: number): string => counted(count, 'task');
  const parts: (Part | false)[] = [
    moved[0] > 0 && { ok: true, text: `${tasks(moved[0])} moved to a new day.` },
    ended[0] > 0 && { ok: true, text: `${tasks(ended[0])} marked done.` },
    dropped[0] > 0 && { ok: true, text: `${tasks(dropped[0])} dropped.` },
    added[0] > 0 && { ok: true, text: `${counted(added[0], 'next step')} on stalling deals, as tasks.` },
    failed > 0 && { ok: false, text: `${counted(failed, 'change')} could not be saved: what they were for is as it was.` },
  ];
  const said = parts.filter((part) => part !== false);
  await app.saveConfig({ weekClosedAt: now }).catch((error: unknown) => app.log(`[close-week] ${String(error)}`));
  return said.length ? said : [{ ok: null, text: 'Nothing changed — the week is reviewed.' }];
}

const text = z.coerce.string().catch('');
const ids = z.array(text).catch([]);

export const weekRoutes: Answered[] = [
  answer(readWeek, {}, async (_, app) => ({ ok: true, ...(await weekOf(app)) })),
  answer(
    closeWeek,
    {
      reschedule: z.array(z.object({ id: text, dueDate: text })).catch([]),
      done: ids,
      drop: ids,
      nextSteps: z.array(z.object({ oppId: text, subject: text, dueDate: text })).catch([]),
    },
    async (plan, app) => ({ ok: true, parts: await close(app, plan) }),
  ),
];
