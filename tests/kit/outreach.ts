import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import type { ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import { storeSequence, type SequenceForm } from '#outreach/sequences/shared/sequence.ts';
import { enrolment, queueWorker } from '#outreach/sequences/server/door.ts';

/** Three templates and a sequence of them; each of `people` becomes a contact of that id at marsvik.example. */
export async function startSequence(app: App, people: readonly string[], form: Partial<SequenceForm> = {}): Promise<string> {
  const body = (number: number): string =>
    `<p>Step ${number} for {{FirstName}}: <a href="https://quill.example/offer?a=1&amp;b=2">our offer</a></p>`;
  for (const n of [1, 2, 3])
    await app.store.put('followup', { id: `Fu-${n}`, name: `Mail ${n}`, subject: `Hello ${n}, {{FirstName}}`, body: body(n) });
  for (const id of people)
    await app.store.put('contact', {
      id,
      firstName: id,
      lastName: 'Holm',
      email: `${id}@marsvik.example`,
      ...app.store.get('contact', id),
    });
  const steps = [1, 2, 3].map((stepNum) => ({ stepNum, followupId: `Fu-${stepNum}` }));
  const { sequence } = await askSelf(app, storeSequence, { name: 'Cold rooms', delayDays: 3, steps, ...form });
  await app.use(enrolment).enroll(people, sequence.id);
  return sequence.id;
}

export const rowsOf = (app: App, contactId: string): Promise<ScheduledEmail[]> => app.store.find('scheduled_email', { contactId });
export const statusesOf = async (app: App, contactId: string): Promise<unknown[]> =>
  (await rowsOf(app, contactId)).map(({ status }) => status);

/** Lets everybody's step of this number fall due, and runs the worker. */
export async function sendStep(app: App, stepNum: number): Promise<void> {
  const dueAt = new Date(app.now() - 1000).toISOString();
  for (const { id } of await app.store.find('scheduled_email', { stepNum, status: 'pending' }))
    await app.store.patch('scheduled_email', id, { dueAt });
  await app.use(queueWorker).processScheduledEmails();
}
