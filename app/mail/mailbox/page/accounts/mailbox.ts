import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { on } from '#core/page/handlers.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import type { Refused } from '#core/shared/route.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { plainPassword } from '../../shared/providers.ts';
import { sendEmail, testLogin, type LoginTests } from '../../shared/sending.ts';
import { outlookStatus } from '../../shared/sign-ins.ts';
import { isTicked, say, setValue, show, typed } from '#core/page/form-lines.ts';
import { _zvProvEff, refreshProvider } from './provider.ts';

const status = 'cfgEmailStatus';
const intakeStatus = 'cfgIntakeStatus';
const password = (): string => plainPassword(typed('cfgGmailAppPassword'));

function servers(): { smtpHost: string; smtpPort: string; imapHost: string; imapPort: string } {
  return { smtpHost: typed('cfgSmtpHost'), smtpPort: typed('cfgSmtpPort'), imapHost: typed('cfgImapHost'), imapPort: typed('cfgImapPort') };
}

/** The address, its password and its servers belong together, and are saved whole. */
const given = () => ({
  account: {
    emailProvider: _zvProvEff(),
    gmailEmail: typed('cfgGmailEmail'),
    gmailLoginAs: typed('cfgGmailLoginAs'),
    gmailAppPassword: password() || null,
    ...servers(),
  },
  sendMethod: typed('cfgSendMethod') || 'auto',
  imapSentFolder: typed('cfgImapSentFolder'),
  allowedSendFrom: typed('cfgAllowedSendFrom'),
});
let drawn: ReturnType<typeof given> | undefined;

/** Notes what the forms say once they are drawn: a mailbox that was connected elsewhere since is not written over. */
export function formsDrawn(): void {
  drawn = given();
  void on._cfgShown(intakeStatus, intake());
}

export async function saveEmailConfig(): Promise<void> {
  say(status, 'Saving…');
  const now = given();
  const { account, ...others } = changedSince(drawn, now);
  const { emailProvider = '' } = (await ask(readConfig, {})) as { emailProvider?: string };
  const mailbox = account && { ...account, emailProvider: account.emailProvider || emailProvider };
  const answer = await ask(writeConfig, { ...others, ...mailbox });
  if (!answer.ok) return say(status, `✗ ${answer.error || 'Save failed'}`, 'late');
  drawn = now;
  say(status, '✓ Saved', 'ok');
  await refreshProvider();
}

/** What comes in, from whichever mailbox. */
const intake = () => ({
  inboxContactsOnly: isTicked('cfgInboxContactsOnly'),
  inboxAutoProvision: isTicked('cfgInboxAutoProvision'),
  inboxSyncFolders: isTicked('cfgInboxSyncFolders'),
  inboxSyncDepth: Math.min(500, Math.max(25, parseInt(typed('cfgInboxSyncDepth'), 10) || 200)),
  notifySound: (typed('cfgNotifySound') || 'chime').slice(0, 20),
});

export async function _saveMailIntake(): Promise<void> {
  const change = intake();
  if (!(await on._cfgSave(change, intakeStatus, { ms: 2500 }))) return;
  setValue('cfgInboxSyncDepth', change.inboxSyncDepth);
  // Beside a company's sign-in the same is chosen in its own words.
  if (document.getElementById('zvMailIntake')) await on._zvSsoIntegrations();
}

function trySignIn(email: string): Promise<LoginTests | Refused> {
  return ask(testLogin, { provider: _zvProvEff(), email, loginAs: typed('cfgGmailLoginAs'), appPassword: password(), ...servers() });
}

/** Saves the mailbox and says whether its mail can be read: a wrong password would else only show by mail that never comes. */
export async function _mailSaveAndTry(): Promise<void> {
  const email = typed('cfgGmailEmail');
  if (email && !isFullAddress(email)) return say(status, `✗ “${email}” is no email address. Nothing was saved.`, 'late');
  await saveEmailConfig();
  const line = document.getElementById(status);
  if (!line?.textContent?.startsWith('✓')) return;
  if (!email || !password()) {
    // What was said of a mailbox that was taken away goes with it.
    void on._inboxFetch();
    return say(status, 'Saved. An address and its app password connect a mailbox.', 'soon');
  }
  const trying = '✓ Saved. Signing in…';
  say(status, trying, 'ok');
  const answer = await trySignIn(email);
  // Whatever was pressed meanwhile has the line now.
  if (line.textContent !== trying) return;
  if (answer.ok) return say(status, '✓ Connected. Your mail is being read.', 'ok');
  const why =
    'imap' in answer ? answer.imap.error || (answer.smtpOk ? '' : `Mail can be read, but not sent: ${answer.smtp.error}`) : answer.error;
  show('zvMailConnectedBanner', false);
  show('zvProvChooser', true);
  say(status, `Saved, but the sign-in failed. ${why}`, 'late');
}

export async function testEmailConfig(): Promise<void> {
  say(status, '⏳ Testing…', 'soon');
  const email = typed('cfgGmailEmail');
  if (!email || !password()) return say(status, '✗ Email + app password required', 'late');
  const answer = await trySignIn(email);
  if (answer.ok) return say(status, '✓ Send + receive both working', 'ok');
  if (!('smtpOk' in answer)) return say(status, `✗ ${answer.error || 'Failed'}`, 'late');
  const sending = answer.smtpOk ? '✓ Send (SMTP) OK' : '✗ Send failed';
  const receiving = answer.imapOk ? '✓ Receive (IMAP) OK' : `✗ Receive: ${answer.imap.error || 'failed'}`;
  say(status, `${sending}  ·  ${receiving}`, 'soon');
}

/** Sends a real message, to the user's own address where it is known. */
export async function sendTestEmail(method: 'smtp' | 'outlook'): Promise<void> {
  const line = method === 'smtp' ? status : 'cfgOutlookStatus';
  if (method === 'smtp' && changedSince(drawn, given()).account)
    return say(line, 'Save your changes first: a test message leaves from the mailbox that is saved.', 'soon');
  const to = (await ownAddress(method)) || (await on._zvAskP('Send a test email to which address?', ''))?.trim();
  if (!to) return;
  say(line, `Sending test to ${to}...`, 'soon');
  const way = method === 'smtp' ? 'SMTP' : 'Outlook (Microsoft Graph)';
  const html = `<p>This is a test email from zovira, sent via ${way}.</p>`;
  const answer = await ask(sendEmail, { purpose: 'personal', to, subject: 'zovira test email', html, method, test: true });
  if (answer.ok) say(line, `✓ Test sent via ${answer.via ?? method}`, 'ok');
  else say(line, `Failed: ${answer.error}`, 'late');
}

async function ownAddress(method: string): Promise<string> {
  if (method === 'smtp') return typed('cfgGmailEmail');
  const answer = await ask(outlookStatus, {});
  return 'account' in answer ? answer.account : '';
}

export function _mailSoundTry(): void {
  on._playNotifySound(typed('cfgNotifySound'));
}
