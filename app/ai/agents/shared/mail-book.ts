/** Mail as the jobs read it: by its headers, with whole addresses and whole domains. */
import { everyAddress, firstAddress } from '#core/shared/header-addresses.ts';
import { activityTime, isAmongUs, type Activity } from '#book/notes/shared/activity.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _isMeetingType } from '#day/calendar/shared/activity-types.ts';
import { isMeeting as hasItsHour } from '#day/meetings/shared/log.ts';
import { _inboxCleanSubject, _mailMsgIds, bare } from '#mail/inbox/shared/turns/threads.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { directionOf, timeOf, type AnyMail } from '#mail/mailbox/shared/message.ts';
import { calendarPrefix } from '#mail/mailbox/shared/reading/languages.ts';
import { DAY } from './days.ts';

export interface Mail {
  /** Shared: change none. Its body is read from disk when somebody looks. */
  row: AnyMail;
  isIn: boolean;
  at: number;
  /** Empty on one that went out. */
  from: string;
  /** Everyone on it. */
  addresses: string[];
}

export const addressesIn = (text: unknown): string[] => [
  ...(String(text ?? '')
    .toLowerCase()
    .match(everyAddress) ?? []),
];

/** An address's domain where that tells who somebody works for; empty for a free provider's. */
export function workDomain(address: string): string {
  const domain = _domainFromEmail(address);
  return isFreeMail(domain) ? '' : domain;
}

export function mailOf(row: AnyMail): Mail {
  const isIn = directionOf(row, row.status || row.sentAt ? 'email_send' : 'email') === 'in';
  const from = isIn ? firstAddress(firstText(row, 'from', 'fromAddr', 'addr', 'contactEmail')) : '';
  const addresses = new Set(addressesIn([from, row.to, row.cc, row.addr, row.contactEmail].join(' ')));
  return { row, isIn, at: Date.parse(timeOf(row)) || 0, from, addresses: [...addresses] };
}

const plainSubject = (subject = ''): string => comparable(_inboxCleanSubject(subject));
/** Whatever a mail program put before them. */
export const isSameSubject = (one?: string, other?: string): boolean => plainSubject(one) === plainSubject(other);

/** Built once a run, so that no job reads all mail for one person. */
export class MailBook {
  readonly received: Mail[] = [];
  readonly #byAddress = new Map<string, Mail[]>();
  readonly #lastByDomain = new Map<string, number>();
  /** By Message-ID, when the user last wrote in its thread. */
  readonly #repliedAt = new Map<string, number>();

  add(mail: Mail): void {
    const { inReplyTo = '', references = '' } = mail.row;
    const later = (times: Map<string, number>, key: string): unknown => times.set(key, Math.max(times.get(key) ?? 0, mail.at));
    if (mail.isIn) this.received.push(mail);
    else for (const id of _mailMsgIds({ inReplyTo, references })) later(this.#repliedAt, bare(id));
    for (const address of mail.addresses) {
      if (!this.#byAddress.get(address)?.push(mail)) this.#byAddress.set(address, [mail]);
      later(this.#lastByDomain, workDomain(address));
    }
  }

  with(address: string): readonly Mail[] {
    return this.#byAddress.get(address.toLowerCase()) ?? [];
  }

  /** When a mail last went to or came from somebody; 0 for never. */
  lastWith(address: string): number {
    return this.with(address).reduce((last, { at }) => Math.max(last, at), 0);
  }

  lastAtDomain(domain: string): number {
    return (domain && this.#lastByDomain.get(domain)) || 0;
  }

  /** Whether a mail of the user's after `since` is in its thread, or went to its sender under its subject. */
  answered(inbound: Mail, since: number = inbound.at): boolean {
    const id = bare(inbound.row.messageId?.trim() ?? '');
    if (id && (this.#repliedAt.get(id) ?? 0) > since) return true;
    return this.with(inbound.from).some(
      (mail) =>
        !mail.isIn &&
        mail.at > since &&
        (inbound.row.subject?.trim() ? isSameSubject(mail.row.subject, inbound.row.subject) : !inbound.row.id),
    );
  }
}

export const isMeeting = (activity: object): boolean =>
  firstText(activity, 'status') !== 'cancelled' && (_isMeetingType(firstText(activity, 'activityType', 'type')) || hasItsHour(activity));

const accepted = new RegExp(`^\\s*${calendarPrefix('accepted')}`, 'i');

/** Whether a meeting with a person, or with anyone at their company, was put on the calendar or accepted since a time. */
export function meetingBooked(
  mails: readonly Mail[],
  activities: readonly Activity[],
  person: { id: string; email?: string; companyId?: string },
  since: number,
): boolean {
  const address = person.email?.trim().toLowerCase() ?? '';
  const domain = workDomain(address);
  const isTheirs = ({ contactId, contactIds, companyId }: Activity): boolean =>
    contactId === person.id || contactIds?.includes(person.id) === true || (!!companyId && companyId === person.companyId);
  const accepts = ({ row, isIn, from }: Mail): boolean =>
    isIn && accepted.test(row.subject ?? '') && (from === address || (domain !== '' && workDomain(from) === domain));
  // One that is written down only now, or was held among the own side, is no date with them.
  const isAhead = (one: Activity): boolean =>
    !isAmongUs(one) && Date.parse(firstText(one, 'createdAt', 'date')) >= since && activityTime(one) > since - DAY;
  return (
    activities.some((one) => isMeeting(one) && isTheirs(one) && isAhead(one)) || mails.some((mail) => mail.at >= since && accepts(mail))
  );
}
