// Meetings that are only known from notes, calls and documents become activities on the account's timeline.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { newId } from '#core/shared/records.ts';
import { logMeetings, unloggedMeetings } from '../../shared/rating-routes.ts';
import { accountFile } from './on-file.ts';
import { evidenceOf, type Found, meetingsIn } from './signals.ts';

const unlogged = async ({ use, now }: App, companyId: string): Promise<Found[]> =>
  meetingsIn(await use(accountFile)(companyId), now()).filter(({ kind }) => kind !== 'logged');

export const answerLogMeetings: Answered[] = [
  answer(unloggedMeetings, { companyId: z.string() }, async ({ companyId }, app) => ({
    ok: true,
    meetings: (await unlogged(app, companyId)).map(evidenceOf),
  })),
  answer(logMeetings, { companyId: z.string(), at: z.array(z.string()) }, async ({ companyId, at }, app) => {
    const chosen = (await unlogged(app, companyId)).filter((found) => at.includes(evidenceOf(found).at));
    const loggedAt = new Date(app.now()).toISOString();
    for (const { activityId, time, label } of chosen) {
      const held = new Date(time).toISOString();
      const about = { entityType: 'company', entityId: companyId, companyId };
      if (activityId) await app.store.patch('activity', activityId, { loggedAt });
      else
        await app.store.put('activity', {
          id: newId('Act-'),
          ...about,
          activityType: 'meeting',
          subject: label,
          status: 'done',
          date: held,
          meetingStart: held,
          completedAt: held,
          loggedAt,
          source: 'backfill',
        });
    }
    return { ok: true, logged: chosen.length };
  }),
];
