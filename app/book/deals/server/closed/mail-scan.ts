import { firstAddress } from '#core/shared/header-addresses.ts';
import { _mailHappened, directionOf, otherAddress, timeOf, type AnyMail, type MailTable } from '#mail/mailbox/shared/message.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';

/** What was written while a deal was open. */
export interface MailScan {
  sent: number;
  received: number;
  /** Those that a person wrote. */
  replies: number;
  /** Addresses of the deal's people who wrote, and of others who did. */
  engaged: Set<string>;
  others: Set<string>;
}

const answeredByMachine =
  /^\W*(?:(?:this is an )?auto(?:matic|mated)? ?-?(?:reply|response|message)|i am (?:currently )?out of (?:the )?office)/i;

/** Reads the mails of both tables; what the app sent comes back from the mailbox as a copy, and counts once. */
export function scanMail(
  tables: readonly (readonly [MailTable, readonly AnyMail[]])[],
  [from, to]: readonly [number, number],
  dealAddresses: ReadonlySet<string>,
): MailScan {
  const scan: MailScan = { sent: 0, received: 0, replies: 0, engaged: new Set(), others: new Set() };
  const seen = new Set<string>();
  for (const [table, mails] of tables)
    for (const mail of mails) {
      const at = Date.parse(timeOf(mail));
      const key = mail.messageId || mail.id;
      if (seen.has(key) || !_mailHappened(mail) || !(at >= from && at <= to)) continue;
      seen.add(key);
      if (directionOf(mail, table) === 'out') {
        scan.sent += 1;
        continue;
      }
      scan.received += 1;
      const { body = '', bodyText = body }: AnyMail & { bodyText?: string } = mail;
      if (!isWritten(mail) || answeredByMachine.test(bodyText.trimStart().slice(0, 200))) continue;
      scan.replies += 1;
      const sender = otherAddress(mail) || firstAddress(mail.addr ?? '');
      if (sender) (dealAddresses.has(sender) ? scan.engaged : scan.others).add(sender);
    }
  return scan;
}
