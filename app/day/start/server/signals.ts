/** The account in a few counts, for the line that goes with each question to a model. */
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { provide, service, type Provided, type Service } from '#core/server/feature.ts';
import { counted } from '#core/shared/counted.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { NeedRow } from '../shared/needs.ts';
import { type SignalEntry, type Signals, startSignals, tenseKeys } from '../shared/signals.ts';
import { agenda, dueDay, dueTasks } from './agenda.ts';
import { rowsFor } from './needs/rows.ts';

type Found = Partial<Record<keyof Signals, SignalEntry[]>>;

/** The rows of "Needs you" without their names. */
const waiting: Readonly<Partial<Record<NeedRow['kind'], [one: string, many: string, go: string]>>> = {
  quote: ['pricing request', 'pricing requests', 'summary'],
  replies: ['reply waiting', 'replies waiting', 'triage'],
  hot: ['hot person', 'hot people', 'brief'],
  approvals: ['proposal waiting for an OK', 'proposals waiting for an OK', 'config:automations'],
  bounces: ['address to fix', 'addresses to fix', 'activities'],
};

async function needs(app: App): Promise<Found> {
  const rows = await rowsFor(app, 'work');
  return {
    need: rows.flatMap(({ kind, n }): SignalEntry[] => {
      const [one, many, go] = waiting[kind] ?? [];
      return one ? [{ text: counted(n, one, many), go: go! }] : [];
    }),
  };
}

async function tasks(app: App): Promise<Found> {
  const [{ today, tasks: due }, { done }] = await Promise.all([dueTasks(app), app.use(agenda)()]);
  const overdue = due.filter((task) => dueDay(task) < today).length;
  const did = done.get(today) ?? 0;
  return {
    need: due.length ? [{ text: `${counted(due.length, 'task')} due${overdue ? ` (${overdue} overdue)` : ''}`, go: 'activities' }] : [],
    did: did ? [{ text: `${counted(did, 'task')} done today`, go: 'activities' }] : [],
  };
}

const scheduledMail: Service<() => Promise<Found>> = service('counts of scheduled mail');

async function countMail({ store, now }: App): Promise<Found> {
  const today = localDay(new Date(now()));
  let [pending, sent, last] = [0, 0, ''];
  await eachInSteps(await store.findLiteSoon('scheduled_email', ['status', 'sentAt']), ({ status, sentAt }) => {
    pending += Number(status === 'pending');
    const at = String(sentAt ?? '');
    if (status !== 'sent' || !at || localDay(new Date(at)) !== today) return;
    sent += 1;
    if (at > last) last = at;
  });
  return {
    now: pending ? [{ text: `${counted(pending, 'email')} scheduled`, go: 'scheduled' }] : [],
    did: sent ? [{ text: `${counted(sent, 'scheduled email')} sent today`, at: last, go: 'scheduled' }] : [],
  };
}
export const mailCounts: Provided = provide(scheduledMail, (app) =>
  keptBy(
    app,
    'counts of scheduled mail',
    () => `${app.store.tableVersion('scheduled_email')}.${localDay(new Date(app.now()))}`,
    () => countMail(app),
  ),
);

/** A source that fails costs its own entries and nothing else. */
export const answerSignals: Answered = answer(startSignals, {}, async (_, app) => {
  const signals: Signals = { need: [], now: [], did: [] };
  for (const source of await Promise.allSettled([tasks(app), needs(app), app.use(scheduledMail)()])) {
    if (source.status === 'rejected') app.log(`[start] a signal could not be counted: ${source.reason}`);
    else for (const tense of tenseKeys) signals[tense].push(...(source.value[tense] ?? []));
  }
  return { ok: true, at: new Date(app.now()).toISOString(), ...signals };
});
