import { _emailHeaderAddrs, everyAddress } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isAmongUs, type Activity } from './activity.ts';
import type { Colleague } from './internal-routes.ts';

/** Whom a note or a meeting is between: the user's own team, or the team and an account. */
export interface MeetingScope {
  internal: boolean;
  /** The addresses of the user's own domains in the text. */
  teamEmails: string[];
  reason: 'same-domain attendees' | 'internal phrasing' | '';
  externalEmails: number;
}

const amongUs = new RegExp(rawLines`
  \b(?:
    internal|(?:our|my) team|team (?:sync|huddle|standup)|stand-?up|debrief|(?:deal|pipeline|account) review|war ?room|
    sync(?:ed)? (?:with|w/?) (?:(?:the|our) )?team
  )\b
`);
/** "They have an internal meeting on Friday" tells of the other side. */
const withThem = new RegExp(rawLines`
  \b(?:
    (?:their|your) team|the (?:customer|client|prospect|account)|with (?:the )?(?:customer|client|prospect|vendor)|
    (?:they|their|he|she|his|her)\b(?:(?!\b(?:we|our|my|us)\b)[^.!?\n]){0,60}\binternal
  )\b
`);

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

/** The guests of a meeting, as invitations and people write them. */
export function guestsOf({ attendees }: Activity): Colleague[] {
  const list = Array.isArray(attendees) ? attendees : [attendees];
  return list.flatMap((one) => {
    if (typeof one !== 'object' || one === null) return _emailHeaderAddrs(one);
    const { email = '', name = '' } = one as Partial<Colleague>;
    return email ? [{ email: email.toLowerCase(), name }] : [];
  });
}

/** Whether the user's own side was among itself: by its type, or because nobody else was asked to come. */
export function isInternalMeeting(activity: Activity, domains: readonly string[]): boolean {
  if (isAmongUs(activity)) return true;
  const guests = guestsOf(activity).map(({ email }) => email);
  return guests.length > 0 && _meetingScope(`${activity.subject ?? ''} ${guests.join(' ')}`, domains).internal;
}
