import { route, type Route } from '#core/shared/route.ts';

/** Puts contacts into a sequence; `blocked` counts those who were held back, and `reasons` tells why, each reason once. */
export const enrollContacts: Route<
  { contactIds: string[]; sequenceId: string; force?: boolean | undefined },
  { ok?: true; enrolled?: number; blocked?: number; reasons?: string[] }
> = route('POST', '/api/sequence/enroll');

/**
 * What the sequence's mails would leave out, as nothing on file stands for it: each token, and at how many of these people.
 * `untexted` counts those whom its text messages pass over, `again` those who had emails of it before.
 */
export const emptyTokens: Route<
  { sequenceId: string; contactIds: string[] },
  { ok: true; people: number; tokens: { token: string; people: number }[]; untexted: number; again: number }
> = route('POST', '/api/sequence/empty-tokens');

/** The same for one person, by their address; `contactId` tells which of those who share it. */
export const enrollAddress: Route<
  { email: string; contactId?: string | undefined; sequence: string; fromAccount?: string | undefined },
  { ok: true } | { ok: false; blocked: { reason?: string }[]; error?: string }
> = route('POST', '/api/enroll-sequence');
/** `wasIn` tells whether there was a sequence to take them out of. */
export const unenrollContact: Route<{ contactId: string; reason: string }, { ok?: true; cancelled?: number; wasIn?: boolean }> = route(
  'POST',
  '/api/sequence/unenroll',
);

/** A mail for later: a template of the library, or a text of its own. */
export interface FollowUp {
  followupId?: string | undefined;
  inlineSubject?: string | undefined;
  /** HTML. */
  inlineBody?: string | undefined;
  followupName?: string | undefined;
}
export const scheduleEmail: Route<FollowUp & { contactId: string; dueAt: string }, { ok: true }> = route('POST', '/api/scheduled-emails');
