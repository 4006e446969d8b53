/** Rewrites the subject and opening of a template that does badly: as an A/B test on a live step, else as a swap. */
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { counted } from '#core/shared/counted.ts';
import { newId } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { Followup } from '#mail/templates/shared/template.ts';
import { abTests, eventMail } from '#outreach/sequences/server/door.ts';
import { emailAnalytics } from '#outreach/sequences/shared/ab-test.ts';
import type { Sequence } from '#outreach/sequences/shared/sequence.ts';
import { DAY } from '../../shared/days.ts';
import { isProposal, type Copy, type Outcome, type Proposal } from '../../shared/proposal.ts';
import type { ActionEnv, Job, JobContext } from '../door.ts';
import { bestWindow, flag, openingOf, replaceOpening, traitsFrom, type Factor, type Rates } from './tune-rules.ts';

const kind = 'qvl.tune';
const MAX_PER_RUN = 2;

declare module '#mail/templates/shared/template.ts' {
  interface Followup {
    /** The template that this one is a rewrite of, and the rewrite of this one. */
    tunedFrom?: string;
    tunedTo?: string;
    tunedAt?: string;
    tunedBy?: string;
  }
}

interface Analytics {
  ok: true;
  totals?: Rates;
  factors?: Factor[];
  hours?: (Rates & { hour: number })[];
  dows?: (Rates & { dow: number })[];
  sequences?: { seqId: string; steps: (Rates & { step: number | string; matureN: number })[] }[];
  templatePerformance?: (Rates & { label: string })[];
}
const analytics: Route<{ days: number }, Analytics> = route('GET', emailAnalytics.path);

interface Rewrite extends Copy {
  followupId: string;
  stepNum?: number | undefined;
}
interface Tuning extends Rewrite {
  mode: 'test' | 'swap';
  seqId?: string | undefined;
  siblings: Rewrite[];
}
interface Weak {
  template: Followup;
  stepNum?: number;
  reasons: string[];
}
const stampOf = ({ template }: Weak): string => `tune:${template.id}`;

function eventPassed({ use }: App, sequence: Sequence, now: number): boolean {
  const event = use(eventMail).eventOf(sequence);
  const ends = Date.parse(firstText(event?.record ?? {}, 'endsAt', 'endAt')) || event?.date?.getTime();
  return ends !== undefined && ends < now - DAY;
}

/** The weak steps of each sequence together, then the weak templates that no sequence uses. */
function weakOnes({ app, now }: JobContext, { totals, factors = [], sequences = [], templatePerformance = [] }: Analytics) {
  const { store } = app;
  const { hurts } = traitsFrom(factors);
  function judged(template: Followup | null | undefined, rates: Rates): Weak[] {
    const reasons = totals && template && !template.archived && !template.tunedTo ? flag(rates, template.subject ?? '', totals, hurts) : [];
    return template && reasons.length ? [{ template, reasons }] : [];
  }
  const ofSequences = sequences.flatMap(({ seqId, steps }) => {
    const sequence = store.get('sequence', seqId);
    if (!sequence || sequence.archived || eventPassed(app, sequence, now)) return [];
    const weak = (sequence.steps ?? []).flatMap(({ stepNum, followupId = '', ab, tunedAt }) => {
      const rates = steps.find(({ step }) => Number(step) === stepNum);
      // Opens arrive for days after a send; and the numbers of a step that was tuned are those of its old words.
      if (!rates || rates.matureN < rates.n / 2 || ab?.status === 'running' || tunedAt) return [];
      return judged(store.get('followup', followupId), rates).map((one) => ({ ...one, stepNum }));
    });
    return { sequence, weak };
  });
  const inUse = new Set(store.getAll('sequence').flatMap(({ steps = [] }) => steps.map(({ followupId }) => followupId)));
  const loose = store.getAll('followup').filter(({ id }) => !inUse.has(id));
  const ofTemplates = templatePerformance.map((rates) => ({
    sequence: undefined,
    weak: judged(
      loose.find(({ name }) => name === rates.label),
      rates,
    ),
  }));
  return [...ofSequences, ...ofTemplates].filter(({ weak }) => weak.length);
}

