/** Update and Rebuild: what is little is read while the caller waits, the rest in the background. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { ai } from '#ai/models/server/door.ts';
import { noAiYet } from '#ai/models/shared/ready.ts';
import { briefIdOf, briefStatus, refreshBrief, type BriefJob, type BriefRefreshed } from '../../shared/account-brief.ts';
import type { BriefItem } from '../door.ts';
import { _briefStampRun } from './builder.ts';
import { batches, folding, isFolded } from './fold.ts';
import { allItems } from './items.ts';

/** The job of each brief; one that ended can still be asked about. */
export const _briefJobs: Service<Map<string, BriefJob>> = service('the jobs of briefs');

/** So many items are read in one run, the newest: the others wait for the next Update. */
const most = { update: 80, full: 240 };

function typeOf({ store }: App, recordId: string, given: string): string {
  return accountWith(store, recordId)?.type ?? (isTableName(given) && store.get(given, recordId) ? given : '');
}

interface Work {
  recordId: string;
  type: string;
  items: readonly BriefItem[];
  full: boolean;
  remaining: number;
}

async function inBackground(app: App, { recordId, type, items, full, remaining }: Work, job: BriefJob): Promise<void> {
  const folds = app.use(folding);
  try {
    await folds.fold(recordId, items, { type, full, read: (count) => (job.done = count) });
    await folds.inTurn(recordId, () => _briefStampRun(app, recordId, full));
    Object.assign(job, { done: job.total, remaining });
  } catch (error) {
    job.error = reasonOf(error);
  } finally {
    job.running = false;
    folds.release(recordId);
  }
}

async function refresh(app: App, recordId: string, full: boolean, given: string): Promise<BriefRefreshed | Reply> {
  const [jobs, folds] = [app.use(_briefJobs), app.use(folding)];
  const underWay = (): BriefRefreshed | undefined => {
    const job = jobs.get(recordId);
    return job?.running ? { ok: true, started: true, total: job.total } : undefined;
  };
  const before = underWay();
  if (before) return before;
  const type = typeOf(app, recordId, given);
  if (!type) return refuse(404, 'That record is not on file any more.');
  if (!app.use(ai)._aiReady()) return refuse(409, noAiYet.error);

  const brief = app.store.get('account_brief', briefIdOf(recordId));
  const items = await allItems(app, type, recordId);
  // Another window may have pressed it meanwhile.
  const meanwhile = underWay();
  if (meanwhile) return meanwhile;
  if (!items.length)
    return { ok: true, brief: null, note: 'Nothing to build from yet: there is no note, mail, call or document on this record.' };
  const fresh = full || !brief ? items : items.filter((item) => !isFolded(brief, item));
  const read = fresh.slice(-(full ? most.full : most.update));
  const work = { recordId, type, items: read, full, remaining: fresh.length - read.length };
  if (full || batches(read).length > 1) {
    const job: BriefJob = { running: true, done: 0, total: read.length };
    jobs.set(recordId, job);
    folds.hold(recordId);
    app.after('an account brief', 0, () => inBackground(app, work, job));
    return { ok: true, started: true, total: read.length };
  }
  try {
    const { folded } = await folds.fold(recordId, read, { type });
    await folds.inTurn(recordId, () => _briefStampRun(app, recordId, false));
    const now = app.store.get('account_brief', briefIdOf(recordId));
    return now ? { ok: true, brief: now, folded, remaining: work.remaining } : { ok: true, brief: null };
  } catch (error) {
    return refuse(502, reasonOf(error));
  }
}

export const answerRefresh: Answered[] = [
  answer(
    refreshBrief,
    { companyId: z.string().min(1), full: z.boolean().optional(), entityType: z.string().optional() },
    ({ companyId, full = false, entityType = '' }, app) => refresh(app, companyId, full, entityType),
  ),
  answer(briefStatus, { companyId: z.string().min(1) }, ({ companyId }, { use }) => {
    return { ok: true, job: use(_briefJobs).get(companyId) ?? null };
  }),
];
