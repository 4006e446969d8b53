import { route, type Route } from '#core/shared/route.ts';

/** Puts contacts into a sequence; `blocked` counts those who may not be written to. */
export const enrollContacts: Route<
  { contactIds: string[]; sequenceId: string; force?: boolean },
  { ok?: true; enrolled?: number; blocked?: number }
> = route('POST', '/api/sequence/enroll');

/** The same for one person, by their address. */
export const enrollAddress: Route<
  { email: string; sequence: string; fromAccount?: string },
  { ok: true } | { ok: false; blocked: { reason?: string }[] }
> = route('POST', '/api/enroll-sequence');
export const unenrollContact: Route<{ contactId: string; reason: string }, { ok?: true }> = route('POST', '/api/sequence/unenroll');

/** A mail for later: a template of the library, or a text of its own. */
export interface FollowUp {
  followupId?: string;
  inlineSubject?: string;
  /** HTML. */
  inlineBody?: string;
  followupName?: string;
}
export const scheduleEmail: Route<FollowUp & { contactId: string; dueAt: string }, { ok: true }> = route('POST', '/api/scheduled-emails');
