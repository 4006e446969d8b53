import { address, type OutsideService } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { isFreeMail } from './free-mail.ts';

interface Provider {
  imap: OutsideService;
  smtp: OutsideService;
  sentFolder: string;
}

/** The providers whose servers the app knows, by the settings that hold their addresses. */
export const _EMAIL_PROVIDERS: { readonly [key: string]: Provider } = {
  gmail: { imap: 'gmailImapUrl', smtp: 'gmailSmtpUrl', sentFolder: '[Gmail]/Sent Mail' },
  outlook: { imap: 'outlookImapUrl', smtp: 'outlookSmtpUrl', sentFolder: 'Sent Items' },
};

export interface MailServer {
  host: string;
  port: number;
  /** TLS from the first byte; otherwise the connection must turn to TLS before anything is said on it. */
  secure: boolean;
}

type Maker = 'google' | 'microsoft';
const mailDomains: Record<Maker, string[]> = {
  google: ['gmail.com', 'googlemail.com', 'google.com'],
  microsoft: ['outlook.com', 'hotmail.com', 'live.com', 'office365.com'],
};

/** Whether a host is one of this maker's mail servers. */
export function isHostOf(maker: Maker, host: string): boolean {
  const name = host.trim().toLowerCase();
  return mailDomains[maker].some((domain) => name === domain || name.endsWith(`.${domain}`));
}

/** Providers show an app password in groups of four; a password of one's own may hold blanks. */
export function plainPassword(typed = ''): string {
  const password = typed.trim();
  return /^[a-z\d]{4}(\s+[a-z\d]{4}){2,}$/i.test(password) ? password.replace(/\s/g, '') : password;
}

const microsoftMail = /@(?:outlook|hotmail|live|msn)\.[a-z.]+$/i;

/** A firm's own domain may well be at Google; Yahoo's and GMX's are not, and no password for them may go there. */
function providerOf(account: string): string {
  const domain = account.slice(account.indexOf('@') + 1);
  if (microsoftMail.test(account)) return 'outlook';
  return isFreeMail(domain) && !isHostOf('google', domain) ? 'custom' : 'gmail';
}

/** The chosen provider. A configuration that was typed in anew has the credentials without the choice, and still works. */
export function _emailProviderEff({ emailProvider, imapHost, gmailEmail = '', gmailLoginAs }: Config): string {
  if (emailProvider?.trim()) return emailProvider.trim().toLowerCase();
  return imapHost?.trim() ? 'custom' : providerOf(gmailLoginAs?.trim() || gmailEmail.trim());
}

function hasOwnServers(provider: string): boolean {
  return provider === 'custom' || provider === 'imap';
}

const usualPort = { imap: 993, smtp: 465 };
/** The ports on which a connection begins in the clear, to turn to TLS; every other speaks TLS from its first byte. */
const startTlsPorts = new Set([143, 25, 587, 2525]);

/** The server of the primary mailbox; null when the provider is unknown or has no host yet. */
export function mailServer(config: Config, protocol: 'imap' | 'smtp'): MailServer | null {
  const provider = _emailProviderEff(config);
  if (!hasOwnServers(provider)) return knownServer(config, provider, protocol);
  const typed = config[`${protocol}Host`]?.trim() ?? '';
  // Copied from a provider's page, a name may come as an address or with its port.
  const named = URL.parse(`https://${typed.replace(/^[a-z]+:\/\//i, '')}`);
  const host = named?.hostname || typed;
  const port = parseInt(String(config[`${protocol}Port`] ?? ''), 10) || Number(named?.port) || usualPort[protocol];
  return host ? { host, port, secure: !startTlsPorts.has(port) } : null;
}

export function knownServer(config: Config, provider: string, protocol: 'imap' | 'smtp'): MailServer | null {
  const known = Object.hasOwn(_EMAIL_PROVIDERS, provider) && _EMAIL_PROVIDERS[provider];
  const url = known && URL.parse(address(config, known[protocol]));
  if (!url) return null;
  return { host: url.hostname, port: Number(url.port) || usualPort[protocol], secure: url.protocol === `${protocol}s:` };
}
