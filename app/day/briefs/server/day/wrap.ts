/** The day as it went, for its last page. */
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps, mapInSteps } from '#core/server/pause.ts';
import { isOver } from '#book/notes/shared/activity.ts';
import { deals } from '#book/deals/server/door.ts';
import { historyOf } from '#book/deals/shared/stages.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { dueDay, dueRows, isHeld } from '#day/start/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { linkFields } from '#mail/filing/shared/wall.ts';
import { inboxLists } from '#mail/mailbox/server/door.ts';
import { bulkKey } from '#mail/mailbox/shared/inbox-lists.ts';
import { workAccounts } from '#mail/mailbox/shared/mailbox-side.ts';
import type { Email, MailTable } from '#mail/mailbox/shared/message.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';
import { doneByOther, ownTasks } from '#team/sync/server/door.ts';
import { zoneDesk } from '#zones/hub/server/door.ts';
import { eveningWrap, type EveningWrap, type TaskRow, type ZoneActivity } from '../../shared/morning-brief.ts';
import { draftsToReview } from '../drafts/waiting.ts';
import { hotList } from '#outreach/automations/shared/routes.ts';
import { _taskRow, _taskWhoCtx } from './task-who.ts';

const mostShown = 30;

/** The Monday of the week that a day or a time lies in; empty for what is neither. */
export function mondayOf(when: string): string {
  const day = new Date(`${_cfDayOf(when)}T00:00`);
  if (Number.isNaN(day.getTime())) return '';
  day.setDate(day.getDate() - ((day.getDay() + 6) % 7));
  return localDay(day);
}

type Tasks = Pick<EveningWrap, 'tasksDone' | 'tasksOpen' | 'tasksAhead' | 'done' | 'open' | 'ahead'>;

async function tasksOf(app: App, today: string): Promise<Tasks> {
  const { store } = app;
  const [isOwn, doer] = [ownTasks(app), doneByOther(app)];
  const isErrand = await app.use(wall).errands();
  const [done, ahead] = [[] as string[], [] as { id: string; day: string }[]];
  const inDays = (count: number): string => localDay(new Date(Date.parse(`${today}T12:00`) + count * 86_400_000));
  const nextMonday = mondayOf(inDays(7));
  // From Friday on, Monday is what comes next.
  const withMonday = nextMonday <= inDays(3);
  const isAhead = (day: string): boolean => day > today && (day < nextMonday || (withMonday && day === nextMonday));
  await eachInSteps(
    await store.findLiteSoon('activity', [
      'status',
      'completedAt',
      'dueDate',
      'meetingStart',
      'activityType',
      'readerName',
      'syncedFromInstall',
      'assignee',
      'space',
      ...linkFields,
    ]),
    (row) => {
      if (isErrand(row)) return;
      // What the reader of a page or a colleague logged was not done by the user.
      if (row.readerName || !isOwn(row)) return;
      const day = dueDay(row);
      const isDoneToday = row.status === 'done' && row.completedAt && localDay(new Date(String(row.completedAt))) === today;
      if (isDoneToday && !doer(row)) done.push(row.id);
      else if (!isOver(row) && !isHeld(row) && isAhead(day)) ahead.push({ id: row.id, day });
    },
  );
  const who = _taskWhoCtx(store);
  const rows = (listed: readonly { id: string; day?: string }[]): Promise<TaskRow[]> => {
    const days = new Map(listed.slice(0, mostShown).map(({ id, day }) => [id, day]));
    const tasks = [...days.keys()].flatMap((id) => store.get('activity', id) ?? []);
    return mapInSteps(tasks, (task) => ({ ..._taskRow(task, who, days.get(task.id)), doneBy: doer(task) }));
  };
  const due = await app.use(dueRows)();
  return {
    tasksDone: done.length,
    tasksOpen: due.rows.length,
    tasksAhead: ahead.length,
    done: await rows(done.map((id) => ({ id }))),
    open: await rows(due.rows.map(({ id, due: day }) => ({ id, day }))),
    ahead: await rows(ahead.toSorted((a, b) => a.day.localeCompare(b.day))),
  };
}

/** The mails of today: those that went out, and the answers that people wrote. What was handed over as a file counts as neither. */
async function mailOf({ store, use, loadConfig }: App, today: string): Promise<Pick<EveningWrap, 'emailsSent' | 'replies'>> {
  const start = new Date(`${today}T00:00`).toISOString();
  const answers: { [Table in MailTable]: string[] } = { email: [], email_send: [] };
  let emailsSent = 0;
  await eachInSteps(await use(inboxLists).mails(workAccounts(loadConfig())), ({ tbl, id, at, dir, snt, irt, bk }) => {
    if (at < start) return false;
    emailsSent += snt;
    if (dir === 'in' && irt && bk !== bulkKey) answers[tbl].push(id);
    return true;
  });
  const came = (['email', 'email_send'] as const).flatMap((table) => store.findLeanIds(table, answers[table]) as Email[]);
  return { emailsSent, replies: came.filter(isWritten).length };
}

async function movedToday({ store, use }: App, today: string): Promise<EveningWrap['dealsMoved']> {
  const [moved, isOwn] = [[] as string[], await use(deals).ownDeals()];
  const all = await store.findLiteSoon('opportunity', ['stageEnteredAt', 'stage', 'owner', 'syncedFromInstall', 'companyId']);
  await eachInSteps(await use(wall)._wallFilter('opportunity', all), (row) => {
    if (row.stageEnteredAt && isOwn(row) && localDay(new Date(String(row.stageEnteredAt))) === today) moved.push(row.id);
  });
  // A deal that was made today entered its first stage, and moved nowhere.
  return store
    .findLeanIds('opportunity', moved)
    .filter((deal) => historyOf(deal).at(-1)?.from || localDay(new Date(deal.createdAt ?? '')) !== today)
    .map(({ id, name = '', company = '', stage = '' }) => ({ type: 'opportunity', id, name, company, stage }));
}

async function zonesOf({ use }: App, today: string): Promise<ZoneActivity[]> {
  const zones = new Map<string, ZoneActivity>();
  const start = new Date(`${today}T00:00`).toISOString();
  await eachInSteps(await use(zoneDesk).events(), ({ at = '', kind, roomId = '', roomName = '', answered, byOwnSide }) => {
    if (at < start) return false;
    if (byOwnSide) return true;
    const zone = zones.get(roomId) ?? { id: roomId, name: roomName, views: 0, questions: 0, forms: 0, unanswered: 0 };
    if (kind === 'view') zone.views += 1;
    if (kind === 'question') [zone.questions, zone.unanswered] = [zone.questions + 1, zone.unanswered + Number(!answered)];
    if (kind === 'form' || kind === 'quote') zone.forms += 1;
    zones.set(roomId, zone);
    return true;
  });
  return [...zones.values()];
}

export const answerWrap: Answered = answer(eveningWrap, {}, async (_, app) => {
  const today = localDay(new Date(app.now()));
  const [tasks, mail, dealsMoved, zones, drafts, hot] = await Promise.all([
    tasksOf(app, today),
    mailOf(app, today),
    movedToday(app, today),
    zonesOf(app, today),
    draftsToReview(app),
    app.api(hotList, {}),
  ]);
  const suggestions = { draftsReady: drafts.length, hot: hot.ok ? hot.hot.length : 0 };
  return { ok: true, suggestions, ...tasks, ...mail, dealsMoved, zones };
});
