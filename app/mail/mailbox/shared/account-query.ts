import type { Config } from '#core/shared/config.ts';
import type { AnyMail } from './message.ts';
import { ZV_SYSTEM_DOMAINS } from './system-mail.ts';

/** The account of imported history, which belongs to no mailbox. */
export const presync = '__presync__';

export const plainAddress = (address: unknown): string =>
  String(address ?? '')
    .trim()
    .toLowerCase();

const imported = /import|history|backfill|migrate|^(?:outlook|eml)$/i;

/** Whether a mail is imported history: no mailbox synced it, and it belongs to none. */
export function _mailIsPresync({ accountEmail, source, kind }: Pick<AnyMail, 'accountEmail' | 'source' | 'kind'>): boolean {
  return !accountEmail && [source, kind].some((origin) => imported.test(origin ?? ''));
}

const relayWays = new Set(['events-relay', 'system-relay', 'relay']);
const relayAddresses = new Set(['events', 'zones', 'notices', 'mail'].map((name) => `${name}@${ZV_SYSTEM_DOMAINS[0]}`));
type Relayed = Pick<AnyMail, 'via' | 'accountEmail' | 'fromAddr'>;

/** Whether one of the app's services sent a mail for the user. It counts as the primary mailbox's, and keeps its real sender. */
export function isRelaySend({ via, accountEmail, fromAddr }: Relayed): boolean {
  return relayWays.has(plainAddress(via)) || relayAddresses.has(plainAddress(accountEmail || fromAddr));
}

/** "via events@" for a relay send; empty for any other mail. */
export function relayLabel(mail: Relayed): string {
  if (!isRelaySend(mail)) return '';
  const address = plainAddress(mail.accountEmail || mail.fromAddr);
  return address ? `via ${address.split('@')[0]}@` : 'via relay';
}

export function primaryMailbox({ gmailEmail, outlookOAuth, outlookAccount }: Config): string {
  return plainAddress(gmailEmail) || plainAddress(outlookOAuth?.account || outlookAccount);
}

/** Whether Microsoft's sign-in connects the mailbox that has a password here too: the password may be taken no more. */
export function hasMovedToMicrosoft({ gmailEmail, outlookOAuth, outlookAccount }: Config): boolean {
  const signedIn = plainAddress(outlookOAuth?.account || outlookAccount);
  return signedIn !== '' && signedIn === plainAddress(gmailEmail);
}

/** Whose mail something is: a message, or a group of the mail index. */
export interface Mailboxed {
  /** The mailbox; empty for the primary one. */
  box: string;
  /** Imported history. */
  pre: 0 | 1;
}

export function mailboxOf(mail: Relayed & Pick<AnyMail, 'source' | 'kind'>): Mailboxed {
  return { box: isRelaySend(mail) ? '' : plainAddress(mail.accountEmail), pre: _mailIsPresync(mail) ? 1 : 0 };
}

/**
 * The test of an account query, by which a list names whose mail it shows: empty for all, `__none__`, `__presync__`, one
 * address, or several of these between commas.
 */
export function accountFilter(query: string, primary: string): (mail: Mailboxed) => boolean {
  if (!query.trim()) return () => true;
  const wanted = new Set(query.split(',').map(plainAddress).filter(Boolean));
  const tellsHistoryApart = query.includes(',') || wanted.has(presync);
  return function _mxKeep({ box, pre }) {
    return wanted.has(pre && tellsHistoryApart ? presync : box || primary);
  };
}
