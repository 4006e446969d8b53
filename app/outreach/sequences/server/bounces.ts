import { hasOptedOut, isUndeliverable } from '#book/contacts/shared/contact-status.ts';
import { outOfSequence } from '#book/contacts/shared/outreach.ts';
import { allAddresses, type Contact, type EmailCandidate } from '#book/contacts/shared/contact.ts';
import type { App } from '#core/server/app.ts';
import { newId } from '#core/shared/records.ts';
import { _mailHappened, directionOf, timeOf, type EmailSend } from '#mail/mailbox/shared/message.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { _doNotContact } from '../shared/do-not-contact.ts';
import { activeStatuses, hasStatus, type ScheduledEmail } from '../shared/scheduled-email.ts';
import { sendQueue, type Bounces } from './door.ts';

export function makeBounces(app: App): Bounces {
  const { store } = app;
  const now = (): string => new Date(app.now()).toISOString();

  const stepOf = async ({ id }: EmailSend): Promise<ScheduledEmail | undefined> => (await store.find('scheduled_email', { sendId: id }))[0];

  async function _requeueBouncedStep(contact: { id: string }, lastSend: EmailSend | null): Promise<void> {
    if (!lastSend) return;
    const step = await stepOf(lastSend);
    const either = (field: 'followupId' | 'sequenceId' | 'sequenceName' | 'parentSendId'): string => lastSend[field] || step?.[field] || '';
    const followupId = either('followupId');
    await store.put('scheduled_email', {
      id: newId('sch-resend-'),
      contactId: contact.id,
      sequenceId: either('sequenceId'),
      sequenceName: either('sequenceName'),
      stepNum: lastSend.stepNum ?? step?.stepNum,
      totalSteps: step?.totalSteps ?? lastSend.totalSteps,
      followupId,
      followupName: step?.followupName ?? '',
      // A step made from a template is made from it again; only the words of others are kept here.
      ...wordsOf(step, followupId ? undefined : lastSend),
      parentSendId: either('parentSendId'),
      ...(step ? queuedAs(step) : writtenAs(lastSend)),
      ...(!followupId && { matchListingIds: step?.matchListingIds }),
      dueAt: now(),
      createdAt: now(),
      status: 'pending',
      resendOfSendId: lastSend.id,
      resendReason: 'bounce',
    });
  }

  async function lastSendTo(contactId: string, address: string): Promise<EmailSend | null> {
    const wentThere = ({ email, contactEmail, to }: EmailSend): boolean =>
      [email, contactEmail, to].some((one) => comparable(String(one)).includes(address));
    const sends = (await store.find('email_send', { contactId })).filter((send) => _mailHappened(send) && wentThere(send));
    return sends.reduce<EmailSend | null>((last, send) => (last && String(last.sentAt) >= String(send.sentAt) ? last : send), null);
  }

  async function cancelPending(contactId: string, reason = 'bounced'): Promise<number> {
    const rows = await store.find('scheduled_email', { contactId });
    const cancelled = await app.use(sendQueue).cancel(
      rows.filter((row) => row.kind !== 'event_notice' && hasStatus(row, activeStatuses)),
      reason,
    );
    const ended = outOfSequence(store.get('contact', contactId) ?? {});
    if (ended) await store.patch('contact', contactId, ended, { actor: 'system' });
    return cancelled;
  }

  return {
    _requeueBouncedStep,
    cancelPending,
    async sendsTo(address) {
      const sends = await store.findAny('email_send', { contactEmail: [address], email: [address] });
      return sends
        .filter((send) => (_mailHappened(send) || send.status === 'generated') && directionOf(send, 'email_send') === 'out')
        .toSorted((a, b) => timeOf(b).localeCompare(timeOf(a)));
    },
    async handleBounce(contactId, address, send) {
      const contact = store.get('contact', contactId);
      if (!contact) return { retargeted: false, exhausted: false, cancelled: 0 };
      const { candidates, next } = withoutAddress(contact, address);
      // An earlier bounce may have moved the person on already.
      const isInUse = [address, ''].includes(comparable(contact.email));
      const wasGuess = contact.emailCandidates?.some((one) => comparable(one.address) === address);
      const exhausted = isInUse && !next;
      // A status that says more, such as an opt-out, stays.
      const change = exhausted ? !_doNotContact(contact) && { status: 'undeliverable' } : isInUse && { email: next };
      const patched = await store.patch(
        'contact',
        contactId,
        { emailCandidates: candidates, lastBounceAt: now(), ...change },
        { actor: 'system' },
      );
      const retargeted = !exhausted && (isInUse || wasGuess === true) && !_doNotContact(contact);
      if (retargeted) await _requeueBouncedStep(contact, send);
      // Nobody has heard of the homes in it.
      const step = send && (await stepOf(send));
      if (step?.matchListingIds) await store.patch('scheduled_email', step.id, { matchListingIds: undefined });
      const cancelled = exhausted ? await cancelPending(contactId) : 0;
      await app.use(rules)._autoEvalEvent('email.bounced', { type: 'contact', rec: patched ?? contact }, { address });
      return { retargeted, exhausted, cancelled };
    },
    async retry(contactId) {
      const contact = store.get('contact', contactId);
      if (!contact) return { ok: false, error: 'This contact was not found.' };
      if (hasOptedOut(contact)) return { ok: false, error: 'This contact has asked not to be written to.' };
      const dead = comparable(contact.email);
      const lastSend = dead ? await lastSendTo(contactId, dead) : null;
      if (!isUndeliverable(contact) && lastSend?.status !== 'bounced')
        return { ok: false, error: 'No mail to this contact has come back, so the address stays.' };
      const { candidates, next } = withoutAddress(store.get('contact', contactId) ?? contact, dead);
      const change: Partial<Contact> = next
        ? { email: next, ...(isUndeliverable(contact) && { status: '' }) }
        : { status: 'undeliverable' };
      await store.patch('contact', contactId, { emailCandidates: candidates, lastBounceAt: now(), ...change });
      if (!next) return { ok: true, exhausted: true };
      await _requeueBouncedStep(contact, lastSend);
      return lastSend ? { ok: true } : { ok: false, error: 'No mail to this contact was found that could be sent again.' };
    },
  };
}

