import type { Contact } from '#book/contacts/shared/contact.ts';
import type { App } from '#core/server/app.ts';
import { newId } from '#core/shared/records.ts';
import { _mailHappened, type EmailSend } from '#mail/mailbox/shared/message.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import type { Bounces } from './door.ts';

export function makeBounces(app: App): Bounces {
  const { store } = app;
  const now = (): string => new Date(app.now()).toISOString();

  async function _requeueBouncedStep(contact: { id: string }, lastSend: EmailSend | null): Promise<void> {
    if (!lastSend) return;
    const [step] = await store.find('scheduled_email', { sendId: lastSend.id });
    // A step made from a template is made from it again; only the words of others are kept here.
    const followupId = lastSend.followupId || step?.followupId || '';
    const words = followupId ? undefined : lastSend;
    await store.put('scheduled_email', {
      id: newId('sch-resend-'),
      contactId: contact.id,
      sequenceId: lastSend.sequenceId || step?.sequenceId || '',
      sequenceName: lastSend.sequenceName || step?.sequenceName || '',
      stepNum: lastSend.stepNum ?? step?.stepNum,
      totalSteps: step?.totalSteps ?? lastSend.totalSteps,
      followupId,
      followupName: step?.followupName ?? '',
      inlineSubject: step?.inlineSubject || words?.subject || '',
      inlineBody: step?.inlineBody || words?.body || words?.bodyText || '',
      subjectOverride: step?.subjectOverride ?? '',
      parentSendId: lastSend.parentSendId || step?.parentSendId || '',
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

  return {
    _requeueBouncedStep,
    async retry(contactId) {
      const contact = store.get('contact', contactId);
      if (!contact) return { ok: false, error: 'This contact was not found.' };
      const dead = comparable(contact.email);
      const lastSend = dead ? await lastSendTo(contactId, dead) : null;
      const { candidates, next } = withoutAddress(store.get('contact', contactId) ?? contact, dead);
      const change: Partial<Contact> = next
        ? { email: next, ...(/undeliverable|bounced/i.test(contact.status ?? '') && { status: '' }) }
        : { status: 'undeliverable' };
      await store.patch('contact', contactId, { emailCandidates: candidates, lastBounceAt: now(), ...change });
      if (!next) return { ok: true, exhausted: true };
      await _requeueBouncedStep(contact, lastSend);
      return lastSend ? { ok: true } : { ok: false, error: 'No mail to this contact was found that could be sent again.' };
    },
  };
}

/** The contact's addresses once this one is given up, and the first that is left. */
function withoutAddress(
  { emailCandidates = [] }: Contact,
  dead: string,
): { candidates: NonNullable<Contact['emailCandidates']>; next: string } {
  const candidates = emailCandidates.map((one) => (comparable(one.address) === dead ? { ...one, deliverable: 'bounced' } : one));
  return { candidates, next: candidates.find(({ address, deliverable }) => address && deliverable !== 'bounced')?.address ?? '' };
}
