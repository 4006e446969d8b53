/** Tells a delivery report from other mail, and reads it. */
import { everyAddress, firstAddress } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import type { Email } from '#mail/mailbox/shared/message.ts';

type Report = Pick<Email, 'from' | 'subject' | 'body' | 'dsnText' | 'plainAll'>;

const robot = /mailer[- ]daemon|postmaster|mail ?delivery/i;
const notDelivered = 'could ?n.?t be delivered';
const bounceSubject = new RegExp(
  rawLines`
    undeliverable|delivery (?:status notification|has failed|failure|incomplete)|returned mail|mail delivery (?:failed|subsystem)|
    failure notice|message not delivered|address not found|${notDelivered}|delivery_status
  `,
  'i',
);
const failurePhrases = [
  String.raw`final-recipient:|status:\s*5\.\d|diagnostic-code:|\b5\.[01]\.\d\b|(?:^|[\s>])55[0134](?:[\s-]|$)`,
  'user unknown|no such (?:user|recipient|mailbox)|recipient (?:address )?rejected|mailbox (?:unavailable|not found|is full)',
  `address (?:not found|rejected)|does ?n.?t exist|recipnotfound|wasn.?t delivered|${notDelivered}`,
];
const failure = new RegExp(failurePhrases.join('|'), 'im');
const delay =
  /\bdelay(?:ed)?\b|delivery incomplete|temporar(?:y|ily)|will (?:be retried|retry|keep trying|continue)|not (?:yet )?been delivered yet/i;

/** The first text of a report is often a banner alone, so all of them are read. */
export const textOfReport = ({ dsnText, plainAll, body }: Report): string => [dsnText, plainAll, body].filter(Boolean).join('\n');

export function _isBounceMessage(mail: Report): boolean {
  return (
    Boolean(mail.dsnText?.trim()) ||
    bounceSubject.test(mail.subject ?? '') ||
    (robot.test(mail.from ?? '') && failure.test(textOfReport(mail)))
  );
}

/** Whether a mail server wrote it. Anybody can head a mail "Undeliverable". */
export function isDeliveryReport(mail: Report): boolean {
  return _isBounceMessage(mail) && (Boolean(mail.dsnText?.trim()) || robot.test(mail.from ?? ''));
}

/** Whether the server has given up: a notice of delay, or of success, is a report too. */
export function isFinalFailure(mail: Report): boolean {
  const actions = [...textOfReport(mail).matchAll(/^action: *(\w+)/gim)].map(([, action]) => action?.toLowerCase());
  if (actions.length) return actions.includes('failed');
  const status = statusOf(mail);
  if (status) return status.startsWith('5');
  const told = `${mail.subject}\n${mail.body?.slice(0, 600)}`;
  return (
    !delay.test(told) && (failure.test(textOfReport(mail)) || /undeliver|fail|returned|not (?:delivered|found)/i.test(mail.subject ?? ''))
  );
}

const refusals = [
  String.raw`\b5\.(?:2\.[23]|3\.4|4\.(?:5|6|14)|6\.\d+)\b|\b4\.7\.\d|\b5\.7\.(?:2\d|30|[567]\d\d)\b`,
  '(?:mailbox|inbox|postfach|quota)[^\\n]{0,80} (?:full|voll|exceeded)|over ?quota|exceeded .{0,20}quota',
  '(?:message|mail)(?: size)? (?:is )?(?:too (?:large|big)|exceeds)|content restriction',
  String.raw`\bspam\b|spamhaus|unsolicited|black ?list|block ?list|\bblocked\b|polic(?:y|ies)\b|prohibit|reputation|client host|your ip\b`,
  String.raw`dmarc|\b(?:spf|dkim)\b|unauthenticated|(?:sending|hourly|daily|rate) (?:limit|quota)|limit for sending`,
];
const refusal = new RegExp(refusals.join('|'), 'i');

/** Whether the server takes no mail of this kind, none from here, or none at the moment: the mailbox is full, a filter refused it, or the sender has reached a limit. Its address is right. */
export function isRefusal(told: string): boolean {
  return refusal.test(told) && !/\b5\.1\.(?:[0-36]|10)\b|unknown|no such|n.t exist|not (?:found|exist)/i.test(told);
}

/** The status code of a report, such as 5.1.1; empty when it states none. */
export function statusOf(mail: Report): string {
  return /^status: *([245]\.\d+\.\d+)/im.exec(textOfReport(mail))?.[1] ?? '';
}

/** The server's own words on why, which may go over several lines; empty when the report has none. */
export function diagnosisOf({ dsnText = '' }: Report): string {
  const told = /^diagnostic-code:(?:[^;\n]*;)? *(.+(?:\n[ \t]+.+)*)/im.exec(dsnText)?.[1] ?? '';
  return told.replace(/\s+/g, ' ');
}

/** The address that failed, in lower case; empty when none is named. `sentSet` holds addresses that the user wrote to. */
export function _extractBouncedRecipient(mail: Report, sentSet: ReadonlySet<string> = new Set()): string {
  const text = `${textOfReport(mail)}\n${mail.subject ?? ''}`;
  // A report on several recipients has a paragraph for each.
  const failed = text.split(/\r?\n[ \t]*\r?\n/).find((paragraph) => /^action: *failed/im.test(paragraph)) ?? '';
  const statedIn = (told: string): string[] =>
    [...told.matchAll(/^[ \t]*(?:final|original)-recipient:(.*)$/gim)].map(([, address = '']) => firstAddress(address)).filter(Boolean);
  const stated = [statedIn(failed), statedIn(text)].find(({ length }) => length) ?? [];
  const named = addressesIn(mail);
  // The final one is where the recipient's server passed the mail on to.
  return (
    (stated.find((one) => sentSet.has(one)) ?? stated[0]) ||
    (named.find((one) => sentSet.has(one)) ?? named.find((one) => !robot.test(one)) ?? '')
  );
}

/** Each once, in their order. */
export function addressesIn(mail: Report): string[] {
  return [...new Set(`${textOfReport(mail)}\n${mail.subject ?? ''}`.toLowerCase().match(everyAddress))];
}