function wordsOf(step: ScheduledEmail | undefined, send: EmailSend | undefined): Partial<ScheduledEmail> {
  return {
    inlineSubject: step?.inlineSubject || send?.subject || '',
    inlineBody: step?.inlineBody || send?.body || send?.html || send?.bodyText || '',
    subjectOverride: step?.subjectOverride ?? '',
  };
}

/** What a queued mail is beside its words: an event's news goes with its calendar entry again. */
function queuedAs(step: ScheduledEmail): Partial<ScheduledEmail> {
  const { kind, eventId, changesCalendar, calendarText, fromAccount, inReplyTo, references, filesOfSendId } = step;
  return { kind, eventId, changesCalendar, calendarText, fromAccount, inReplyTo, references, filesOfSendId };
}

/** What the user wrote by hand leaves from the same mailbox again, with its files and in its conversation. */
function writtenAs({ id, sequenceId, accountEmail, inReplyTo, references, attachments }: EmailSend): Partial<ScheduledEmail> {
  return sequenceId ? {} : { fromAccount: accountEmail, inReplyTo, references, ...(attachments?.length && { filesOfSendId: id }) };
}

/** The contact's addresses once this one is given up, and the first that is left. Mail for somebody at a firm doesn't follow them home. */
function withoutAddress(contact: Contact, dead: string): { candidates: EmailCandidate[]; next: string } {
  const candidates = allAddresses(contact).map((one) => (comparable(one.address) === dead ? { ...one, deliverable: 'bounced' } : one));
  const isPrivate = (address: string): boolean => isFreeMail(address.split('@')[1] ?? '');
  const isAtWork = firstText(contact, 'companyId', 'partnerId') !== '' && !isPrivate(dead);
  const left = candidates.filter(({ address, deliverable }) => address && deliverable !== 'bounced');
  return { candidates, next: left.find(({ address }) => !(isAtWork && isPrivate(address)))?.address ?? '' };
}
