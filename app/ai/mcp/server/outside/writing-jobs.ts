import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { withCallerMark } from '#core/server/caller-mark.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { openCmd } from '#core/server/platform/os-open.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { aiAudit } from '#ai/models/server/door.ts';
import { withoutMarks } from '#ai/models/shared/own-words.ts';
import { dealReports } from '#book/deals/server/door.ts';
import { dealReport } from '#book/deals/shared/report.ts';
import { internalSummary } from '#book/notes/shared/internal-routes.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { wall } from '#mail/filing/server/door.ts';
import { mailSummaries } from '#mail/inbox/server/door.ts';
import { outsideMark } from '../../shared/allow.ts';
import {
  firstSetting,
  jobState,
  openAssistant,
  saveAiWork,
  saveFirstSetting,
  writeJobNow,
  writingJobList,
} from '../../shared/writing-jobs.ts';
import { isPending, KINDS, newJob, notWritten, promptFor, secondsLeft, settingOf } from '../../shared/writing-jobs.ts';
import type { AiWork, JobKind, JobState, WritingJob } from '../../shared/writing-jobs.ts';
import { keptFromOutside, type OutsideWriting } from '../door.ts';

const keptMs = 7 * 86_400_000;
const system = { actor: 'system' };
const timeNow = ({ now }: App): string => new Date(now()).toISOString();

/** The table holds a week's presses of two buttons. */
function jobsFor({ store }: App, kind: string, entityId: string): WritingJob[] {
  return store.getAll('claude_job').filter((job) => job.kind === kind && job.entityId === entityId);
}

export function makeOutsideWriting(app: App): OutsideWriting {
  return {
    async _cfHold(kind, entityId, label) {
      const { on, waitMin } = settingOf(app.loadConfig());
      const isOfLife = await app.use(wall).errands();
      const fresh = on && !isOfLife({ id: entityId }) && newJob(kind, entityId, label, app.now(), waitMin, newId('cj_', 5));
      if (!fresh) return null;
      const job = jobsFor(app, kind, fresh.entityId).find(isPending) ?? (await app.store.put('claude_job', fresh, system));
      return { ok: true, waiting: true, jobId: job.id, kind, dueAt: job.dueAt, waitMin: job.waitMin };
    },
    savedSince: (kind, entityId, time) =>
      jobsFor(app, kind, entityId).some(({ status, doneAt = '' }) => status === 'done' && Date.parse(doneAt) >= time),
  };
}

const writers: Record<JobKind, (app: App, job: WritingJob) => Promise<{ ok: boolean; error?: string }>> = {
  account_summary: (app, { entityId, label }) => app.api(internalSummary, { companyId: entityId, name: label }),
  deal_report: (app, { entityId }) => app.api(dealReport, { oppId: entityId, force: true }),
};

/** Has the app's own AI write a job that still waits. */
async function _cfRunNow(app: App, id: string): Promise<WritingJob | null> {
  const job = app.store.get('claude_job', id);
  if (job?.status !== 'waiting') return job;
  await app.store.patch('claude_job', id, { status: 'running' }, system);
  const written = await withCallerMark('', () => writers[job.kind](app, job)).catch((error: unknown) => ({
    ok: false,
    error: reasonOf(error),
  }));
  const meanwhile = app.store.get('claude_job', id);
  if (meanwhile?.status === 'done') return meanwhile;
  const outcome: Partial<WritingJob> = written.ok
    ? { status: 'fellback', doneBy: 'zovira' }
    : { status: 'failed', error: (written.error || notWritten).slice(0, 300) };
  return app.store.patch('claude_job', id, { ...outcome, doneAt: timeNow(app) }, system);
}

const isDue = (job: WritingJob, app: App): boolean => job.status === 'waiting' && Date.parse(job.dueAt) <= app.now();

export async function _cfSweep(app: App): Promise<void> {
  // Behind the App Lock no AI can be asked, and what is due would fail for good.
  if (app.config.isLocked()) return;
  for (const job of app.store.getAll('claude_job')) {
    if (isDue(job, app)) await _cfRunNow(app, job.id);
    else if (!isPending(job) && app.now() - Date.parse(job.doneAt ?? job.createdAt ?? '') > keptMs)
      await app.store.remove('claude_job', job.id, system);
  }
}

