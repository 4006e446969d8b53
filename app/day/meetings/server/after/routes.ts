import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { orRefusal } from '#core/server/or-refusal.ts';
import type { Method } from '#core/shared/route.ts';
import { afterMeeting, followUp, heldMeetings, readMeeting, type Apply } from '../../shared/after.ts';
import type { AfterMeeting } from './after.ts';

export const afterOf: Service<AfterMeeting> = service('after the meeting');

const noted =
  ({ log }: App, { method, path }: { method: Method; path: string }) =>
  (sentence: string): void =>
    log(`[after-meeting] ${method} ${path}: ${sentence}`);

const of = { activityId: z.string() };
const applied = z.object({
  ...of,
  tasks: z.array(z.object({ subject: z.string(), due: z.string().optional(), assignee: z.string().optional() })).optional(),
  opp: z.object({ oppId: z.string(), updates: z.record(z.string(), z.unknown()) }).nullish(),
  email: z.boolean().optional(),
}) as z.ZodType<Apply>;

export const afterRoutes: Answered[] = [
  answer(heldMeetings, {}, (_, app) =>
    orRefusal(async () => ({ ok: true as const, meetings: await app.use(afterOf).list() }), noted(app, heldMeetings)),
  ),
  answer(afterMeeting, { ...of, oppId: z.string().optional() }, ({ activityId, oppId }, app) =>
    orRefusal(() => app.use(afterOf).current(activityId, oppId), noted(app, afterMeeting)),
  ),
  answer(readMeeting, of, ({ activityId }, app) => orRefusal(() => app.use(afterOf).read(activityId), noted(app, readMeeting))),
  answer(followUp, applied, (wanted, app) =>
    orRefusal(async () => ({ ok: true as const, ...(await app.use(afterOf).apply(wanted)) }), noted(app, followUp)),
  ),
];
