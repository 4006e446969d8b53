import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { timeOf, wasSent, wentOut, type EmailSend } from '#mail/mailbox/shared/message.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';
import { genuineOpens } from '#outreach/tracking/shared/scanner-clicks.ts';
import { callAbTest, startAbTest, stopAbTest, summarize, type JudgedSend, type TestedStep } from '../shared/ab-test.ts';
import { dayMs, minuteMs } from '../shared/schedule.ts';
import { activeStatuses, type ScheduledEmail } from '../shared/scheduled-email.ts';
import type { AbTest, Sequence, Step } from '../shared/sequence.ts';
import { abTests, sendQueue, type AbTests } from './door.ts';

const armKeys = 'ABCD';

/** A row's arm under its step's running test: the one that its person had before, else the one that fewest have. */
export async function armFor({ store }: App, row: ScheduledEmail): Promise<Partial<ScheduledEmail> | null> {
  const test = store.get('sequence', row.sequenceId ?? '')?.steps?.find(({ stepNum }) => stepNum === row.stepNum)?.ab;
  if (test?.status !== 'running' || row.ab === test.id || !test.arms.some(({ followupId }) => followupId === row.followupId)) return null;
  // A subject of the user's own was written for this template, and would test nothing.
  if (row.subjectOverride) return null;
  const given = await store.find('scheduled_email', { ab: test.id });
  const theirs = given.find(({ contactId }) => contactId === row.contactId)?.arm;
  const people = (key: string): number => new Set(given.filter(({ arm }) => arm === key).map(({ contactId }) => contactId)).size;
  // A template may be deleted while it is tested.
  const arms = test.arms.filter((arm) => store.get('followup', arm.followupId));
  const arm = arms.find(({ key }) => key === theirs) ?? arms.toSorted((a, b) => people(a.key) - people(b.key))[0];
  if (!arm) return null;
  const { key, followupId } = arm;
  return { ab: test.id, arm: key, followupId, followupName: store.get('followup', followupId)?.name ?? '' };
}

async function judged({ store }: App, send: EmailSend): Promise<JudgedSend> {
  const [at, address] = [Date.parse(timeOf(send)), send.contactEmail ?? ''];
  const timesOf = (mails: readonly EmailSend[]): number[] => mails.map((mail) => Date.parse(timeOf(mail)));
  const later = timesOf(await store.find('email_send', { contactEmail: address, status: 'sent' })).filter((time) => time > at);
  const until = Math.min(at + 30 * dayMs, ...later);
  const answers = timesOf((await store.find('email', { addr: address })).filter((mail) => !wasSent(mail) && isWritten(mail)));
  const track = store.get('email_track', send.trackId ?? '');
  const clicked = Number(track?.clickCount) > 0 && !track?.clickSuspect;
  return {
    ab: send.ab,
    arm: send.arm,
    at,
    opened: genuineOpens(track) > 0,
    clicked,
    replied: answers.some((time) => time > at + minuteMs && time < until),
  };
}

