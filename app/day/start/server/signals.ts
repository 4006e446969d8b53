/** The account in a few counts, for the line that goes with each question to a model. */
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { counted } from '#core/shared/counted.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { type Signals, startSignals } from '../shared/signals.ts';
import { dueDay, isDue, taskFields } from './tasks-due.ts';

type Found = Partial<Record<keyof Signals, string | false>>;

async function approvals({ store }: App): Promise<Found> {
  const rows = await store.findLiteSoon('automation_pending', ['status']);
  const waiting = rows.filter(({ status }) => status === 'pending').length;
  return { need: waiting > 0 && `${counted(waiting, 'proposal')} waiting for an OK` };
}

async function tasks({ store, now }: App): Promise<Found> {
  const today = localDay(new Date(now()));
  let [due, overdue, done] = [0, 0, 0];
  await eachInSteps(await store.findLiteSoon('activity', [...taskFields, 'completedAt']), (task) => {
    if (task.status === 'done') done += Number(Boolean(task.completedAt) && localDay(new Date(String(task.completedAt))) === today);
    else if (isDue(task, today)) {
      due += 1;
      overdue += Number(dueDay(task) < today);
    }
  });
  return {
    need: due > 0 && `${counted(due, 'task')} due${overdue > 0 ? ` (${overdue} overdue)` : ''}`,
    did: done > 0 && `${counted(done, 'task')} done today`,
  };
}

async function mail({ store, now }: App): Promise<Found> {
  const today = localDay(new Date(now()));
  let [pending, sent] = [0, 0];
  await eachInSteps(await store.findLiteSoon('scheduled_email', ['status', 'sentAt']), ({ status, sentAt }) => {
    pending += Number(status === 'pending');
    sent += Number(status === 'sent' && Boolean(sentAt) && localDay(new Date(String(sentAt))) === today);
  });
  return {
    now: pending > 0 && `${counted(pending, 'email')} scheduled`,
    did: sent > 0 && `${counted(sent, 'scheduled email')} sent today`,
  };
}

/** A source that fails costs its own entries and nothing else. */
export const answerSignals: Answered = answer(startSignals, {}, async (_, app) => {
  const signals: Signals = { need: [], now: [], did: [] };
  for (const source of await Promise.allSettled([approvals, tasks, mail].map((read) => read(app)))) {
    if (source.status === 'rejected') app.log(`[start] a signal could not be counted: ${source.reason}`);
    else for (const tense of ['need', 'now', 'did'] as const) signals[tense].push(...[source.value[tense] || []].flat());
  }
  return { ok: true, ...signals };
});
