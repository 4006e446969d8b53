import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Method } from '#core/shared/route.ts';
import { afterMeeting, followUp, heldMeetings, readMeeting, type Apply } from '../../shared/after.ts';
import type { AfterMeeting } from './after.ts';

export const afterOf: Service<AfterMeeting> = service('after the meeting');

/** Any failure goes back to the screen in its own words. */
async function inWords<Answer>(
  { log }: App,
  { method, path }: { method: Method; path: string },
  work: () => Answer | Promise<Answer>,
): Promise<Answer | Reply> {
  try {
    return await work();
  } catch (error) {
    log(`[after-meeting] ${method} ${path}: ${reasonOf(error)}`);
    return refuse(400, reasonOf(error));
  }
}

const of = { activityId: z.string() };
const applied = z.object({
  ...of,
  tasks: z.array(z.object({ subject: z.string(), due: z.string().optional(), assignee: z.string().optional() })).optional(),
  opp: z.object({ oppId: z.string(), updates: z.record(z.string(), z.unknown()) }).nullish(),
  email: z.boolean().optional(),
}) as z.ZodType<Apply>;

export const afterRoutes: Answered[] = [
  answer(heldMeetings, {}, (_, app) => inWords(app, heldMeetings, () => ({ ok: true as const, meetings: app.use(afterOf).list() }))),
  answer(afterMeeting, of, ({ activityId }, app) => inWords(app, afterMeeting, () => app.use(afterOf).current(activityId))),
  answer(readMeeting, of, ({ activityId }, app) => inWords(app, readMeeting, () => app.use(afterOf).read(activityId))),
  answer(followUp, applied, (wanted, app) =>
    inWords(app, followUp, async () => ({ ok: true as const, ...(await app.use(afterOf).apply(wanted)) })),
  ),
];
