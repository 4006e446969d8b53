import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _zvSendClass, timeOf, type EmailSend } from '#mail/mailbox/shared/message.ts';
import { hasStatus } from '#outreach/sequences/shared/scheduled-email.ts';
import type { RelayBounce } from '#outreach/tracking/shared/relay-bounce.ts';
import { genuineOpens } from '#outreach/tracking/shared/scanner-clicks.ts';
import type { EmailTrack } from '#outreach/tracking/shared/track.ts';
import { registrationState, type EventRecord, sequencesOf } from '../shared/event.ts';
import {
  type EventMailLog,
  isIssue,
  type IssueGroup,
  type LoggedSend,
  type MailCounts,
  type MailOutcome,
  ORDER,
} from '../shared/mail-log.ts';

type Track = EmailTrack | null | undefined;

export function clicksOf(track: Track): number {
  return track?.clickSuspect ? 0 : Math.max(0, track?.clickCount ?? 0);
}

export function statusOf(
  { sentAt = '', status: sendStatus }: Pick<EmailSend, 'sentAt' | 'status'>,
  track: Track,
  bounce: { kind?: string } | null | undefined,
  contact: Pick<Contact, 'status' | 'lastBounceAt'> | null | undefined,
): MailOutcome {
  const kind = (bounce ?? track?.bounce)?.kind;
  if (kind === 'left') return 'left';
  // A filter or a full mailbox may refuse a mail for good; and without tracking the send alone tells that it came back.
  if (kind === 'hard' || track?.bounced || sendStatus === 'bounced') return 'bounced';
  if (kind === 'soft') return 'delayed';
  if (kind === 'ooo') return 'ooo';
  // Who left or bounced before the mail went was not reached by something else.
  const [status, leftAt, bouncedAt] = [comparable(contact?.status), firstText(contact ?? {}, 'leftCompanyAt'), contact?.lastBounceAt ?? ''];
  if (status === 'inactive' && leftAt && leftAt >= sentAt) return 'left';
  if ((status === 'undeliverable' || status === 'bounced') && bouncedAt && bouncedAt >= sentAt) return 'bounced';
  if (clicksOf(track)) return 'clicked';
  return genuineOpens(track) ? 'opened' : 'sent';
}

/** A mail that the cloud still holds, or that was taken back, has not gone. */
export const hasGone = (send: EmailSend): boolean => send.status !== 'handed' && _zvSendClass(send) !== 'unsent';

/** What was written to guests by hand, such as the invitations to an open house: it belongs to no sequence. */
export async function writtenByHand({ store }: Pick<App, 'store'>, eventId: string): Promise<EmailSend[]> {
  return (await store.find('email_send', { eventId })).filter((send) => !send.sequenceId && hasGone(send));
}

interface Seen extends LoggedSend {
  bounce: Partial<Pick<RelayBounce, 'reason' | 'code'>> | undefined;
  scanned: boolean;
  clicks: number;
}

function groupsOf(issues: readonly Seen[]): IssueGroup[] {
  const people = Map.groupBy(issues, ({ contactId, to }) => contactId || to);
  return [...people.values()].map((rows) => {
    const [latest] = rows;
    const worst = rows.toSorted((a, b) => ORDER.indexOf(a.status) - ORDER.indexOf(b.status))[0]!;
    const { name, company, step, subject, contactId, at } = latest!;
    return {
      name,
      company,
      contactId,
      step: step || subject,
      latestAt: at,
      count: rows.length,
      addresses: [...new Set(rows.map(({ to }) => to))],
      why: worst.bounce?.reason ?? '',
      code: worst.bounce?.code ?? '',
      status: worst.status,
    };
  });
}

function daysOf(rows: readonly Seen[], now: number): EventMailLog['days'] {
  const [first] = rows
    .map(({ at }) => at)
    .filter(Boolean)
    .toSorted();
  if (!first) return [];
  const byDay = Map.groupBy(rows, ({ at }) => localDay(new Date(at)));
  const days: EventMailLog['days'] = [];
  for (const day = new Date(first); days.length < 366 && localDay(day) <= localDay(new Date(now)); day.setDate(day.getDate() + 1)) {
    const ofDay = byDay.get(localDay(day)) ?? [];
    const count = (is: (row: Seen) => boolean): number => ofDay.filter(is).length;
    days.push({
      day: localDay(day),
      sent: ofDay.length,
      opened: count(({ opens }) => opens > 0),
      issues: count(({ status }) => isIssue(status)),
    });
  }
  return days;
}

