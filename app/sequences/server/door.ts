import { service, type Service } from '#core/server/feature.ts';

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
