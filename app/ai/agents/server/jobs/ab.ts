/** Proposes the call of an A/B test, once its numbers tell the arms apart or never will. */
import { counted } from '#core/shared/counted.ts';
import type { App } from '#core/server/app.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { abTests } from '#outreach/sequences/server/door.ts';
import { emailAnalytics, type TestSummary, type Verdict } from '#outreach/sequences/shared/ab-test.ts';
import type { ProposedAction, Wish } from '../../shared/proposal.ts';
import type { Job } from '../door.ts';

const kind = 'qvl.ab';
const metricWords: { readonly [metric: string]: string } = { click: 'clicks', reply: 'replies' };

function wishFor({ id, seqId, seqName, step, metric, startedAt, total, arms }: TestSummary, verdict: Verdict): Wish {
  const hasWinner = verdict.kind === 'winner';
  const winner = (hasWinner && verdict.leader) || 'A';
  const subject = arms.find(({ key }) => key === winner)?.subject.slice(0, 70);
  const shown = arms.map(({ key, subject: line, name, n, openRate, clickRate, replyRate }) => ({
    key,
    subject: line,
    name,
    n,
    openRate,
    clickRate,
    replyRate,
  }));
  return {
    kind,
    // A declined call is raised again once the test has grown by a hundred sends.
    stamp: `ab:${id}:${verdict.kind}:${Math.floor(total / 100)}`,
    entityType: 'sequence',
    entityId: seqId,
    who: seqName,
    title: `Step ${step} of "${seqName}": call the test — ${hasWinner ? `${winner} wins on ${metricWords[metric] ?? 'opens'}` : 'no real difference, keep A'}`,
    why: [
      verdict.text,
      hasWinner
        ? `Confidence ${verdict.confidence}% that the difference is real (two-proportion test), ${arms.map(({ key, n }) => `${key}: ${n} sends`).join(', ')}`
        : `After ${total} tracked sends the arms are within noise of each other; a longer test would cost sends without changing the answer.`,
      `Everything from now on goes to ${winner}${subject ? ` — “${subject}”` : ''}; people already in the sequence keep what they got.`,
    ],
    preview: { kind: 'abcall', seq: seqName, step, metric, winner, verdict: verdict.text, startedAt, arms: shown },
    action: { type: 'ab_call', seqId, stepNum: step, abId: id, winner, note: verdict.text },
    payload: { total, lift: verdict.lift, confidence: verdict.confidence },
  };
}

/** Why a test can't be called any more; empty while it can. */
function whyOver({ store }: Pick<App, 'store'>, action: ProposedAction): string {
  const steps = store.get('sequence', firstText(action, 'seqId'))?.steps;
  const test = steps?.find(({ stepNum }) => stepNum === Number(action['stepNum']))?.ab;
  if (!test) return 'the test is gone';
  if (test.id !== action['abId']) return 'a different test is on this step now';
  return test.status === 'running' ? '' : `this test was already ${test.status}`;
}

export const ab: Job = {
  name: 'ab',
  kind,
  async *propose({ app, queue, attempt, looked, waits }) {
    const analytics = app.answers(emailAnalytics)
      ? await attempt('ab: analytics', () => queue.self(emailAnalytics, { days: 365 }))
      : undefined;
    const running = analytics?.abTests.filter(({ status }) => status === 'running') ?? [];
    looked(running.length, counted(running.length, 'running test'));
    for (const test of running) {
      if (test.verdict?.kind !== 'winner' && test.verdict?.kind !== 'no_difference') continue;
      const wish = wishFor(test, test.verdict);
      if (!(await queue.seen(wish.stamp ?? '')) && !(await waits(kind, test.seqId))) yield wish;
    }
  },

  isOver: ({ action }, { app }) => (action ? whyOver(app, action) : false),

  actionType: 'ab_call',
  async execute(action, _, { app }) {
    const [seqId, stepNum, winner] = [firstText(action, 'seqId'), Number(action['stepNum']), firstText(action, 'winner')];
    const over = whyOver(app, action);
    if (over) throw new Error(over);
    const { seqName, followupId } = await app.use(abTests).callTest({ seqId, stepNum, winner, by: 'qvl', note: firstText(action, 'note') });
    return { ok: true, note: `step ${stepNum} of "${seqName}" now sends ${winner} to everyone from here on`, followupId };
  },
};
