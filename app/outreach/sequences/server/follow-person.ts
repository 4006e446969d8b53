import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { hasStatus, type ScheduledEmail } from '../shared/scheduled-email.ts';
import { sendQueue, statusEffects } from './door.ts';
import { personOf } from './person.ts';

const isGoing = (row: ScheduledEmail): boolean => hasStatus(row, ['pending', 'paused', 'handed']);
const hasAnswered = (row: ScheduledEmail): boolean => hasStatus(row, ['paused']) && /^(?:replied|call booked)$/.test(row.pauseReason ?? '');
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

const isOfEvent = ({ store }: App, { sequenceId = '' }: ScheduledEmail): boolean => Boolean(store.get('sequence', sequenceId)?.eventId);

/** Nobody is in two sequences, but for an event's: all that waits beside the one whose mail the person had last. */
function besidesOne(app: App, contactId: string, rows: readonly ScheduledEmail[]): ScheduledEmail[] {
  const own = rows.filter((row) => !isOfEvent(app, row));
  const current = app.store.get('contact', contactId)?.currentSequence;
  const lastOf = (run: readonly ScheduledEmail[]): string => run.map(({ sentAt = '' }) => sentAt).reduce((a, b) => (a > b ? a : b), '');
  return [...Map.groupBy(own, ({ sequenceId }) => sequenceId)]
    .filter(([, run]) => run.some(isGoing))
    .toSorted(([, a], [id, b]) => lastOf(b).localeCompare(lastOf(a)) || (id === current ? 1 : -1))
    .slice(1)
    .flatMap(([, run]) => run.filter(isGoing));
}

/** The mails of another record are a contact's now. Two who were in one sequence are in it once, and get no step that either of them had. */
export async function settleMerged(app: App, contactId: string): Promise<void> {
  const inSequences = async (): Promise<ScheduledEmail[]> =>
    (await app.store.find('scheduled_email', { contactId })).filter(({ sequenceId }) => sequenceId);
  const rows = await inSequences();
  const goingOn = new Set(rows.filter(isGoing).map(runOf));
  const repeated = [...Map.groupBy(rows, ({ sequenceId, stepNum }) => `${sequenceId} ${stepNum}`).values()].flatMap((step) => {
    const going = step
      .filter(isGoing)
      .toSorted((a, b) => Number(hasAnswered(b)) - Number(hasAnswered(a)) || (a.dueAt ?? '').localeCompare(b.dueAt ?? ''));
    const isDone = step.some((row) => hasStatus(row, ['sent', 'processing']) && goingOn.has(runOf(row)));
    return isDone ? going : going.slice(1);
  });
  await app.use(sendQueue).endSteps(repeated, 'merged with a contact who is in this sequence');
  const others = besidesOne(app, contactId, await inSequences());
  await app.use(sendQueue).cancel(others, 'merged with a contact who is in another sequence');
  await app.use(sendQueue).endTasks(others);
  // Whoever answered under one of the two names has answered, also what the other was sent in another sequence by then.
  const left = (await inSequences()).filter((row) => hasStatus(row, ['pending']));
  const isAnswered = ({ sequenceId, pausedAt = '' }: ScheduledEmail): boolean =>
    left.some((row) => row.sequenceId === sequenceId || (!isOfEvent(app, row) && (row.enrolledAt ?? '') < pausedAt));
  const answered = rows.find((row) => hasAnswered(row) && isAnswered(row));
  const type = app.store.get('contact', contactId) ? 'contact' : 'lead';
  if (answered) await app.use(sendQueue)._engPauseSequence({ type, rec: { id: contactId } }, answered.pauseReason);
  const person = personOf(app.store, contactId);
  if (person?.status) await app.use(statusEffects)._statusStopSideEffects(person.status, [person]);
  const going = (await inSequences()).filter(isGoing).map(({ sequenceId }) => sequenceId);
  const current = app.store.get('contact', contactId)?.currentSequence;
  if (going[0] && !going.includes(current)) await app.store.patch('contact', contactId, { currentSequence: going[0] }, { actor: 'system' });
}
