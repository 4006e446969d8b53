/** Who is due a follow-up this week, and the test of a template before it goes to anyone. */
import { z } from 'zod';
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { asHtml } from '#mail/mailbox/shared/signature.ts';
import { mergeValues } from '#mail/templates/server/door.ts';
import { _applyEmailVarMap as applyVars } from '#mail/templates/shared/merge-variables.ts';
import { dueFollowUps, testFollowUp, type DueFollowUps, type DuePerson } from '../shared/queue-routes.ts';
import type { ScheduledEmail } from '../shared/scheduled-email.ts';
import { normalizeBodyForEmail } from './body/normalize.ts';
import { queueWorker, sendQueue, type FollowUps } from './door.ts';
import { pendingRows } from './pending.ts';
import { personOf } from './person.ts';
import { writeDraft } from './worker/deliver.ts';

const midnight = ({ now }: App, days: number): number => new Date(now()).setHours(24 * days, 0, 0, 0);

async function mailsDueBefore({ store, use }: App, untilMs: number): Promise<ScheduledEmail[]> {
  const rows: ScheduledEmail[] = [];
  await eachInSteps(await use(pendingRows)(), ({ id, dueMs }) => {
    const row = dueMs < untilMs && store.get('scheduled_email', id);
    if (row && !row.channel) rows.push(row);
    return dueMs < untilMs;
  });
  return rows;
}

async function whoIsDue(app: App): Promise<DueFollowUps> {
  const dates = Array.from({ length: 7 }, (_, day) => localDay(new Date(midnight(app, day))));
  const byDay = new Map(['overdue', ...dates].map((date) => [date, new Map<string, DuePerson>()]));
  await eachInSteps(await mailsDueBefore(app, midnight(app, 7)), ({ contactId = '', dueAt = '', followupName, stepNum }) => {
    const people = byDay.get(localDay(new Date(dueAt))) ?? byDay.get('overdue')!;
    const contact = !people.has(contactId) && personOf(app.store, contactId);
    if (!contact) return;
    const { email = '', firstName = '', lastName = '', company = '', companyId = '', linkedIn = '' } = contact;
    people.set(contactId, {
      email,
      firstName,
      lastName,
      company,
      linkedIn,
      nam: contact.nam || app.store.get('company', companyId)?.accountOwner || '',
      nextType: followupName || (stepNum ? `Step ${stepNum}` : 'Follow-up'),
    });
  });
  const on = (date: string): DuePerson[] => [...byDay.get(date)!.values()];
  const days = dates.map((date) => ({ date, count: on(date).length, contacts: on(date) }));
  return { due: days[0]!.contacts, days, overdue: on('overdue') };
}

export function makeFollowUps(app: App): FollowUps {
  return {
    async sendDue(withTodays) {
      const rows = await mailsDueBefore(app, withTodays ? midnight(app, 1) : app.now());
      const now = new Date(app.now()).toISOString();
      for (const { id, dueAt = '', anchor } of rows) {
        await pause();
        // A reminder keeps its time before the event.
        if (dueAt > now && !anchor) await app.use(sendQueue).change(id, ['pending'], { dueAt: now });
      }
      await app.use(queueWorker).processScheduledEmails();
      const after = app.store.findLiteIds(
        'scheduled_email',
        ['status', 'emlPath'],
        rows.map(({ id }) => id),
      );
      const count = (status: string, isDraft = false): number =>
        after.filter((row) => row.status === status && Boolean(row.emlPath) === isDraft).length;
      return { sent: count('sent'), drafted: count('sent', true), failed: count('error'), waiting: count('pending') };
    },
  };
}

export const followUpRoutes: Answered[] = [
  answer(dueFollowUps, {}, async (_, app) => ({ ok: true, ...(await whoIsDue(app)) })),

  answer(
    testFollowUp,
    { followupId: z.string(), vars: z.record(z.string(), z.string()).default({}) },
    async ({ followupId, vars }, app) => {
      const { subject = '', body = '' } = app.store.get('followup', followupId) ?? {};
      if (!body.trim())
        return refuse(
          404,
          app.store.get('followup', followupId) ? 'That template has no text yet.' : 'That template is not on file any more.',
        );
      const real = await app.use(mergeValues)({ contact: undefined, companyId: vars['companyId'] ?? '', text: subject + body });
      const values = { ...real.vars, ...onlyFilled(vars) };
      const html = await normalizeBodyForEmail(applyVars(asHtml(body), values, real.table, { into: 'html' }));
      return {
        ok: true,
        file: await writeDraft(app, {
          to: [vars['Email'] ?? ''].filter(Boolean),
          subject: applyVars(subject, values, '', { into: 'subject' }),
          html,
        }),
      };
    },
  ),
];
