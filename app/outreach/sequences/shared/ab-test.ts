/** What the sends of an A/B test say. */
import { route, type Route } from '#core/shared/route.ts';
import { dayMs } from './schedule.ts';
import type { AbMetric, AbTest, Sequence } from './sequence.ts';

const Z95 = 1.96;
/** The sends of each arm below which nothing is said, and from which no difference is one; the second settles an old test. */
const MIN_ARM = 30;
const SETTLED_ARM = 200;
const SETTLED_ARM_LATE = 60;
const SETTLED_DAYS = 30;

export interface Verdict {
  kind: 'too_early' | 'winner' | 'no_difference' | 'leader';
  text: string;
  leader?: string;
  lift?: number;
  z?: number;
  p?: number;
  /** In whole percent. */
  confidence?: number;
  /** Further sends of each arm; null without a lift. */
  moreNeeded?: number | null;
}

const erfcTerms = [
  -1.26551223, 1.00002368, 0.37409196, 0.09678418, -0.18628806, 0.27886807, -1.13520398, 1.48851587, -0.82215223, 0.17087277,
];

/** The complementary error function, to about one part in ten million. */
export function erfc(x: number): number {
  const t = 1 / (1 + 0.5 * Math.abs(x));
  const y = t * Math.exp(-x * x + erfcTerms.reduceRight((sum, term) => term + t * sum));
  return x >= 0 ? y : 2 - y;
}

export const percent = (rate: number): string => `${Math.round(rate * 100)}%`;

/** A two-proportion z test of the two best arms. */
export function judge(
  arms: readonly { key: string; n: number; hits: number }[],
  { startedAt = '', metricWord = 'open', nowMs = Date.now() }: { startedAt?: string; metricWord?: string; nowMs?: number } = {},
): Verdict {
  const live = arms.filter(({ n }) => n > 0).toSorted((a, b) => b.hits / b.n - a.hits / a.n);
  const [top, next] = live;
  const none = metricWord === 'reply' ? 'Nothing has been sent so far.' : 'No tracked mail has gone out so far.';
  if (!top || !next) return { kind: 'too_early', text: top ? 'Only one arm has sent so far.' : none };

  const minN = Math.min(...live.map(({ n }) => n));
  const lift = top.hits / top.n - next.hits / next.n;
  const pooled = (top.hits + next.hits) / (top.n + next.n);
  const variance = pooled * (1 - pooled);
  const z = lift / Math.sqrt(Math.max(1e-9, variance * (1 / top.n + 1 / next.n)));
  const p = Math.min(1, erfc(Math.abs(z) / Math.SQRT2));
  const confidence = Math.round((1 - p) * 100);
  const moreNeeded = lift > 0 ? Math.max(0, Math.ceil((2 * (Z95 + 0.84) ** 2 * variance) / lift ** 2) - minN) : null;
  const days = startedAt ? (nowMs - Date.parse(startedAt)) / dayMs : 0;
  const figures = { leader: top.key, lift, z, p, confidence, moreNeeded };
  const rates = `${percent(top.hits / top.n)} vs ${percent(next.hits / next.n)}`;
  const sends = `on ${top.n}/${next.n} sends`;

  if (minN < MIN_ARM)
    return { ...figures, kind: 'too_early', text: `Too early: ${minN} sends in the smaller arm; ${MIN_ARM} is the floor to say anything.` };
  if (z >= Z95)
    return {
      ...figures,
      kind: 'winner',
      moreNeeded: 0,
      text: `${top.key} wins: ${rates} ${metricWord} rate ${sends} (${confidence}% confidence).`,
    };
  if (minN >= SETTLED_ARM || (days >= SETTLED_DAYS && minN >= SETTLED_ARM_LATE)) {
    const over = days >= SETTLED_DAYS ? ` over ${Math.round(days)} days` : '';
    return { ...figures, kind: 'no_difference', text: `No real difference: ${rates} ${sends}${over}. Keep A and move on.` };
  }
  const more = moreNeeded ? `; about ${moreNeeded} more sends per arm would tell` : '';
  return { ...figures, kind: 'leader', text: `${top.key} leads ${rates} ${sends} -- ${confidence}% confidence, not yet a call${more}.` };
}

