import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { orRefusal } from '#core/server/or-refusal.ts';
import { refuse } from '#core/server/reply.ts';
import { route, type Method } from '#core/shared/route.ts';
import type { Mention } from '#book/notes/shared/note.ts';
import { correctMeeting, decideMeeting, meetingOnDay, mergeMeetings, noteOnMeeting, sweepMeetings } from '../../shared/log.ts';
import { correct } from './correct.ts';
import { meetingOf } from './meetings-between.ts';
import { logOf } from './service.ts';

const noted =
  ({ log }: App, path: string) =>
  (sentence: string): void =>
    log(`[meetings] ${path}: ${sentence}`);

const others: readonly Method[] = ['GET', 'PUT', 'DELETE'];
const postOnly = [noteOnMeeting, mergeMeetings].flatMap(({ path }) =>
  others.map((method) => answer(route<object, never>(method, path), {}, () => refuse(405, 'POST'))),
);

const ok = { ok: true } as const;
const mention = z.looseObject({
  id: z.string(),
  type: z.string().optional(),
  label: z.string().optional(),
}) as unknown as z.ZodType<Mention>;

export const logRoutes: Answered[] = [
  answer(decideMeeting, { activityId: z.string(), outcome: z.string() }, ({ activityId, outcome }, app) =>
    orRefusal(async () => ({ ...ok, activity: await app.use(logOf).decide(activityId, outcome) }), noted(app, decideMeeting.path)),
  ),
  answer(sweepMeetings, {}, (_, app) => orRefusal(() => app.use(logOf).sweep(), noted(app, sweepMeetings.path))),
  answer(meetingOnDay, { companyId: z.string(), day: z.iso.date() }, async ({ companyId, day }, app) => {
    const { id, subject, transcriptId } = (await meetingOf(app, companyId, day)) ?? {};
    return { ...ok, ...(id && { meeting: { id, subject, transcriptId } }) };
  }),
  answer(noteOnMeeting, { activityId: z.string(), text: z.string(), mentions: z.array(mention).optional() }, (sent, app) =>
    orRefusal(async () => ({ ...ok, ...(await app.use(logOf).addNote(sent)) })),
  ),
  answer(mergeMeetings, { from: z.string(), into: z.string() }, ({ from, into }, app) =>
    orRefusal(async () => ({ ...ok, ...(await app.use(logOf).merge(from, into)) })),
  ),
  answer(correctMeeting, { activityId: z.string(), date: z.iso.date().optional(), companyId: z.string().optional() }, (sent, app) =>
    orRefusal(async () => ({ ...ok, ...(await correct(app, sent)) })),
  ),
  ...postOnly,
];