export interface EventMailLogReader {
  log(event: EventRecord, options?: { limit?: number | undefined }): Promise<EventMailLog>;
}

export function makeEventMailLog({ store, now }: Pick<App, 'store' | 'now'>): EventMailLogReader {
  async function seen(send: EmailSend): Promise<Seen> {
    const { trackId = '', contactId = '', followupId = '', subject = '' } = send;
    const [track, bounce] = [store.get('email_track', trackId), store.get('relay_bounce', trackId)];
    const person = store.get('contact', contactId);
    const to = firstText(send, 'contactEmail', 'email', 'to').toLowerCase();
    const name = person ? displayName('contact', person) : firstText(send, 'contactName');
    const mail = store.get('followup', followupId)?.name ?? '';
    return {
      name,
      to,
      company: person?.company ?? '',
      step: mail.includes(' — ') ? mail.slice(mail.indexOf(' — ') + 3) : mail,
      subject,
      opens: genuineOpens(track),
      clicks: clicksOf(track),
      scanned: Boolean(track?.clickSuspect && track.clickCount),
      at: timeOf(send),
      status: statusOf({ sentAt: timeOf(send), status: send.status }, track, bounce, person),
      contactId: person ? contactId : '',
      bounce: bounce ?? track?.bounce,
    };
  }

  return {
    async log(event, { limit = 150 } = {}) {
      const rows: Seen[] = [];
      const cancelled: EventMailLog['cancelled'] = [];
      let queued = 0;
      for (const send of await writtenByHand({ store }, event.id)) rows.push(await seen(send));
      for (const sequenceId of sequencesOf(event)) {
        for (const send of await store.find('email_send', { sequenceId })) {
          await pause();
          if (hasGone(send)) rows.push(await seen(send));
        }
        for (const row of await store.find('scheduled_email', { sequenceId })) {
          if (hasStatus(row, ['pending', 'paused', 'handed'])) queued += 1;
          const { contactId = '', cancelReason = '' } = row;
          if (row.status !== 'cancelled' || !/^(?:bounced|left company)$/.test(cancelReason)) continue;
          cancelled.push({ name: displayName('contact', store.get('contact', contactId) ?? {}), contactId, reason: cancelReason });
        }
      }
      rows.sort((a, b) => b.at.localeCompare(a.at));
      const count = (is: (row: Seen) => boolean): number => rows.filter(is).length;
      const of = (status: MailOutcome): number => count((row) => row.status === status);
      const counts: MailCounts = {
        sent: rows.length,
        delivered: rows.length - of('bounced'),
        opened: count(({ opens }) => opens > 0),
        clicked: count(({ clicks }) => clicks > 0),
        scanned: count(({ scanned }) => scanned),
        bounced: of('bounced'),
        left: of('left'),
        ooo: of('ooo'),
        delayed: of('delayed'),
      };
      const guests = (await store.find('lead', { eventId: event.id })).filter(({ status }) => registrationState(status) === 'registered');
      const addresses = new Set(guests.map(({ email }) => comparable(email)).filter(Boolean));
      const people = new Set(guests.flatMap(({ contactId }) => contactId || []));
      const recipients = new Set(rows.map(({ to }) => to).filter(Boolean));
      const came = new Set(rows.flatMap(({ to, contactId }) => (to && (addresses.has(comparable(to)) || people.has(contactId)) ? to : [])));
      const shown = ({ bounce: _bounce, scanned: _scanned, clicks: _clicks, ...row }: Seen): LoggedSend => row;
      const issues = rows.filter(({ status }) => isIssue(status));
      return {
        ok: true,
        sent: rows.slice(0, limit).map(shown),
        issues: issues.slice(0, limit).map(shown),
        issueGroups: groupsOf(issues).slice(0, limit),
        cancelled,
        counts,
        queued,
        registered: came.size,
        registeredTotal: guests.length,
        recipients: recipients.size,
        days: daysOf(rows, now()),
      };
    },
  };
}
