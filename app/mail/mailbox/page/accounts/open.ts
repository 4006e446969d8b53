import './accounts.css';
import { ask } from '#core/page/ask.ts';
import { formFoot } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, field, icon, select, toggle } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import type { Config } from '#core/shared/config.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { gmailCallback, microsoftCallback } from '../../shared/sign-ins.ts';
import { _outlookDraftsProgress } from './drafts.ts';
import { gmailDrawn } from './gmail.ts';
import { formsDrawn } from './mailbox.ts';
import { outlookDrawn, refreshOutlookStatus } from './outlook.ts';
import { _emailProviderChange, _zvMailProviderInit } from './provider.ts';

export async function openAccounts(place: HTMLElement): Promise<void> {
  const config = await ask(readConfig, {});
  if ('error' in config) throw new Error(String(config.error));
  place.innerHTML = drawAccounts(config).text;
  _emailProviderChange();
  _zvMailProviderInit(config);
  for (const drawn of [formsDrawn, gmailDrawn, outlookDrawn]) drawn();
  await Promise.all([refreshOutlookStatus(), config.outlookAccount && _outlookDraftsProgress()]);
}

function drawAccounts(config: Config): Html {
  const connected = html`<p id="zvMailConnectedBanner" class="row ok" role="status" hidden>${icon('done', 's')}<span id="zvMailConnectedText"></span></p>
    <div id="zvProvChooser">
      <p>Connect the mailbox you write from. Its mail is read, filed under the companies it belongs to, and sent from here.</p>
      <div id="zvProvButtons" class="acts">
        ${button({ label: 'Gmail or another mailbox', icon: 'mail', kind: 'line', press: call('_zvProvPick', 'gmail'), more: { id: 'zvProvBtnGmail' } })}
        ${button({ label: 'Outlook', icon: 'mail', kind: 'line', press: call('_zvProvPick', 'outlook'), more: { id: 'zvProvBtnOutlook' } })}
      </div>
    </div>`;
  return html`<div class="mail-accounts">${card({ title: 'Mail accounts', body: connected })} ${passwordCard(config)} ${outlookCard(config)}
    ${intakeCard(config)} ${config.outlookAccount && draftsCard()} ${partnersCard()}</div>`;
}

function passwordCard({ gmailEmail, gmailAppPassword, gmailLoginAs, ...config }: Config): Html {
  const getPassword = button({ label: 'Get one', small: true, press: call('_gmailAppPwGo') });
  return card({
    title: 'Mailbox with an app password',
    more: { id: 'zvProvGmail', hidden: true },
    body: html`<p id="cfgEmailHelp" class="hint">
        Google gives each program a password of its own, once 2-Step Verification is on. Press “Get one”, paste the copied name into Google’s “App name” box,
        and bring the 16-character code back here.
      </p>
      ${field({ label: 'Address', type: 'email', value: gmailEmail, change: call('_mailAddressTyped'), more: { id: 'cfgGmailEmail' } })}
      ${field({ label: 'App password', type: 'password', value: gmailAppPassword, end: getPassword, more: { id: 'cfgGmailAppPassword' } })}
      ${field({ label: 'Sign in as', value: gmailLoginAs, change: call('_mailAddressTyped'), hint: 'Only where the address is an alias: the account that owns it.', more: { id: 'cfgGmailLoginAs' } })}
      ${advanced(config)}
      ${formFoot(
        'cfgEmailStatus',
        button({ label: 'Save', kind: 'primary', press: call('_mailSaveAndTry') }),
        button({ label: 'Test the sign-in', press: call('testEmailConfig') }),
        button({ label: 'Send a test message', press: call('sendTestEmail', 'smtp') }),
      )}
      ${gmailClientForm(config.gmail)}`,
  });
}

/** For a Gmail mailbox that has no app password. */
function gmailClientForm({ clientId, clientSecret, refreshToken }: NonNullable<Config['gmail']> = {}): Html {
  return html`<details ${refreshToken && 'open'}>
    <summary>Read Gmail without an app password</summary>
    <p class="hint">
      Needs a Google client of your own, with the redirect address <code id="cfgGmailRedirect">http://localhost:${location.port}${gmailCallback.path}</code>. It reads and files the mailbox, and reads its
      calendar; to send from it takes the app password or another mailbox.
    </p>
    ${field({ label: 'Client ID', value: clientId, more: { id: 'cfgGmailClientId' } })}
    ${field({ label: 'Client secret', type: 'password', value: clientSecret, more: { id: 'cfgGmailClientSecret' } })}
    ${formFoot(
      'cfgGmailClientStatus',
      button({ label: 'Connect Gmail', press: call('connectGmail') }),
      button({ label: 'Disconnect', press: call('disconnectGmail'), more: { id: 'cfgGmailDisconnect', hidden: !refreshToken } }),
    )}
  </details>`;
}

const providers = [
  { value: '', label: 'As the address tells' },
  { value: 'gmail', label: 'Gmail' },
  { value: 'outlook', label: 'Outlook, with an app password' },
  { value: 'custom', label: 'Own servers' },
];
const sendMethods = [
  { value: 'auto', label: 'The first that is connected' },
  { value: 'gmail', label: 'This mailbox' },
  { value: 'outlook', label: 'Outlook' },
];

