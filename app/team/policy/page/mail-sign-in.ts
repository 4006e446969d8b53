/** What the mail and calendar settings say where the company's sign-in connects them. */
import { ask } from '#core/page/ask.ts';
import { show } from '#core/page/form-lines.ts';
import { call, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, pill } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { Config } from '#core/shared/config.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { ssoStatus, type SsoStatus } from '../shared/sso.ts';
import { dateOf, whenSignedIn } from './sign-in.ts';
import './mail-sign-in.css';

/** Which mailbox of their own the user has, if any: it stays the one in use. */
function ownMailbox({ gmailEmail, gmailAppPassword, outlookOAuth, outlookAccount }: Config): '' | 'app password' | 'Outlook connection' {
  if (gmailEmail && gmailAppPassword) return 'app password';
  return outlookOAuth?.account || outlookOAuth?.refreshToken || outlookAccount ? 'Outlook connection' : '';
}

const besideOwn =
  'Gmail is not connected, for this computer has a Google connection of your own. Disconnect that under Calendars, then sign in with your company again.';

interface Plan {
  mail: string;
  mailAsk: string;
  cal: string;
  calAsk: string;
  again: boolean;
}
function _zvSsoIntegrationsPlan(status: SsoStatus, config: Config): Plan {
  const { mail, mailOn, calendar, calendarOn, signedIn, googleEmail, email, ownGoogle } = status;
  const who = googleEmail || email;
  const own = ownMailbox(config);
  const missing = (what: string, allow: string): string =>
    signedIn
      ? `${what} is not connected on this computer. Sign in with your company again and ${allow}.`
      : `Your company connects ${what} when you sign in with your company account.`;
  return {
    mail: mailOn && !own ? `Connected: ${who || 'Gmail'} through your company sign-in. Nothing to set up here.` : '',
    mailAsk: !mailOn && mail && !own ? (ownGoogle ? besideOwn : missing('Gmail', 'allow mail on Google’s page')) : '',
    cal: calendarOn ? `Google Calendar is connected${who && ` as ${who}`} through your company sign-in. Nothing to enter below.` : '',
    calAsk: !calendarOn && calendar && !ownGoogle ? missing('Google Calendar', 'allow it on Google’s page') : '',
    again: signedIn,
  };
}

interface CardPlan {
  show: boolean;
  chips: string[];
  state: string;
  signedIn: boolean;
  mail: string;
  tone: 'plain' | 'warn' | 'ok';
  button: string;
  primary: boolean;
  hideAsk: boolean;
}
function _zvSsoMailCardPlan(status: SsoStatus, config: Config): CardPlan {
  const { ok, configured, required, mail, mailOn, calendar, signedIn, expired, email, googleEmail, validUntil, ownGoogle } = status;
  const own = ownMailbox(config);
  const who = email || googleEmail;
  const until = validUntil ? `, until ${dateOf(validUntil)}` : '';
  const state = signedIn
    ? `Signed in${who && ` as ${who}`}${until}.`
    : expired
      ? 'Your company sign-in has run out. Sign in again.'
      : 'You are not signed in with your company on this computer.';
  const said: [string, CardPlan['tone']] = !mail
    ? ["Your company's sign-in does not connect mail. Set up your mailbox below.", 'plain']
    : own
      ? [
          `Your company connects Gmail through this sign-in. This computer is using its own ${own} instead, and that stays the mailbox in use until you remove it below.`,
          'warn',
        ]
      : mailOn
        ? ['Gmail is connected through it. Nothing to set up here.', 'ok']
        : ownGoogle
          ? [besideOwn, 'warn']
          : signedIn
            ? ['Gmail is not connected on this computer yet. Sign in again and allow mail on Google’s page.', 'warn']
            : ['Sign in and your Gmail connects by itself: no app password, nothing to type here.', 'warn'];
  return {
    show: ok && configured,
    chips: [
      required ? 'Required by your company' : 'Offered by your company',
      mail && 'Connects Gmail',
      calendar && 'Connects Google Calendar',
    ].filter((one) => one !== false),
    state,
    signedIn,
    mail: said[0],
    tone: said[1],
    button: signedIn ? 'Sign in again' : 'Sign in with your company',
    primary: !signedIn || (mail && !mailOn && !own),
    hideAsk: true,
  };
}

/** One line before an element of the settings; without a text it goes. */
function line(id: string, anchor: Element | null | undefined, text: string, isDone: boolean, again: boolean): void {
  const shown = document.getElementById(id);
  if (!text) return shown?.remove();
  const place = shown ?? Object.assign(document.createElement('div'), { id });
  if (!shown) {
    if (!anchor) return;
    anchor.before(place);
  }
  place.className = isDone ? 'sso-line ok' : 'sso-line';
  const press =
    !isDone &&
    button({ label: again ? 'Sign in again' : 'Sign in with your company', kind: 'primary', small: true, press: call('_zvSsoSignIn') });
  place.innerHTML = html`<b>${isDone ? '✓' : '!'}</b> ${text} ${press}`.text;
}

interface Intake {
  value: 'all' | 'contacts' | 'companies';
  label: string;
  line: string;
}
const INTAKE: readonly Intake[] = [
  { value: 'contacts', label: 'Take only the mail of my contacts', line: 'Everything else stays in your mailbox.' },
  { value: 'all', label: 'Take all mail', line: 'Mail of new firms waits until you say whose it is.' },
  { value: 'companies', label: 'Take all mail, and add new firms', line: 'Each firm that writes becomes a company here.' },
];
function _zvMailIntakeOf({ inboxAutoProvision, inboxContactsOnly }: Config): Intake['value'] {
  return inboxContactsOnly ? 'contacts' : inboxAutoProvision ? 'companies' : 'all';
}
function _zvMailIntakeBody(mode: string): { inboxAutoProvision: boolean; inboxContactsOnly: boolean } {
  return { inboxAutoProvision: mode === 'companies', inboxContactsOnly: mode === 'contacts' };
}

