import type { Config } from '#core/shared/config.ts';
import { mailAccounts, primaryLogin, type MailAccount, type MailLogin } from '../accounts.ts';

export type ImapOptions = MailLogin;
/** A mailbox that is read by IMAP. */
export type ImapAccount = MailAccount;

/** How to reach the primary mailbox; null while something is missing. */
export function _imapOptsFromCfg(config: Config | null): ImapOptions | null {
  return primaryLogin(config, 'imap');
}

export function imapAccounts(config: Config): ImapAccount[] {
  return mailAccounts(config, 'imap');
}