export function makeAbTests(app: App): AbTests {
  const { store } = app;
  const now = (): string => new Date(app.now()).toISOString();
  const stepOf = (sequence: Sequence | null, number: number): Step | undefined =>
    sequence?.steps?.find(({ stepNum }) => stepNum === number);

  function sequenceOf(seqId: string): Sequence {
    const sequence = store.get('sequence', seqId);
    if (!sequence) throw new Refusal(`sequence ${seqId} is gone`);
    return sequence;
  }

  async function save({ id, name = '', steps = [] }: Sequence, step: Step & { ab: AbTest }): Promise<TestedStep> {
    await store.patch('sequence', id, { steps: steps.map((one) => (one.stepNum === step.stepNum ? step : one)) });
    return { ab: step.ab, seqName: name, stepNum: step.stepNum, followupId: step.followupId ?? '' };
  }

  /** Ends a test: those who still wait for the step get the template that it sends from now on. */
  async function end(sequence: Sequence, step: Step & { ab: AbTest; followupId: string }): Promise<TestedStep> {
    const saved = await save(sequence, step);
    const { followupId, stepNum, ab } = step;
    const followupName = store.get('followup', followupId)?.name ?? '';
    for (const row of await store.find('scheduled_email', { sequenceId: sequence.id, stepNum })) {
      await pause();
      if (row.followupId !== followupId && ab.arms.some((arm) => arm.followupId === row.followupId))
        await app.use(sendQueue).change(row.id, activeStatuses, { followupId, followupName, ab: undefined, arm: undefined });
    }
    return saved;
  }

  return {
    async startTest({ seqId, stepNum, challengers, metric, replace, by = 'you' }) {
      const sequence = sequenceOf(seqId);
      const step = stepOf(sequence, stepNum);
      if (!step) throw new Refusal(`step ${stepNum} is not in "${sequence.name}"`);
      if (step.channel === 'text' || step.channel === 'linkedin') throw new Refusal(`step ${stepNum} is not an email step`);
      if (!step.followupId) throw new Refusal(`step ${stepNum} has no template to test against`);
      if (step.ab?.status === 'running' && !replace) throw new Refusal(`step ${stepNum} already has a test running`);
      const others = [...new Set([challengers].flat())].filter((id) => id && id !== step.followupId);
      if (!others.length) throw new Refusal('nothing to test against');
      const gone = others.find((id) => !store.get('followup', id));
      if (gone) throw new Refusal(`template ${gone} is gone`);
      const arms = [step.followupId, ...others].slice(0, armKeys.length).map((followupId, at) => ({ key: armKeys[at]!, followupId }));
      const judgedBy = metric === 'click' || metric === 'reply' ? metric : 'open';
      return save(sequence, { ...step, ab: { id: newId('ab_'), metric: judgedBy, startedAt: now(), status: 'running', arms, by } });
    },

    async callTest({ seqId, stepNum, winner, note, by = 'you' }) {
      const sequence = sequenceOf(seqId);
      const step = stepOf(sequence, stepNum);
      if (!step?.ab) throw new Refusal(`step ${stepNum} has no test`);
      const arm = step.ab.arms.find(({ key }) => key === winner.toUpperCase());
      if (!arm) throw new Refusal(`no arm ${winner}`);
      if (!store.get('followup', arm.followupId)) throw new Refusal(`template ${arm.followupId} is gone`);
      const loser = step.ab.arms.filter((other) => other !== arm).map(({ followupId }) => followupId);
      const ab: AbTest = {
        ...step.ab,
        status: 'called',
        winner: arm.key,
        calledAt: now(),
        calledBy: by,
        loser,
        ...(note && { note: note.slice(0, 300) }),
      };
      return end(sequence, { ...step, ab, followupId: arm.followupId, tunedFrom: step.followupId ?? '', tunedAt: now() });
    },

    async stopTest({ seqId, stepNum, by = 'you' }) {
      const sequence = store.get('sequence', seqId);
      const step = stepOf(sequence, stepNum);
      if (!sequence || !step?.ab) throw new Refusal(`step ${stepNum} has no test`);
      const { winner: _winner, loser: _loser, ...test } = step.ab;
      return end(sequence, {
        ...step,
        ab: { ...test, status: 'stopped', calledAt: now(), calledBy: by },
        followupId: test.arms[0]?.followupId ?? '',
      });
    },

    async list(days) {
      const sequences = await store.find('sequence');
      const tests = sequences.flatMap(({ steps = [] }) => steps.flatMap(({ ab }) => (ab?.id ? ab : [])));
      const byReplies = new Set(tests.flatMap(({ id, metric }) => (metric === 'reply' ? id : [])));
      // Nobody hears whether a mail without tracking was opened.
      const counts = ({ ab = '', trackId }: EmailSend): boolean => Boolean(trackId) || byReplies.has(ab);
      const since = new Date(app.now() - days * dayMs).toISOString();
      const went: EmailSend[] = [];
      await eachInSteps(
        await store.findAny('email_send', { ab: tests.map(({ id }) => id) }),
        (send) => void (wentOut(send) && counts(send) && timeOf(send) >= since && went.push(send)),
      );
      const sends: JudgedSend[] = [];
      for (const send of went) sends.push(await judged(app, send));
      return summarize(sends, sequences, await store.find('followup'));
    },
  };
}

const step = { seqId: z.string(), stepNum: z.coerce.number() };
const text = z.string().optional();

export const abRoutes: Answered[] = [
  answer(
    startAbTest,
    { ...step, challengers: z.union([z.string(), z.array(z.string())]).default([]), metric: text, replace: z.boolean().optional() },
    async (sent, { use }) => ({
      ok: true,
      ...(await use(abTests).startTest(sent)),
    }),
  ),
  answer(callAbTest, { ...step, winner: z.string(), note: text }, async (sent, { use }) => ({
    ok: true,
    ...(await use(abTests).callTest(sent)),
  })),
  answer(stopAbTest, step, async (sent, { use }) => ({ ok: true, ...(await use(abTests).stopTest(sent)) })),
];
