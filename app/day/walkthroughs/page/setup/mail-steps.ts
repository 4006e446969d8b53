import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field } from '#core/page/kit.ts';
import type { OutlookStatus } from '#mail/mailbox/shared/sign-ins.ts';
import { type FlowState, whatHappens } from '../flow.ts';
import { _zvsWizKit as kit, type Tile } from '../kit.ts';

/** With an app password (`gmail`, `outlook`), by Microsoft's own sign-in, or on servers that the user names. */
export type Kind = 'gmail' | 'outlook_oauth' | 'custom' | 'outlook';

interface Check {
  smtpOk: boolean;
  imapOk: boolean;
  /** The servers' words. */
  smtpMsg: string;
  imapMsg: string;
  msg: string;
}
export interface MailState extends FlowState {
  o: {
    provider: Kind;
    email: string;
    /** The app password as typed; a stored one never comes back into the page. */
    pw: string;
    pwSaved: boolean;
    loginAs: string;
    smtpHost: string;
    smtpPort: string;
    imapHost: string;
    imapPort: string;
    /** `polling` while a sign-in window is watched. */
    ms: OutlookStatus & { polling: boolean };
    /** Where news for the user go, and what was stored of that. */
    userEmail: string;
    knownAs: string;
    eventSendVia: 'own' | 'relay';
    bounceMail: boolean;
    test: Check | null;
    testBusy: boolean;
    /** The mailbox that the company sign-in connects. */
    sso: { mailOn: boolean; email: string };
  };
}
type Options = MailState['o'];
type Typed = { [Key in keyof Options]: Options[Key] extends string ? Key : never }[keyof Options];

/** The address of the mailbox that is being connected. */
export function ownAddress({ provider, ms, email }: Options): string {
  return (provider === 'outlook_oauth' ? ms.account : email).trim().toLowerCase();
}

const kinds: readonly (Tile & { k: Kind })[] = [
  { k: 'gmail', t: 'Gmail', sub: 'Also Google Workspace, with an app password', icon: 'mail' },
  { k: 'outlook_oauth', t: 'Outlook', sub: 'Microsoft 365 or Outlook.com, by signing in', icon: 'mail' },
  { k: 'custom', t: 'Another mailbox', sub: 'Any host that speaks IMAP and SMTP', icon: 'settings' },
];
const withPassword: Tile & { k: Kind } = { k: 'outlook', t: 'Outlook, app password', sub: 'As it is set up now', icon: 'mail' };

function line(o: Options, key: Typed, label: string, more: Partial<Parameters<typeof field>[0]> = {}): Html {
  return field({ label, value: o[key], input: call('_zvsMl', key, value as never, false), ...more });
}

function microsoftPart({ ms }: Options): Html {
  const signedIn = ms.trouble
    ? html`<p class="late" role="status">Your mail can’t be read: ${ms.trouble}</p>`
    : ms.connected && html`<p class="ok" role="status">✓ Signed in as ${ms.account}.</p>`;
  // A sign-in lapses, or was to another account.
  const first = ms.connected ? 'Sign in again' : 'Sign in with Microsoft';
  const signIn = button({ label: ms.polling ? 'Open the sign-in again' : first, kind: 'line', press: call('_zvsMlMs') });
  const settings = button({ label: 'Open the email settings', kind: 'line', press: call('_zvsMlSettings') });
  if (!ms.clientIdSet && !ms.connected)
    return html`${kit.help('Microsoft lets a program in by a client ID, which your administrator gives out. Enter it once in the mail settings, then come back here.')}${settings}`;
  const waits = ms.polling && html`<span class="muted" role="status">Waiting for the sign-in window…</span>`;
  return html`${signedIn}<div class="wiz-nav">${signIn}${waits}</div>`;
}

