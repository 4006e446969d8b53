import type { Contact } from '#book/contacts/shared/contact.ts';
import { _trackOpenSuspect, type TrackedOpens } from './open-suspect.ts';
import type { TrackingSummary } from './tracking.ts';

export interface TrackedSend extends TrackedOpens {
  id?: string;
  contactId?: string;
  /** The recipient's address. */
  toKey?: string;
  clickCount?: number | null;
  clickSuspect?: boolean;
}
export type Addressed = Pick<Contact, 'email' | 'altEmail' | 'emailCandidates'>;

/** Every address that a person has or may have, in lower case. */
export function addressesOf({ email, altEmail, emailCandidates = [] }: Addressed): string[] {
  const all = [email, altEmail, ...emailCandidates.map(({ address }) => address)];
  return [...new Set(all.flatMap((address) => address?.trim().toLowerCase() || []))];
}

export function opensAndClicks(rows: readonly TrackedSend[]): Omit<TrackingSummary, 'sends'> {
  const opened = rows.filter(({ openCount }) => Number(openCount) > 0);
  // A scanner that followed the links has fetched the pictures too.
  const opensSuspect = opened.filter((row) => row.clickSuspect || _trackOpenSuspect(row)).length;
  const clicks = rows.filter(({ clickCount, clickSuspect }) => Number(clickCount) > 0 && !clickSuspect).length;
  return { opens: opened.length - opensSuspect, opensSuspect, clicks };
}

/** Who is really engaging: what came of the tracked mails to a record's people, beside the mails of its history. */
export function _computeEngagement(
  tracked: readonly TrackedSend[],
  emailHistory: readonly { status?: string; direction?: string; dir?: string; inbound?: boolean }[],
  ids: readonly string[],
  emails: readonly string[],
): TrackingSummary & { replies: number } {
  const [people, addresses] = [new Set(ids), new Set(emails.flatMap((email) => email.trim().toLowerCase() || []))];
  const theirs = tracked.filter(
    ({ contactId, toKey }) => (contactId && people.has(contactId)) || addresses.has(toKey?.toLowerCase() ?? ''),
  );
  const replies = emailHistory.filter(
    ({ status, direction, dir, inbound }) => status?.toLowerCase() === 'replied' || (direction ?? dir) === 'in' || inbound,
  );
  return { sends: emailHistory.length, ...opensAndClicks(theirs), replies: replies.length };
}
