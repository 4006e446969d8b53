/** The one rule of who waits for the user. */
import { firstAddress } from '#core/shared/header-addresses.ts';
import { nobodyAnswers } from '#mail/mailbox/shared/no-answer.ts';
import type { InboxMessage } from './message.ts';

export interface Surroundings {
  /** Whether somebody is on the user's own side. */
  ours(address: string): boolean;
  /** When the user last wrote to an address, in whichever conversation; empty for never. */
  lastSent(address: string): string;
}

/** The address that a message came from, in lower case. */
export const senderOf = ({ from, addr }: Pick<InboxMessage, 'from' | 'addr'>): string => firstAddress(from || addr || '');

/** Whether the user has written to the sender since, be it under another subject. */
export function answeredSince(last: InboxMessage | undefined, { lastSent }: Pick<Surroundings, 'lastSent'>): boolean {
  const sender = last?.dir === 'in' ? senderOf(last) : '';
  return sender !== '' && lastSent(sender) > (last?.at ?? '');
}

/** Whether a conversation waits on the user; its messages stand the newest first. */
export function threadNeeds(messages: readonly InboxMessage[], around: Surroundings): boolean {
  const [last] = messages;
  if (last?.dir !== 'in' || last.replied || last.noreply || last.done || last.archived) return false;
  return !around.ours(senderOf(last)) && !nobodyAnswers(last) && !answeredSince(last, around);
}