function passwordPart(o: Options): Html {
  const isGmail = o.provider === 'gmail';
  const getOne = isGmail && { end: button({ label: 'Get one', small: true, press: call('_gmailAppPwGo') }) };
  const kept = o.pwSaved && 'Leave it empty to use the one that is saved.';
  const how = isGmail && 'Google gives each program a password of its own, once 2-Step Verification is on. It has 16 letters.';
  return html`${line(o, 'email', 'Address', { type: 'email' } as object)}
    ${line(o, 'pw', o.provider === 'custom' ? 'Password' : 'App password', { type: 'password', hint: kept || how || undefined, ...getOne, more: { autocomplete: 'new-password' } } as object)}
    ${
      o.provider === 'custom' &&
      html`${line(o, 'smtpHost', 'Sending: SMTP host')}${line(o, 'smtpPort', 'Its port', { more: { inputmode: 'numeric', placeholder: '465' } })}
        ${line(o, 'imapHost', 'Receiving: IMAP host')}${line(o, 'imapPort', 'Its port', { more: { inputmode: 'numeric', placeholder: '993' } })}`
    }
    ${line(o, 'loginAs', 'Sign in as', { hint: 'Only where the address is an alias: the account that owns it.' })}`;
}

export function mailboxStep({ o }: MailState): Html {
  const tiles = o.provider === 'outlook' ? [...kinds, withPassword] : kinds;
  const bySso =
    o.sso.mailOn &&
    kit.help(`Your company sign-in connects ${o.sso.email || 'your Gmail'} already. Go on only to connect another mailbox in its place.`);
  return html`${bySso}${kit.tiles(on._zvsWizCtx(), tiles, o.provider, '_zvsMlProv')}
    ${o.provider === 'outlook_oauth' ? microsoftPart(o) : passwordPart(o)}`;
}

/** With the server's own words, which are never cut off. */
function side(name: string, isOk: boolean, words: string): Html {
  return html`<p class="wiz-part"><i class="${isOk ? 'ok' : 'late'}">${isOk ? '✓' : '!'}</i><span><b>${name}.</b> ${isOk ? 'It works.' : words || 'not accepted'}</span></p>`;
}

export function checkStep({ o }: MailState): Html {
  if (o.provider === 'outlook_oauth') return kit.help(`You signed in as ${o.ms.account}. There is nothing more to check.`);
  if (o.testBusy) return kit.help(`Signing in to both servers as ${o.loginAs.trim() || o.email.trim()}. Nothing is sent or saved.`);
  const again = button({ label: o.test ? 'Check again' : 'Run the check', kind: 'line', small: true, press: call('_zvsMlTest') });
  if (!o.test) return html`<div class="wiz-nav">${again}</div>`;
  const { smtpOk, imapOk, smtpMsg, imapMsg, msg } = o.test;
  return html`${side('Sending', smtpOk, smtpMsg || msg)}${side('Receiving', imapOk, imapMsg || msg)}
    ${!(smtpOk && imapOk) && html`<div class="wiz-nav">${again}</div>`}`;
}

const ways: readonly Tile[] = [
  { k: 'own', t: 'From this mailbox', sub: 'Invitations come from you, within your mailbox’s daily limit' },
  { k: 'relay', t: 'Through the mail relay', sub: 'For large events; answers still come to you' },
];

export function outgoingStep({ o }: MailState): Html {
  const own = ownAddress(o);
  const replies = o.knownAs
    ? kit.help(`News for you, such as answers to invitations, go to ${o.knownAs}. That address is changed in Settings → My Info.`)
    : line(o, 'userEmail', 'News for you go to', { more: { placeholder: own } });
  return html`${kit.help(`What you write goes out from ${own}, and replies land in its inbox.`)}${replies}
    ${kit.lbl('Mail for events and zones')}${kit.tiles(on._zvsWizCtx(), ways, o.eventSendVia, '_zvsMlVia')}
    ${checkbox({ label: 'Tell me by mail when an address fails', checked: o.bounceMail, change: call('_zvsMl', 'bounceMail', checked as never) })}`;
}

export function promises({ o }: MailState): Html {
  const own = ownAddress(o);
  return whatHappens([
    `${own} is saved as your mailbox${o.provider === 'outlook_oauth' ? '' : ', its password sealed on this computer'}.`,
    'Its latest emails are read, and every new one from now on. They are filed under the companies they belong to.',
    `A test message goes from ${own} to itself, and you see here when it arrives.`,
    o.eventSendVia === 'relay' && 'Mail for events and zones goes through the relay.',
  ]);
}
