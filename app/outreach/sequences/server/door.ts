import { service, type Service } from '#core/server/feature.ts';
import type { EmailSend } from '#mail/mailbox/shared/message.ts';

export interface Effects {
  cancelled: number;
  held: number;
}

/** What a new outreach status of a contact does to the mails that wait for them. Every write of a status has its effect by itself. */
export interface StatusEffects {
  /** Cancels or holds the queued mails of these contacts, as the status asks. Never fails. */
  _statusStopSideEffects(status: string, contacts: readonly { id?: string }[]): Promise<Effects>;
  /** Waits for the effect of a contact's status that was just written. */
  after(contactId: string): Promise<Effects>;
}
export const statusEffects: Service<StatusEffects> = service('the effects of a status');

export interface Retried {
  ok: boolean;
  /** No address is left that the person may have. */
  exhausted?: boolean;
  error?: string;
}
/** Addresses are often guessed, and a wrong guess comes back. */
export interface Bounces {
  /** Gives up the address that a contact's mail came back from, and sends that mail again to the next one. */
  retry(contactId: string): Promise<Retried>;
  /** Has a mail that came back go out once more, to the address that the contact has by then. */
  _requeueBouncedStep(contact: { id: string }, lastSend: EmailSend | null): Promise<void>;
}
export const bounces: Service<Bounces> = service('mails that came back');
