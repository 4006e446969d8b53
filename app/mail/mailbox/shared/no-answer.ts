import { firstAddress } from '#core/shared/header-addresses.ts';
import type { AnyMail } from './message.ts';

const noReply = 'no-?reply|do-?not-?reply';
const machine = new RegExp(
  `(?:^|[._+-])(?:${noReply}|mailer-daemon|postmaster|bounces?|auto-?confirm|auto-?reply)(?:$|[._+-])|(?:${noReply})$`,
);

/** Whether a machine answers for an address, so that nobody reads a reply. */
export function noAnswerAddress(address: string): boolean {
  return machine.test(firstAddress(address).replace(/@.*/, ''));
}

/** Whether a mail asks for no reply, so that it never counts as one that the user owes. */
export function noAnswerMail({ mailClass, from, addr, fromAddr }: Pick<AnyMail, 'mailClass' | 'from' | 'addr' | 'fromAddr'>): boolean {
  return mailClass === 'bulk' || noAnswerAddress(from || addr || fromAddr || '');
}
