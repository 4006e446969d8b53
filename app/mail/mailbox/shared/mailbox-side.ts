import type { Config } from '#core/shared/config.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { plainAddress, presync } from './account-query.ts';
import { _domainFromEmail } from './domain-from-email.ts';
import { isFreeMail } from './free-mail.ts';
import type { MailRow } from './message.ts';
import { _ownMailIdentity } from './own-mail.ts';

export type Side = 'work' | 'life';

/** The side of a mailbox: as the user tagged it, else as its domain tells. Empty when it is on both. */
export function _modeTagOf(address: string, modeAccounts: Config['modeAccounts'] = {}): Side | '' {
  const account = address.trim().toLowerCase();
  const tag = Object.hasOwn(modeAccounts, account) ? modeAccounts[account] : undefined;
  if (tag === 'work' || tag === 'life') return tag;
  const domain = _domainFromEmail(account);
  if (tag === 'both' || !domain) return '';
  return isFreeMail(domain) ? 'life' : 'work';
}

/** The mailbox that received or sent a mail; for one that names none, the own address that it went to or left from. Else empty. */
export function mailboxOf(message: Partial<MailRow>, direction: 'in' | 'out', config: Config): string {
  if (message.accountEmail) return message.accountEmail;
  const lines = direction === 'out' ? [message.from] : [message.to, message.cc];
  const own = new Set(_ownMailIdentity(config).emails);
  return lines.flatMap(_emailHeaderAddrs).find(({ email }) => own.has(email))?.email ?? '';
}

/** The side of that mailbox. */
export function _mailAcctSide(message: Partial<MailRow>, direction: 'in' | 'out', config: Config): Side | '' {
  return _modeTagOf(mailboxOf(message, direction, config), config.modeAccounts);
}

export function connectedMailboxes({ gmailEmail, outlookOAuth, outlookAccount, extraInboxes = [] }: Config): string[] {
  const all = [gmailEmail, outlookAccount || outlookOAuth?.account, ...extraInboxes.map(({ email }) => email)];
  return [...new Set(all.map(plainAddress).filter(Boolean))];
}

/** Whose mail is on file: that of the mailboxes, now and before, and imported history. */
export function listedAccounts(config: Config): string[] {
  return [...new Set([...connectedMailboxes(config), ...(config.mailboxesRead ?? []), presync])];
}

/** On which side an account's mail is listed; empty for both. Imported mail is work until the user says otherwise. */
export function listedOn(account: string, tags: Config['modeAccounts'] = {}): Side | '' {
  return _modeTagOf(account, tags) || (account === presync && tags[presync] !== 'both' ? 'work' : '');
}

/** The account query of a side: empty for every mailbox, `__none__` where it has none. */
export function accountsListedOn(side: Side, config: Config): string {
  const known = listedAccounts(config);
  const admitted = known.filter((account) => ['', side].includes(listedOn(account, config.modeAccounts)));
  return admitted.length === known.length ? '' : admitted.join(',') || '__none__';
}

/** Who has no mailbox for work works from the one they have. */
export function hasWorkMailbox(config: Config): boolean {
  return connectedMailboxes(config).some((account) => listedOn(account, config.modeAccounts) !== 'life');
}

/** Who has no private mailbox has their own life in the one they have. */
export function hasLifeMailbox(config: Config): boolean {
  return connectedMailboxes(config).some((account) => listedOn(account, config.modeAccounts) !== 'work');
}

/** The account query of the user's work. */
export function workAccounts(config: Config): string {
  return hasWorkMailbox(config) ? accountsListedOn('work', config) : '';
}

/** Whether a mail came to or left the user's private mailbox, beside which they have one for work. */
export function isPrivateMail(mail: Partial<MailRow>, direction: 'in' | 'out', config: Config): boolean {
  return _mailAcctSide(mail, direction, config) === 'life' && hasWorkMailbox(config);
}
export const isPrivateSend = (mail: Partial<MailRow>, config: Config): boolean => isPrivateMail(mail, 'out', config);
