import type { Activity } from '#book/notes/shared/activity.ts';
import { _mailHappened, wasSent, type Email, type EmailSend } from '#mail/mailbox/shared/message.ts';

export type Tally = 'outbound' | 'inbound' | 'meetings' | 'activities';

/** Work that the user does alone is no touch; a mail is counted as a mail. */
const alone = /task|follow|email|internal/i;
const done: ReadonlySet<string> = new Set(['done', 'completed', 'closed']);

/** Whether an activity was only an attempt. */
export const reachedNobody = ({ outcome = '', subject = '' }: Pick<Activity, 'outcome' | 'subject'>): boolean =>
  /no.?answer|voice.?mail|not reached|no.?show|(?:didn['’]?t|did not) (?:show|answer|pick up)/i.test(`${outcome} ${subject}`);

/** What a held meeting or call counts as, and when it was; nothing for any other activity. */
export function heldActivity(activity: Activity): { counts: Tally[]; at: string | undefined } | null {
  const { activityType = '', status = '', ...times } = activity;
  if (reachedNobody(activity) || alone.test(activityType) || !(times.completedAt || done.has(status.toLowerCase()))) return null;
  const counts: Tally[] = /meet|demo|visit|on-?site/i.test(activityType) ? ['activities', 'meetings'] : ['activities'];
  return { counts, at: times.meetingStart || times.completedAt || times.date };
}

export interface ContactComm extends Record<Tally, number> {
  touches: { date: string; kind: Tally }[];
}

/** Adds up the mails and activities that the caller found for one person. What the app sent and its copy count once. */
export function _gatherContactComm(_person: object, mails: readonly (Email & EmailSend)[], activities: readonly Activity[]): ContactComm {
  const went = new Map(mails.filter(_mailHappened).map((mail) => [mail.messageId || mail.id, mail]));
  const ofMails = [...went.values()].map((mail): { counts: Tally[]; at: string | undefined } => {
    const isOwn = wasSent(mail) || (mail.status !== undefined && mail.status !== 'received');
    return { counts: [isOwn ? 'outbound' : 'inbound'], at: mail.sentAt || mail.date };
  });
  const sum: ContactComm = { outbound: 0, inbound: 0, meetings: 0, activities: 0, touches: [] };
  for (const { counts, at } of [...ofMails, ...activities.flatMap((activity) => heldActivity(activity) ?? [])]) {
    for (const count of counts) sum[count] += 1;
    if (at) sum.touches.push({ date: at, kind: counts.at(-1)! });
  }
  return sum;
}