/** A send, with what came of it. */
export interface JudgedSend {
  ab?: string | undefined;
  arm?: string | undefined;
  at: number;
  opened: boolean;
  clicked: boolean;
  replied: boolean;
}
type Counts = Record<'n' | 'opens' | 'clicks' | 'replies' | 'openRate' | 'clickRate' | 'replyRate' | 'hits', number>;
export type ArmSummary = Counts & Record<'key' | 'followupId' | 'name' | 'subject', string> & { lastAt: number | null };
export interface TestSummary extends Pick<AbTest, 'id' | 'metric' | 'status' | 'startedAt' | 'by'> {
  seqId: string;
  seqName: string;
  step: number;
  calledAt: string;
  winner: string;
  arms: ArmSummary[];
  /** Only while it runs. */
  verdict: Verdict | null;
  total: number;
}

function countsOf(sends: readonly JudgedSend[], metric: AbMetric): Counts {
  const n = sends.length;
  const count = (outcome: 'opened' | 'clicked' | 'replied'): number => sends.filter((send) => send[outcome]).length;
  const [opens, clicks, replies] = [count('opened'), count('clicked'), count('replied')];
  const rates = { openRate: n && opens / n, clickRate: n && clicks / n, replyRate: n && replies / n };
  return { n, opens, clicks, replies, ...rates, hits: { open: opens, click: clicks, reply: replies }[metric] ?? opens };
}

/** Every test with its arms' figures: the running ones first, then the latest. */
export function summarize(
  sends: readonly JudgedSend[],
  sequences: readonly Sequence[],
  templates: readonly { id: string; name?: string | undefined; subject?: string | undefined }[],
): TestSummary[] {
  const byArm = Map.groupBy(sends, ({ ab, arm }) => `${ab} ${arm}`);
  const tests = sequences.flatMap(({ id: seqId, name: seqName = '', steps = [] }) =>
    steps.flatMap(({ stepNum: step, ab }): TestSummary | [] => {
      if (!ab?.id) return [];
      const { id, metric, status, startedAt = '', calledAt = '', winner = '', by = '' } = ab;
      const arms = ab.arms.map(({ key, followupId }) => {
        const { name = '', subject = '' } = templates.find((template) => template.id === followupId) ?? {};
        const sent = byArm.get(`${id} ${key}`) ?? [];
        return {
          key,
          followupId,
          name,
          subject,
          ...countsOf(sent, metric),
          lastAt: sent.reduce((last, { at }) => Math.max(last, at), 0) || null,
        };
      });
      const verdict = status === 'running' ? judge(arms, { startedAt, metricWord: metric }) : null;
      return {
        id,
        seqId,
        seqName,
        step,
        metric,
        status,
        startedAt,
        calledAt,
        winner,
        by,
        arms,
        verdict,
        total: arms.reduce((sum, { n }) => sum + n, 0),
      };
    }),
  );
  return tests.toSorted(
    (a, b) => Number(b.status === 'running') - Number(a.status === 'running') || b.startedAt.localeCompare(a.startedAt),
  );
}

export interface StepRef {
  seqId: string;
  stepNum: number;
}
export interface StartTest extends StepRef {
  challengers: string | string[];
  metric?: string | undefined;
  /** Also where a test is running. */
  replace?: boolean | undefined;
}
export interface CallTest extends StepRef {
  winner: string;
  note?: string | undefined;
}
/** The test as it stands now, and the template that its step sends. */
export interface TestedStep {
  ab: AbTest;
  seqName: string;
  stepNum: number;
  followupId: string;
}
export const startAbTest: Route<StartTest, { ok: true } & TestedStep> = route('POST', '/api/sequences/ab/start');
export const callAbTest: Route<CallTest, { ok: true } & TestedStep> = route('POST', '/api/sequences/ab/call');
export const stopAbTest: Route<StepRef, { ok: true } & TestedStep> = route('POST', '/api/sequences/ab/stop');
export const emailAnalytics: Route<{ days: number }, { ok: true; abTests: TestSummary[] }> = route('GET', '/api/email/analytics');
