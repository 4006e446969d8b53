import { firstAddress } from '#core/shared/header-addresses.ts';

const noReply = 'no-?reply|do-?not-?reply';
const machine = new RegExp(
  `(?:^|[._+-])(?:${noReply}|mailer-daemon|postmaster|bounces?|auto-?confirm|auto-?reply)(?:$|[._+-])|(?:${noReply})$`,
);

/** Whether a machine answers for an address, so that nobody reads a reply. */
export function noAnswerAddress(address: string): boolean {
  return machine.test(firstAddress(address).replace(/@.*/, ''));
}
