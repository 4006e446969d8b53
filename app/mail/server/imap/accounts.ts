import type { Config } from '#core/shared/config.ts';
import { knownServer, mailServer, type MailServer } from '../../shared/providers.ts';

export interface ImapOptions extends MailServer {
  user: string;
  pass: string;
}

/** A mailbox that is read by IMAP. */
export interface ImapAccount {
  /** Its address, in lower case. */
  email: string;
  options: ImapOptions;
  isPrimary: boolean;
}

const plainPassword = (password = ''): string => password.replace(/\s/g, '');

/** The account to sign in as: an alias has no mailbox of its own. */
export function _mailLogin({ gmailLoginAs, gmailEmail }: Config): string {
  return gmailLoginAs?.trim() || gmailEmail?.trim() || '';
}

/** How to reach the primary mailbox; null while something is missing. */
export function _imapOptsFromCfg(config: Config | null): ImapOptions | null {
  const server = config && mailServer(config, 'imap');
  const user = config ? _mailLogin(config) : '';
  const pass = plainPassword(config?.gmailAppPassword);
  return server && user && pass ? { ...server, user, pass } : null;
}

/** Every mailbox that the app can sign in to, the primary first. A linked one never uses another's password. */
export function imapAccounts(config: Config): ImapAccount[] {
  const primary = _imapOptsFromCfg(config);
  const primaryEmail = config.gmailEmail?.trim().toLowerCase() || primary?.user.toLowerCase() || '';
  const linked = (config.extraInboxes ?? []).flatMap(({ email, appPassword, provider = '' }): ImapAccount[] => {
    const server = knownServer(config, provider, 'imap') ?? primary ?? knownServer(config, 'gmail', 'imap');
    const user = email?.trim() ?? '';
    const pass = plainPassword(appPassword);
    if (!server || !user || !pass || user.toLowerCase() === primaryEmail) return [];
    const { host, port, secure } = server;
    return [{ email: user.toLowerCase(), options: { host, port, secure, user, pass }, isPrimary: false }];
  });
  return [...(primary ? [{ email: primaryEmail, options: primary, isPrimary: true }] : []), ...linked];
}