/** Those whose rewrite was never proposed: who declined one step's may want that of the next. */
async function notAsked({ app, queue }: JobContext, weak: readonly Weak[], entityId: string): Promise<Weak[]> {
  const earlier = (await app.store.find('automation_pending', { entityId, kind })).filter(isProposal);
  const asked = new Set(
    earlier.flatMap(({ action }) => {
      const { followupId, siblings = [] } = (action ?? {}) as Partial<Tuning>;
      return [followupId, ...siblings.map((one) => one.followupId)];
    }),
  );
  const fresh: Weak[] = [];
  for (const one of weak) if (!asked.has(one.template.id) && !(await queue.seen(stampOf(one)))) fresh.push(one);
  return fresh;
}

const copyOf = ({ subject = '', body = '' }: Followup): Copy => ({ subject, opening: openingOf(body) });

/** Words that the user has changed since are theirs, and a step may send another template, or test one, by now. */
function wasChanged(
  { store }: App,
  { seqId, stepNum, followupId }: Rewrite & Pick<Tuning, 'seqId'>,
  preview: Proposal['preview'],
  at: number,
): boolean {
  const template = store.get('followup', followupId);
  const before = preview?.kind === 'tune' ? preview.rewrites[at]?.before : undefined;
  if (!template || template.archived || (before && JSON.stringify(copyOf(template)) !== JSON.stringify(before))) return true;
  const step = store.get('sequence', seqId ?? '')?.steps?.find((one) => one.stepNum === stepNum && one.followupId === followupId);
  return Boolean(seqId) && (!step || step.ab?.status === 'running');
}

async function rewrite(ctx: JobContext, { template, stepNum, reasons }: Weak, factors: readonly Factor[]): Promise<Rewrite> {
  const { hurts, helps } = traitsFrom(factors);
  const before = copyOf(template);
  const system = `You rewrite the subject and the opening paragraph of a sales email that does badly. Keep its purpose, its facts and every {{token}}; invent nothing. The subject has under 60 characters, the opening at most two sentences.
Answer with one JSON object: {"subject", "opening"}.`;
  const advice = [
    ...hurts.map(({ word }) => `Avoid a subject that ${word}.`),
    ...helps.map(({ word }) => `A subject that ${word} does well here.`),
  ];
  const read = await ctx.json({
    task: 'draft',
    system,
    prompt: [`Subject: ${before.subject}`, `Opening: ${before.opening}`, ...reasons, ...advice].join('\n'),
  });
  const subject = firstText(read ?? {}, 'subject');
  if (!subject) throw new Error('the rewrite came back empty');
  return { followupId: template.id, stepNum, subject, opening: before.opening && firstText(read ?? {}, 'opening') };
}

async function variantOf({ app, db }: ActionEnv, { followupId, subject, opening }: Rewrite): Promise<Followup> {
  const source = db.get('followup', followupId);
  if (!source) throw new Error(`template ${followupId} is gone`);
  const now = new Date(app.now());
  const tunedAt = now.toISOString();
  const { tunedTo: _to, createdAt: _at, ...kept } = source;
  const variant = await db.put('followup', {
    ...kept,
    id: newId('Fu-'),
    name: `${source.name || 'Template'} · tuned ${nearDay(now, now)}`,
    subject: subject || source.subject,
    body: replaceOpening(source.body ?? '', opening),
    ...(source.htmlBody && { htmlBody: replaceOpening(source.htmlBody, opening) }),
    // The builder would write the old opening back from its blocks.
    ...(opening && source.blocks && { blocks: null }),
    tunedFrom: source.id,
    tunedAt,
    tunedBy: 'qvl',
    archived: false,
  });
  await db.patch('followup', source.id, { tunedTo: variant.id, tunedAt });
  return variant;
}

async function swap(tuning: Tuning, env: ActionEnv): Promise<Outcome> {
  const main = await variantOf(env, tuning);
  const saved = new Map([[tuning.stepNum, main]]);
  for (const sibling of tuning.siblings) {
    const variant = await variantOf(env, sibling).catch(() => null);
    if (variant) saved.set(sibling.stepNum, variant);
  }
  let note = `variant "${main.name}" saved${saved.size > 1 ? ` with ${saved.size - 1} more for the rest of the sequence` : ''}`;
  if (tuning.seqId) {
    const { name = '', steps = [] } = env.db.get('sequence', tuning.seqId) ?? {};
    const moved = steps.filter(({ stepNum }) => saved.has(stepNum));
    for (const step of moved)
      Object.assign(step, { tunedFrom: step.followupId, followupId: saved.get(step.stepNum)?.id, tunedAt: main.tunedAt });
    if (moved.length) await env.db.patch('sequence', tuning.seqId, { steps });
    if (!moved.length) note += ' (the step was not found; the sequence is unchanged)';
    else if (moved.length === 1) note += `; step ${moved[0]?.stepNum} of "${name}" uses it for new enrollments`;
    else note += `; ${moved.length} steps of "${name}" use them for new enrollments`;
  }
  return { ok: true, note, variantId: main.id, variantIds: [...saved.values()].map(({ id }) => id) };
}

