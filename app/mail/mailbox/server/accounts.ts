import type { Config } from '#core/shared/config.ts';
import { knownServer, mailServer, plainPassword, type MailServer } from '../shared/providers.ts';

/** A mail server and how to sign in there. */
export interface MailLogin extends MailServer {
  user: string;
  pass: string;
}

/** A mailbox that the app reaches with a password. */
export interface MailAccount {
  /** Its address, in lower case. */
  email: string;
  options: MailLogin;
  isPrimary: boolean;
}

export type Protocol = 'imap' | 'smtp';

/** The account to sign in as: an alias has no mailbox of its own. */
export function _mailLogin({ gmailLoginAs, gmailEmail }: Config): string {
  return gmailLoginAs?.trim() || gmailEmail?.trim() || '';
}

/** How to reach the primary mailbox; null while something is missing. */
export function primaryLogin(config: Config | null, protocol: Protocol): MailLogin | null {
  const server = config && mailServer(config, protocol);
  const user = config ? _mailLogin(config) : '';
  const pass = plainPassword(config?.gmailAppPassword);
  return server && user && pass ? { ...server, user, pass } : null;
}

/** Every mailbox that the app can sign in to, the primary first. A linked one never uses another's password. */
export function mailAccounts(config: Config, protocol: Protocol): MailAccount[] {
  const primary = primaryLogin(config, protocol);
  const primaryEmail = config.gmailEmail?.trim().toLowerCase() || primary?.user.toLowerCase() || '';
  const linked = (config.extraInboxes ?? []).flatMap(({ email, appPassword, provider = '' }): MailAccount[] => {
    const server = knownServer(config, provider, protocol) ?? primary ?? knownServer(config, 'gmail', protocol);
    const user = email?.trim() ?? '';
    const pass = plainPassword(appPassword);
    if (!server || !user || !pass || user.toLowerCase() === primaryEmail) return [];
    const { host, port, secure } = server;
    return [{ email: user.toLowerCase(), options: { host, port, secure, user, pass }, isPrimary: false }];
  });
  return [...(primary ? [{ email: primaryEmail, options: primary, isPrimary: true }] : []), ...linked];
}
