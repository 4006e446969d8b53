import type { Contact } from '#book/contacts/shared/contact.ts';
import { outOfSequence } from '#book/contacts/shared/outreach.ts';
import { personName } from '#book/records/shared/record-name.ts';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { timeOf, wasSent, type EmailSend } from '#mail/mailbox/shared/message.ts';
import { beginningOf } from '#mail/mailbox/shared/reading/segments.ts';
import { newId } from '#core/shared/records.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';
import { personOf } from '../person.ts';
import { hasStatus, type ScheduledEmail } from '../../shared/scheduled-email.ts';

/**
 * Settles a row whose message has gone, together with its send record. The row comes first: whatever fails after it,
 * the message is not sent again.
 */
export async function fileSent(app: App, row: ScheduledEmail, send: Partial<EmailSend>, more: Partial<ScheduledEmail> = {}): Promise<void> {
  const { store } = app;
  const { contactId = '', sequenceId = '', sequenceName = '', stepNum, totalSteps, followupId = '', parentSendId = '', ab, arm } = row;
  const now = new Date(app.now()).toISOString();
  const [id, sentAt, to] = [newId('snd_', 8), send.sentAt ?? now, String(send.to ?? '').toLowerCase()];
  const contact = personOf(store, contactId);
  const eventId = row.eventId || store.get('sequence', sequenceId)?.eventId;
  const record: EmailSend = {
    id,
    status: 'sent',
    kind: sequenceId ? 'sequence' : row.kind || 'followup',
    ...(row.kind && { isNotice: true }),
    contactId,
    contactName: contact ? personName(contact) : '',
    companyId: contact?.companyId ?? '',
    email: to,
    contactEmail: to,
    sequenceId,
    sequenceName,
    ...(stepNum && { stepNum }),
    ...(totalSteps && { totalSteps }),
    followupId,
    ...(eventId && { eventId }),
    parentSendId,
    ab,
    arm,
    snippet: beginningOf(send.bodyText ?? ''),
    sentAt,
    ...send,
  };
  await Promise.all([
    store.patch('scheduled_email', row.id, {
      status: 'sent',
      claim: undefined,
      error: undefined,
      processedAt: now,
      sentAt,
      sendId: id,
      ...more,
    }),
    store
      .put('email_send', record, { actor: 'system' })
      .catch((error) => app.log(`[scheduled] a sent mail could not be put on file: ${reasonOf(error)}`)),
  ]);
  app.broadcast({ type: 'mail_changed' });
}

/** Whether a row is a step that its person has yet to get. */
export const isAhead = (row: ScheduledEmail): boolean =>
  Boolean(row.sequenceId) && hasStatus(row, ['pending', 'paused', 'processing', 'handed']);

/**
 * Once nothing waits for a person they are in the sequence no more, but in another one that goes on, such as an event's; gives
 * them, with the steps that there were.
 */
export async function leaveWhenDone(
  { store }: App,
  { contactId = '', sequenceId }: ScheduledEmail,
): Promise<{ contact: Contact; steps: ScheduledEmail[] } | undefined> {
  if (!sequenceId) return undefined;
  const all = await store.find('scheduled_email', { contactId });
  const steps = all.filter((step) => step.sequenceId === sequenceId);
  const contact = store.get('contact', contactId);
  if (contact?.currentSequence !== sequenceId || steps.some(isAhead)) return undefined;
  const next = all.find(isAhead)?.sequenceId;
  await store.patch('contact', contactId, { ...outOfSequence(contact), ...(next && { currentSequence: next }) }, { actor: 'system' });
  return { contact, steps };
}

/** After a person's last step has gone the rules hear of it, unless they answered: whoever is reminded of an event has. */
export async function noteFinish(app: App, row: ScheduledEmail): Promise<void> {
  const { store } = app;
  const { contactId = '', sequenceId = '', anchor } = row;
  const { contact, steps = [] } = (await leaveWhenDone(app, row)) ?? {};
  if (anchor && !store.get('sequence', sequenceId)?.postEvent) return;
  const [first] = steps.flatMap(({ sentAt }) => sentAt || []).toSorted();
  if (!first || !contact) return;
  const answers = (await store.find('email', { contactId })).filter((mail) => !wasSent(mail) && isWritten(mail) && timeOf(mail) >= first);
  if (!answers.length) await app.use(rules)._autoEvalEvent('sequence.finished', { type: 'contact', rec: contact }, { sequenceId });
}