async function startTests(tuning: Tuning, seqId: string, env: ActionEnv): Promise<Outcome> {
  const tests: { stepNum: number; abId: string; variantId: string; seqName: string }[] = [];
  const [skipped, variantIds]: [string[], string[]] = [[], []];
  for (const one of [tuning, ...tuning.siblings]) {
    const [stepNum, { id: variantId }] = [Number(one.stepNum), await variantOf(env, one)];
    variantIds.push(variantId);
    try {
      const { ab, seqName } = await env.app.use(abTests).startTest({ seqId, stepNum, challengers: [variantId], metric: 'open', by: 'qvl' });
      tests.push({ stepNum, abId: ab.id, variantId, seqName });
    } catch (failure) {
      skipped.push(`step ${stepNum}: ${reasonOf(failure)}`);
    }
  }
  if (!tests[0]) throw new Error(`no test started${skipped.length ? ` (${skipped.join('; ')})` : ''}`);
  const started = `${tests.length > 1 ? 'A/B tests started on steps' : 'A/B test started on step'} ${tests.map(({ stepNum }) => stepNum).join(', ')}`;
  const note = [`${started} of "${tests[0].seqName}": A keeps sending, B is the rewrite, each person gets one arm`, ...skipped].join('; ');
  return { ok: true, note, tests, variantIds };
}

export const tune: Job = {
  name: 'tune',
  kind,
  async *propose(ctx) {
    const { app, queue } = ctx;
    const read = app.answers(analytics) ? await ctx.attempt('tune: analytics', () => queue.self(analytics, { days: 365 })) : undefined;
    if (!read?.totals) return;
    ctx.looked(read.totals.n, counted(read.totals.n, 'tracked send'));
    const window = bestWindow(read.hours ?? [], read.dows ?? []);
    let tried = 0;
    for (const { sequence, weak: all } of weakOnes(ctx, read)) {
      const entityId = (sequence ?? all[0]!.template).id;
      const weak = await notAsked(ctx, all, entityId);
      if (!weak[0] || (await ctx.waits(kind, entityId))) continue;
      const { template, stepNum, reasons } = weak[0];
      if (++tried > MAX_PER_RUN) return;
      const [main, ...siblings] =
        (await ctx.attempt(`tune ${template.id}`, () => Promise.all(weak.map((one) => rewrite(ctx, one, read.factors ?? []))))) ?? [];
      if (!main) continue;
      const test =
        sequence !== undefined && (await app.store.find('scheduled_email', { sequenceId: sequence.id, status: 'pending' })).length > 0;
      const tuning: Tuning = { ...main, mode: test ? 'test' : 'swap', seqId: sequence?.id, siblings };
      const rewrites = [main, ...siblings].map(({ subject, opening }, at) => ({
        stepNum: weak[at]?.stepNum,
        before: copyOf(weak[at]!.template),
        after: { subject, opening },
      }));
      yield {
        kind,
        stamp: stampOf(weak[0]),
        entityType: sequence ? 'sequence' : 'followup',
        entityId,
        who: (sequence ?? template).name ?? '',
        title: `${test ? 'Test a rewrite of' : 'Rewrite'} ${sequence ? `step ${stepNum} of "${sequence.name}"` : `"${template.name}"`}`,
        why: [...reasons, ...(window ? [`Your mail is opened most ${window}`] : [])],
        preview: { kind: 'tune', test, rewrites },
        action: { type: 'tune', ...tuning },
      };
    }
  },

  isOver: ({ action, preview }, { app }) => wasChanged(app, action as unknown as Tuning, preview, 0),

  actionType: 'tune',
  execute(action, { preview }, env) {
    const asked = action as unknown as Tuning;
    const { seqId } = asked;
    const siblings = asked.siblings.filter((one, at) => !wasChanged(env.app, { ...one, seqId }, preview, at + 1));
    const tuning = { ...asked, siblings };
    return tuning.mode === 'test' && tuning.seqId ? startTests(tuning, tuning.seqId, env) : swap(tuning, env);
  },
};
