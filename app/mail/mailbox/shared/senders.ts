import type { Config } from '#core/shared/config.ts';
import { plainAddress } from './account-query.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The mailboxes that mail can leave from, the usual one first. The server works it out for the windows, which never see a sign-in. */
    sendsFrom: string[];
  }
}

/** Where a mail leaves from that is to leave from this mailbox: from the usual one, where it can't send. */
export function leavingFrom({ sendsFrom = [] }: Config, wanted: string = ''): string {
  const account = plainAddress(wanted);
  return sendsFrom.includes(account) ? account : (sendsFrom[0] ?? account);
}

/** The mailboxes beside the usual one that mail can leave from, with the name that the user gave each. */
export function otherSenders({ sendsFrom = [], extraInboxes = [] }: Config): { email: string; name: string }[] {
  return sendsFrom.slice(1).map((email) => ({ email, name: extraInboxes.find((one) => plainAddress(one.email) === email)?.label ?? '' }));
}
