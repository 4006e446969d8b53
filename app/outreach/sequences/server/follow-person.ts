import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { hasStatus, type ScheduledEmail } from '../shared/scheduled-email.ts';
import { sendQueue, statusEffects } from './door.ts';
import { personOf } from './person.ts';

const isGoing = (row: ScheduledEmail): boolean => hasStatus(row, ['pending', 'paused', 'handed']);
const runOf = ({ sequenceId, enrolledAt }: ScheduledEmail): string => `${sequenceId} ${enrolledAt}`;

/** What waits for a person goes with them, or to the one that they were merged into. */
export async function followPerson(app: App, { action, table, record, into }: Write): Promise<void> {
  if (action !== 'delete' || (table !== 'contact' && table !== 'lead')) return;
  if (into) return settleMerged(app, into);
  // A contact that became a record of another type may still be written to.
  if (personOf(app.store, record.id)) return;
  const rows = await app.store.find('scheduled_email', { contactId: record.id });
  await app.use(sendQueue).cancel(rows, 'contact deleted');
  await app.use(sendQueue).endTasks(rows.filter(isGoing));
}

/** The mails of another record are a contact's now. Two who were in one sequence are in it once, and get no step that either of them had. */
export async function settleMerged(app: App, contactId: string): Promise<void> {
  const rows = (await app.store.find('scheduled_email', { contactId })).filter(({ sequenceId }) => sequenceId);
  const goingOn = new Set(rows.filter(isGoing).map(runOf));
  const repeated = [...Map.groupBy(rows, ({ sequenceId, stepNum }) => `${sequenceId} ${stepNum}`).values()].flatMap((step) => {
    const going = step.filter(isGoing).toSorted((a, b) => (a.dueAt ?? '').localeCompare(b.dueAt ?? ''));
    const isDone = step.some((row) => hasStatus(row, ['sent', 'processing']) && goingOn.has(runOf(row)));
    return isDone ? going : going.slice(1);
  });
  await app.use(sendQueue).cancel(repeated, 'merged with a contact who is in this sequence');
  const person = personOf(app.store, contactId);
  if (person?.status) await app.use(statusEffects)._statusStopSideEffects(person.status, [person]);
  const [next] = rows.filter(({ id }) => isGoing(app.store.get('scheduled_email', id) ?? { id }));
  if (next && !app.store.get('contact', contactId)?.currentSequence)
    await app.store.patch('contact', contactId, { currentSequence: next.sequenceId }, { actor: 'system' });
}
