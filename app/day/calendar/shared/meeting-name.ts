import { rawLines } from '#core/shared/raw-lines.ts';
import { calendarPrefix } from '#mail/mailbox/shared/reading/languages.ts';
import type { Meeting } from './meeting.ts';

const prefix = new RegExp(
  rawLines`
    ^\s*(?:
      (?:invitation|einladung|fwd?|wg|re|aw|updated|confirmed|new event|reminder)\s*:|
      ${calendarPrefix('accepted', 'declined', 'cancelled', 'changed')}
    )\s*
  `,
  'i',
);

/** A title without what answers and forwarded copies put before it. */
export function cleanName(title: string): string {
  const whole = title.trim().slice(0, 200);
  // Google Calendar adds when it is, and for whom.
  let name = whole.replace(/ @ \p{L}{2,4}\.? .*\d.*$/u, '');
  while (prefix.test(name)) name = name.replace(prefix, '');
  return name.trim() || whole;
}

/** What a meeting is called; one that was found in a mail has only that mail's subject. */
export const nameOfMeeting = ({ subject = '', emailId }: Meeting): string => (emailId ? cleanName(subject) : subject);