/** What was being written when the server stopped waits again. */
export async function resumeJobs({ store }: App): Promise<void> {
  for (const { id, status } of store.getAll('claude_job'))
    if (status === 'running') await store.patch('claude_job', id, { status: 'waiting' }, system);
}

function stateOf(app: App, job: WritingJob | null): JobState | ReturnType<typeof refuse> {
  if (!job) return refuse(404, 'There is no such writing job.');
  if (job.status === 'waiting') return { ok: true, ...job, secondsLeft: secondsLeft(job, app.now()) };
  const isWritten = job.kind === 'account_summary' && (job.status === 'done' || job.status === 'fellback');
  return { ok: true, ...job, ...(isWritten && { summary: app.store.get('company', job.entityId)?.internalSummary }) };
}

/** Gives the name of the record; nothing where there is none. */
async function keepWork(app: App, { kind, id, text }: AiWork): Promise<string | undefined> {
  if (kind === 'email_summary') return app.use(mailSummaries).keep(id, text);
  const { entityType } = KINDS[kind];
  const record = app.store.get(entityType, id);
  if (!record) return undefined;
  if (kind === 'deal_report') await app.use(dealReports).keep(id, text);
  else await app.store.patch('company', id, { internalSummary: { text: withoutMarks(text), generatedAt: timeNow(app) } }, system);
  return displayName(entityType, record) || id;
}

const which = { id: z.string() };
const work = {
  kind: z.enum(['account_summary', 'deal_report', 'email_summary']),
  id: z.string().trim(),
  text: z.string().trim().min(1).max(100_000),
};

export const answerWritingJobs: Answered[] = [
  answer(firstSetting, {}, (_, app) => ({ ok: true, ...settingOf(app.loadConfig()) })),
  answer(saveFirstSetting, { on: z.boolean().optional(), waitMin: z.coerce.number().optional().catch(0) }, async (sent, app) => {
    const config = await app.saveConfig(({ claudeFirst }) => ({ claudeFirst: settingOf({ claudeFirst: { ...claudeFirst, ...sent } }) }));
    return { ok: true, ...settingOf(config) };
  }),
  answer(jobState, which, ({ id }, app) => {
    const job = app.store.get('claude_job', id);
    if (job && isDue(job, app)) app.after('a writing job that is due', 0, () => _cfRunNow(app, id));
    return stateOf(app, job);
  }),
  answer(writeJobNow, which, async ({ id }, app) => stateOf(app, await _cfRunNow(app, id))),
  answer(writingJobList, {}, async (_, app) => {
    const isKept = await keptFromOutside(app);
    return { ok: true, jobs: app.store.getAll('claude_job').filter((job) => isPending(job) && !isKept({ id: job.entityId })) };
  }),
  answer(openAssistant, { id: z.string().optional() }, async ({ id = '' }, app) => {
    const programs = app.use(systemPrograms);
    const link = `claude://claude.ai/new?q=${encodeURIComponent(promptFor(app.store.get('claude_job', id)))}`;
    const { program, args } =
      programs.platform === 'win32'
        ? { program: 'rundll32', args: ['url.dll,FileProtocolHandler', link] }
        : openCmd(link, programs.platform)!;
    const ran = await programs.run(program, args);
    return ran.ok ? { ok: true } : { ok: false, error: 'Claude Desktop could not be opened. Is it installed?' };
  }),
  answer(saveAiWork, work, async (sent, app) => {
    const { kind, id } = sent;
    const entityType = kind === 'email_summary' ? 'email' : KINDS[kind].entityType;
    const isKept = await keptFromOutside(app);
    const name = isKept(app.store.get(entityType, id) ?? { id }) ? undefined : await keepWork(app, sent);
    if (name === undefined) return refuse(404, `no record with id ${id} that takes a ${kind}. Find it with search_records.`);
    for (const job of jobsFor(app, kind, id).filter(isPending))
      await app.store.patch('claude_job', job.id, { status: 'done', doneAt: timeNow(app) }, system);
    app.use(aiAudit).logAiAction({ chatType: outsideMark, actionType: kind, entityType, entityId: id, entityLabel: name });
    return { ok: true, name };
  }),
];
