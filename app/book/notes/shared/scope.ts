import { everyAddress } from '#core/shared/header-addresses.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';

/** Whom a note or a meeting is between: the user's own team, or the team and an account. */
export interface MeetingScope {
  internal: boolean;
  /** The addresses of the user's own domains in the text. */
  teamEmails: string[];
  reason: 'same-domain attendees' | 'internal phrasing' | '';
  externalEmails: number;
}

const amongUs =
  /\b(?:internal|(?:our|my) team|team (?:sync|huddle|standup)|stand-?up|debrief|(?:deal|pipeline|account) review|war ?room|sync(?:ed)? (?:with|w\/?) (?:(?:the|our) )?team)\b/;
const withThem = /\b(?:(?:their|your) team|the (?:customer|client|prospect|account)|with (?:the )?(?:customer|client|prospect|vendor))\b/;

export function _meetingScope(given: string, ownDomain?: string | readonly string[]): MeetingScope {
  const text = given.toLowerCase();
  const own = new Set([ownDomain ?? []].flat());
  const emails = [...new Set(text.match(everyAddress) ?? [])];
  const teamEmails = emails.filter((email) => own.has(_domainFromEmail(email)));
  const externalEmails = emails.length - teamEmails.length;
  const found = { teamEmails, externalEmails };
  if (!externalEmails && teamEmails.length) return { ...found, internal: true, reason: 'same-domain attendees' };
  if (!externalEmails && amongUs.test(text) && !withThem.test(text)) return { ...found, internal: true, reason: 'internal phrasing' };
  return { ...found, internal: false, reason: '' };
}
