import { ask } from '#core/page/ask.ts';
import { on, wrap } from '#core/page/handlers.ts';
import type { Config } from '#core/shared/config.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { hasMovedToMicrosoft } from '../../shared/account-query.ts';
import { _emailProviderEff } from '../../shared/providers.ts';
import { setValue, show, typed } from '#core/page/form-lines.ts';

/** The provider that the form names; empty when the address may tell. */
export function _zvProvEff(): string {
  return typed('cfgEmailProvider');
}

const services: Record<string, string> = { gmail: 'Gmail', outlook: 'Outlook' };

/** The connected mailbox in words, and why its mail can't be read, if so. */
function connection(config: Config): { connected: string; byPassword: boolean; trouble: string } {
  const { gmail, gmailEmail, gmailAppPassword, imapHost, smtpHost, outlookAccount } = config;
  const service = services[_emailProviderEff(config)] ?? (imapHost || smtpHost || 'your own servers');
  const byPassword = gmailEmail && gmailAppPassword && !hasMovedToMicrosoft(config) ? `${gmailEmail} via ${service}` : '';
  const byClient = gmail?.refreshToken ? 'Gmail via your own Google client' : '';
  const connected = byPassword || (outlookAccount && `${outlookAccount} via Microsoft sign-in`) || byClient;
  const account = (byPassword && gmailEmail?.trim()) || outlookAccount || 'Gmail';
  return { connected, byPassword: Boolean(byPassword), trouble: config.mailTrouble?.[account.toLowerCase()] ?? '' };
}

function sayConnected({ connected, trouble }: ReturnType<typeof connection>): void {
  // What can't be read may have to be connected in another way.
  show('zvProvChooser', !connected || trouble !== '');
  const banner = document.getElementById('zvMailConnectedBanner');
  const text = document.getElementById('zvMailConnectedText');
  if (!banner || !text) return;
  const whole = trouble ? `The mail of ${connected} can’t be read: ${trouble}` : `Connected: ${connected}`;
  text.textContent = connected ? whole : '';
  banner.className = `row ${trouble ? 'late' : 'ok'}`;
  banner.querySelector('svg')?.toggleAttribute('hidden', Boolean(trouble));
}

wrap('onEvent', 'mail accounts', (before) => (event) => {
  if (event.type === 'config_changed' && document.getElementById('zvMailConnectedText')) void followMailbox();
  before(event);
});

async function followMailbox(): Promise<void> {
  const config = await ask(readConfig, {});
  const now = 'error' in config ? undefined : connection(config);
  // Where there is no mailbox, the company's sign-in may have written there.
  if (now?.connected) sayConnected(now);
}

/** Names the connected mailbox, or asks for one. */
export function _zvMailProviderInit(config: Config): void {
  const { outlookAccount } = config;
  const now = connection(config);
  const { connected, byPassword } = now;
  sayConnected(now);
  show('zvMailConnectedBanner', Boolean(connected));
  if (connected) _zvProvPick(!byPassword && outlookAccount ? 'outlook' : 'gmail');
  // Connected beside another mailbox, it is still to be reached.
  if (outlookAccount) show('zvProvOutlook', true);
  void on._zvSsoIntegrations(config);
}

export async function refreshProvider(): Promise<void> {
  const config = await ask(readConfig, {});
  if (!('error' in config)) _zvMailProviderInit(config);
}

export function _zvProvPick(which: 'gmail' | 'outlook' | ''): void {
  for (const [name, card, button] of [
    ['gmail', 'zvProvGmail', 'zvProvBtnGmail'],
    ['outlook', 'zvProvOutlook', 'zvProvBtnOutlook'],
  ] as const) {
    show(card, which === name);
    document.getElementById(button)?.setAttribute('aria-pressed', String(which === name));
  }
}

/** An address whose provider's servers only the user can name asks for them at once. */
export function _mailAddressTyped(): void {
  const [chosen, meant] = [_zvProvEff(), _emailProviderEff({ gmailEmail: typed('cfgGmailEmail'), gmailLoginAs: typed('cfgGmailLoginAs') })];
  const lacksServers = chosen === 'custom' && !typed('cfgImapHost') && !typed('cfgSmtpHost');
  if (chosen === meant || (meant !== 'custom' && !lacksServers)) return;
  setValue('cfgEmailProvider', meant);
  if (meant === 'custom') document.getElementById('cfgEmailCustom')?.closest('details')?.setAttribute('open', '');
  _emailProviderChange();
}

export function _emailProviderChange(): void {
  const provider = _zvProvEff();
  show('cfgEmailCustom', provider === 'custom');
  for (const note of document.querySelectorAll<HTMLElement>('#cfgProvOverrideHelp > [data-for]'))
    note.hidden = note.dataset['for'] !== provider;
}
