import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { route, type Method } from '#core/shared/route.ts';
import type { Mention } from '#book/notes/shared/note.ts';
import { correctMeeting, decideMeeting, mergeMeetings, noteOnMeeting, sweepMeetings } from '../../shared/log.ts';
import { correct } from './correct.ts';
import { logOf } from './service.ts';

/** What fails goes back to the screen in its own words. */
async function orSentence<Answer extends object>(
  work: Promise<Answer>,
  failed?: (sentence: string) => void,
): Promise<(Answer & { ok: true }) | Reply> {
  try {
    return { ok: true, ...(await work) };
  } catch (error) {
    failed?.(reasonOf(error));
    return refuse(400, reasonOf(error));
  }
}
const noted =
  ({ log }: App, path: string) =>
  (sentence: string): void =>
    log(`[meetings] ${path}: ${sentence}`);

const others: readonly Method[] = ['GET', 'PUT', 'DELETE'];
const postOnly = [noteOnMeeting, mergeMeetings].flatMap(({ path }) =>
  others.map((method) => answer(route<object, never>(method, path), {}, () => refuse(405, 'POST'))),
);

const mention = z.looseObject({
  id: z.string(),
  type: z.string().optional(),
  label: z.string().optional(),
}) as unknown as z.ZodType<Mention>;

export const logRoutes: Answered[] = [
  answer(decideMeeting, { activityId: z.string(), outcome: z.string() }, ({ activityId, outcome }, app) =>
    orSentence(
      app
        .use(logOf)
        .decide(activityId, outcome)
        .then((activity) => ({ activity })),
      noted(app, decideMeeting.path),
    ),
  ),
  answer(sweepMeetings, {}, async (_, app) => {
    try {
      return await app.use(logOf).sweep();
    } catch (error) {
      noted(app, sweepMeetings.path)(reasonOf(error));
      return refuse(400, reasonOf(error));
    }
  }),
  answer(noteOnMeeting, { activityId: z.string(), text: z.string(), mentions: z.array(mention).optional() }, (sent, app) =>
    orSentence(app.use(logOf).addNote(sent)),
  ),
  answer(mergeMeetings, { from: z.string(), into: z.string() }, ({ from, into }, app) => orSentence(app.use(logOf).merge(from, into))),
  answer(correctMeeting, { activityId: z.string(), date: z.iso.date().optional(), companyId: z.string().optional() }, (sent, app) =>
    orSentence(correct(app, sent)),
  ),
  ...postOnly,
];