async function showIntake(isAsked: boolean): Promise<void> {
  const shown = document.getElementById('zvMailIntake');
  if (!isAsked) return shown?.remove();
  const config = await ask(readConfig, {});
  const chooser = document.getElementById('zvProvChooser');
  if ('error' in config || (!shown && !chooser)) return;
  const current = _zvMailIntakeOf(config);
  const place = shown ?? Object.assign(document.createElement('fieldset'), { id: 'zvMailIntake', className: 'sso-intake' });
  if (!shown) chooser?.before(place);
  const choice = ({ value, label, line: more }: Intake): Html =>
    html`<label class="tick"><input type="radio" class="radio" name="zvMailIntake" value="${value}"${value === current ? html` checked` : html``} onchange="${call('_zvMailIntakeSet', value)}" />${label} <small class="muted">${more}</small></label>`;
  place.innerHTML = html`<legend>When mail comes in, what should zovira do with it?</legend>${INTAKE.map(choice)}
    <p class="says" role="status">You can change this at any time. Mail already here is not removed.</p>`.text;
}

async function _zvMailIntakeSet(mode: string): Promise<void> {
  const body = _zvMailIntakeBody(mode);
  const answer = await ask(writeConfig, body);
  const says = document.querySelector('#zvMailIntake .says');
  if (says) {
    says.className = answer.ok ? 'says ok' : 'says late';
    says.textContent = answer.ok ? 'Saved. It applies to mail synced from now on.' : 'Could not save.';
  }
  // What is ticked is what holds.
  for (const choice of document.querySelectorAll<HTMLInputElement>('#zvMailIntake input'))
    if (answer.ok) choice.defaultChecked = choice.value === mode;
    else choice.checked = choice.defaultChecked;
  if (!answer.ok) return;
  // The switches below stand for the same two settings, and save what differs from what they know.
  on._cfgShown('cfgIntakeStatus', body);
  const older = { cfgInboxAutoProvision: body.inboxAutoProvision, cfgInboxContactsOnly: body.inboxContactsOnly };
  for (const [id, isOn] of Object.entries(older)) {
    const box = document.getElementById(id) as HTMLInputElement | null;
    if (box) box.checked = isOn;
  }
}

let lastConfig: Config = {};

/** Says what the sign-in connects, from a fresh status. */
export async function showIntegrations(config: Config = lastConfig): Promise<void> {
  lastConfig = config;
  const status = await ask(ssoStatus, {});
  if (!status.ok) return;
  const { mail, mailAsk, cal, calAsk, again } = _zvSsoIntegrationsPlan(status, config);
  if (mail) {
    const text = document.getElementById('zvMailConnectedText');
    if (text) text.textContent = mail;
    show('zvMailConnectedBanner', true);
    for (const id of ['zvProvChooser', 'zvProvButtons', 'zvProvGmail', 'zvProvOutlook']) show(id, false);
  }
  paintCard(status, config);
  const hasCard = document.getElementById('zvSsoMailCard') !== null;
  line(
    'zvSsoMailAsk',
    document.getElementById('zvProvButtons') ?? document.getElementById('zvProvChooser'),
    hasCard ? '' : mailAsk,
    false,
    again,
  );
  await showIntake(Boolean(mail || mailAsk));
  line('zvSsoCalLine', document.getElementById('cfgGoogleClientId')?.closest('.field'), cal || calAsk, Boolean(cal), again);
}

function paintCard(status: SsoStatus, config: Config): void {
  const plan = _zvSsoMailCardPlan(status, config);
  const shown = document.getElementById('zvSsoMailCard');
  if (!plan.show) return shown?.remove();
  const place = shown ?? Object.assign(document.createElement('div'), { id: 'zvSsoMailCard' });
  if (!shown) {
    const banner = document.getElementById('zvMailConnectedBanner');
    if (!banner) return;
    banner.before(place);
  }
  const tone = { plain: 'muted', warn: 'soon', ok: 'ok' }[plan.tone];
  const content = html`<div class="sso-chips"><b>Company sign-in</b> ${plan.chips.map((chip) => pill(chip, 'muted'))}</div>
    <p>${plan.signedIn && html`<span class="ok">✓</span> `}${plan.state} <span class="${tone}">${plan.mail}</span></p>
    ${button({ label: plan.button, kind: plan.primary ? 'primary' : 'line', small: true, press: call('_zvSsoMailCardSignIn') })}`.text;
  if (place.dataset['drawn'] !== content) [place.innerHTML, place.dataset['drawn']] = [content, content];
}

async function _zvSsoMailCardSignIn(): Promise<void> {
  if (!on._zvSsoSignIn) {
    showToast({ kind: 'error', title: 'Sign-in is not available here', msg: 'Open Settings, Security, Company sign-in.' });
    return;
  }
  await on._zvSsoSignIn();
}

interface Own {
  _zvMailIntakeSet: typeof _zvMailIntakeSet;
  _zvSsoIntegrationsPlan: typeof _zvSsoIntegrationsPlan;
  _zvSsoMailCardPlan: typeof _zvSsoMailCardPlan;
  _zvSsoMailCardSignIn: typeof _zvSsoMailCardSignIn;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ _zvMailIntakeSet, _zvSsoIntegrationsPlan, _zvSsoMailCardPlan, _zvSsoMailCardSignIn } satisfies Own);
whenSignedIn(async () => {
  // The settings may show an address now that came with it.
  const config = await ask(readConfig, {});
  if (!('error' in config)) await showIntegrations(config);
});