function advanced({ emailProvider, sendMethod, smtpHost, smtpPort, imapHost, imapPort, imapSentFolder, allowedSendFrom }: Config): Html {
  const server = (label: string, id: string, value: string | number | undefined, type = 'text'): Html =>
    field({ label, value, type, more: { id } });
  return html`<details ${emailProvider === 'custom' && 'open'}>
    <summary>Servers and sending</summary>
    ${select({ label: 'Provider', value: emailProvider, choices: providers, change: call('_emailProviderChange'), more: { id: 'cfgEmailProvider' } })}
    <div id="cfgProvOverrideHelp" class="hint">
      <p data-for="outlook" hidden>
        A personal Microsoft mail account adds an app password on its
        <a href="https://account.microsoft.com/security" target="_blank" rel="noopener">security page</a>. Microsoft 365 / work accounts have app passwords
        disabled and need OAuth instead.
      </p>
      <p data-for="custom" hidden>
        Enter your provider's SMTP and IMAP servers below, with the email address and password above. Use SMTP port 465 for SSL or 587 for STARTTLS.
      </p>
    </div>
    <div id="cfgEmailCustom" hidden>
      ${server('SMTP server', 'cfgSmtpHost', smtpHost)} ${server('SMTP port', 'cfgSmtpPort', smtpPort, 'number')}
      ${server('IMAP server', 'cfgImapHost', imapHost)} ${server('IMAP port', 'cfgImapPort', imapPort, 'number')}
    </div>
    ${field({ label: 'Sent folder', value: imapSentFolder, more: { id: 'cfgImapSentFolder', placeholder: 'As the server says' } })}
    ${field({ label: 'Your aliases', value: allowedSendFrom, hint: 'Other addresses of yours, between commas: mail from them counts as your own.', more: { id: 'cfgAllowedSendFrom' } })}
    ${select({ label: 'Send through', value: sendMethod || 'auto', choices: sendMethods, more: { id: 'cfgSendMethod' } })}
  </details>`;
}

function outlookCard({ outlookClientId, outlookTenant, outlookClientSecret }: Config): Html {
  return card({
    title: 'Outlook, by Microsoft’s sign-in',
    more: { id: 'zvProvOutlook', hidden: true },
    body: html`<p class="hint">
        Your organization registers zovira with Microsoft once, with the redirect address <code>http://localhost:${location.port}${microsoftCallback.path}</code>, and
        gets a client ID for everybody.
      </p>
      ${field({ label: 'Client ID', value: outlookClientId, more: { id: 'cfgOutlookClientId' } })}
      ${field({ label: 'Tenant', value: outlookTenant, more: { id: 'cfgOutlookTenant', placeholder: 'Any account' } })}
      ${field({ label: 'Client secret', type: 'password', value: outlookClientSecret, more: { id: 'cfgOutlookClientSecret', placeholder: 'Only where one was made' } })}
      ${formFoot(
        'cfgOutlookStatus',
        button({ label: 'Connect Outlook', kind: 'primary', press: call('connectOutlook') }),
        button({ label: 'Save', press: call('saveOutlookOAuth') }),
        button({ label: 'Disconnect', press: call('_outlookDisconnect'), more: { id: 'cfgOutlookDisconnect', hidden: true } }),
        button({ label: 'Send a test message', press: call('sendTestEmail', 'outlook') }),
      )}`,
  });
}

const sounds = ['chime', 'ding', 'pop', 'bell', 'knock', 'none'].map((value) => ({ value, label: capital(value) }));

function intakeCard(config: Config): Html {
  const change = call('_saveMailIntake');
  const choice = (label: string, id: string, checked: boolean | undefined): Html =>
    toggle({ label, checked: checked === true, change, more: { id } });
  const hear = button({ label: 'Hear it', small: true, press: call('_mailSoundTry') });
  return card({
    title: 'Mail that comes in',
    body: html`${choice('Take only the mail of my contacts', 'cfgInboxContactsOnly', config.inboxContactsOnly)}
      ${choice('Make a company for each new firm that writes', 'cfgInboxAutoProvision', config.inboxAutoProvision)}
      ${choice('Read my mailbox’s other folders too', 'cfgInboxSyncFolders', config.inboxSyncFolders)}
      ${field({ label: 'Emails read at first', type: 'number', value: config.inboxSyncDepth ?? 200, change, more: { id: 'cfgInboxSyncDepth', min: 25, max: 500 } })}
      ${select({ label: 'Sound', value: config.notifySound || 'chime', choices: sounds, change, end: hear, more: { id: 'cfgNotifySound' } })}
      <p id="cfgIntakeStatus" class="says" role="status"></p>`,
  });
}

function draftsCard(): Html {
  return card({
    title: 'Drafts in Outlook',
    body: html`<p class="hint">Drafts that wait in your Outlook mailbox can be sent from here, spaced out as you would send them by hand.</p>
      ${formFoot('cfgOutlookDrafts', button({ label: 'Choose drafts to send…', kind: 'line', press: call('_outlookDraftsPick') }))}`,
  });
}

function partnersCard(): Html {
  return card({
    title: 'Partners’ mail',
    body: html`<p class="hint">
        A partner writes about many customers, so each email goes to the customer who is on it. What was filed before a firm became your partner can be
        set right.
      </p>
      ${formFoot('cfgPartnerMail', button({ label: 'Look for misfiled mail', kind: 'line', press: call('_partnerMailTidy') }))}`,
  });
}
