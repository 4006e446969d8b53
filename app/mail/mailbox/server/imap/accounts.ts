import type { Config } from '#core/shared/config.ts';
import { mailAccounts, primaryLogin, type MailAccount, type MailLogin } from '../accounts.ts';

export type ImapOptions = MailLogin;
/** A mailbox that is read by IMAP. */
export type ImapAccount = MailAccount;

/** How to reach the primary mailbox; null while something is missing. */
export function _imapOptsFromCfg(config: Config | null): ImapOptions | null {
  return primaryLogin(config, 'imap');
}

/** Without the mailbox that Microsoft's sign-in connects: it takes no password from other programs. */
export function imapAccounts(config: Config): ImapAccount[] {
  const signedIn = config.outlookOAuth?.refreshToken && config.outlookOAuth.account?.toLowerCase();
  return mailAccounts(config, 'imap').filter(({ email }) => email !== signedIn);
}
