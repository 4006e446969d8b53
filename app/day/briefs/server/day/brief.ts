/** The day's working list, as one answer. */
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { mapInSteps } from '#core/server/pause.ts';
import { deals as dealBook } from '#book/deals/server/door.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { clockOf } from '#day/calendar/shared/activity-days.ts';
import { dueRows } from '#day/start/server/door.ts';
import { hotList } from '#outreach/automations/shared/routes.ts';
import { doneByOther } from '#team/sync/server/door.ts';
import { morningBrief, type HotRow, type MorningBrief, type TodayTask } from '../../shared/morning-brief.ts';
import { draftsToReview } from '../drafts/waiting.ts';
import { engFor } from './engagement.ts';
import { hiddenNow, visible, type Hidden } from './mutes.ts';
import { plannedFor } from './planned.ts';
import { ideasFor } from './suggestions.ts';
import { _taskRow, _taskWhoCtx } from './task-who.ts';

/** So many tasks are told in full; nobody works off more at a time. */
const mostTold = 100;
const mostListed = 200;

async function todayFor(app: App, hidden: Hidden): Promise<TodayTask[]> {
  const due = await app.use(dueRows)();
  const [who, doer] = [_taskWhoCtx(app.store), doneByOther(app)];
  const rows = due.rows.filter(({ id }) => !hidden.isSnoozed('today', id));
  return mapInSteps(rows, ({ id, subject, who: line, due: dueDate, overdue, ref }, at): TodayTask => {
    const task = at < mostTold ? app.store.get('activity', id) : null;
    if (task) return { ..._taskRow(task, who), doneBy: doer(task), dueDate, overdue, meetingTime: clockOf(task) };
    const link = { linkedType: ref?.type ?? '', linkedId: ref?.id ?? '', linkedName: line, linkedVia: '' };
    return { id, subject, activityType: '', detail: '', who: line, ...link, company: '', dueDate, overdue, meetingTime: '' };
  });
}

const newsMs = 7 * 86_400_000;
async function hotFor(app: App, hidden: Hidden): Promise<HotRow[]> {
  const answered = await app.api(hotList, {});
  const rows: HotRow[] = [];
  for (const { type, id, name, email, company, hotReason, hotAt } of answered.ok ? answered.hot : []) {
    if (hidden.isSnoozed('hot', id)) continue;
    const engagement = await engFor(app, app.store.get(type, id) ?? { id, email });
    if (await hidden._isDismissed(type, id, async () => engagement.lastOut)) continue;
    // Somebody stays hot until the user says otherwise: what made them so may be long past.
    const since = app.now() - Date.parse(hotAt) > newsMs ? nearDay(hotAt, new Date(app.now())) : '';
    const why = [hotReason || 'Engaged', since].filter(Boolean).join(' · ');
    rows.push({ type, id, name: name || email, company, why, ...engagement });
  }
  return rows;
}

export async function buildBrief(app: App): Promise<MorningBrief> {
  const hidden = hiddenNow(app);
  const [today, { meetings, linkedin }, hot, quiet, isOfDay, colleague, soon, bizIdeas, drafts] = await Promise.all([
    todayFor(app, hidden),
    plannedFor(app, hidden),
    hotFor(app, hidden),
    app.use(dealBook).stalling(),
    app.use(dealBook).dealsOfDay(),
    app.use(dealBook).colleagueWithDeal(),
    app.use(dealBook)._closingSoonDeals(),
    ideasFor(app, hidden),
    draftsToReview(app),
  ]);
  const lists = {
    today,
    meetings,
    closing: await visible(hidden, 'closing', 'opportunity', soon),
    stalling: await visible(hidden, 'stalling', 'opportunity', quiet.filter(isOfDay)),
    hot,
    drafts: drafts.filter(({ id }) => !hidden.isSnoozed('drafts', id)),
    linkedin,
  };
  const summary = Object.fromEntries(Object.entries(lists).map(([part, items]) => [part, items.length]));
  // Nobody works off more in a day, and the counts tell of the rest.
  const stalling = lists.stalling.slice(0, mostListed).map((deal) => ({ ...deal, owner: colleague(deal) }));
  return { summary, ...lists, today: today.slice(0, mostListed), stalling, bizIdeas };
}

export const answerMorningBrief: Answered = answer(morningBrief, {}, async (_, app) => ({ ok: true, ...(await buildBrief(app)) }));
