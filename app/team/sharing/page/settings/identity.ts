// The dialog in which the user shows, by a mailed code, that the address they share as is theirs.
import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { say, setValue, show, typed } from '#core/page/form-lines.ts';
import { call, element, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, openDialog } from '#core/page/kit.ts';
import { showPanel, shownPanel } from '#core/page/panels.ts';
import type { Config } from '#core/shared/config.ts';
import { ownName } from '#core/shared/self.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { diagnose, enroll, verify } from '../../shared/transport-routes.ts';

const status = 'obStatus';
const finishedDomain = /^(?:[a-z0-9-]+\.)+[a-z]{2,}$/;

/** What stood in the first step when the code was sent. */
let sentWith: Record<'email' | 'name' | 'company' | 'phone' | 'org', string> | undefined;
/** The organization that the dialog filled in itself. */
let _obOrgAuto = '';

function steps(config: Config): Html {
  const input = (label: string, id: string, value?: string, type?: 'email' | 'tel'): Html =>
    field({ label, type, value, more: { id, autofocus: id === 'obEmail' } });
  return html`<div id="obStep1">
      ${input('Email', 'obEmail', config.userEmail || config.gmailEmail, 'email')} ${input('Name', 'obName', ownName(config))}
      ${input('Company', 'obCompany', config.orgName || config.companyName)} ${input('Phone', 'obPhone', config.userPhone, 'tel')}
      ${input('Organization', 'obOrg', config.orgDomain)}
      <div class="acts">${button({ label: 'Send code', kind: 'primary', more: { type: 'submit', formnovalidate: true } })}</div>
    </div>
    <div id="obStep2" hidden>
      <p>Enter the code that was mailed to <b id="obEmailEcho"></b>.</p>
      ${field({ label: 'Code', more: { id: 'obCode', inputmode: 'numeric', autocomplete: 'one-time-code' } })}
      <div class="acts">${button({ label: 'Verify', kind: 'primary', more: { type: 'submit', formnovalidate: true } })}</div>
    </div>`;
}

export async function openOnboarding(manage = false): Promise<void> {
  const config = await on._cfgRead();
  document.querySelector<HTMLDialogElement>('#onboardingGate')?.close();
  sentWith = undefined;
  const subtitle = manage
    ? 'Confirm or change your sharing identity.'
    : 'Colleagues share with you at this address. A code shows that it is yours.';
  const dialog = openDialog({
    id: 'onboardingGate',
    title: 'Sharing identity',
    body: html`<p id="obSubtitle" class="hint">${subtitle}</p>${steps(config)}<div id="${status}" class="says" role="status"></div>`,
    actions: manage ? button({ label: 'Cancel', press: call('_dialogClose', element), more: { id: 'obCancelBtn' } }) : undefined,
  });
  dialog.querySelector('#obEmail')?.addEventListener('input', _obDetectOrg);
  // The dialog's own form serves both steps: a browser drops a form that stands in another.
  dialog.querySelector('form')!.onsubmit = (submit) => {
    submit.preventDefault();
    void (dialog.querySelector('#obStep2[hidden]') ? obSendCode() : obVerify());
  };
  // What it filled in another day follows the address too.
  _obOrgAuto = orgOfAddress();
  _obDetectOrg();
}

/** The domain of the address, where that names an organization. */
function orgOfAddress(): string {
  const [domain = ''] = typed('obEmail')
    .toLowerCase()
    .replace(/^[^@]*@?/, '')
    .trim()
    .split(/\s/);
  return finishedDomain.test(domain) && !isFreeMail(domain) ? domain : '';
}

/** What the user typed there is never overwritten. */
function _obDetectOrg(): void {
  const org = typed('obOrg');
  if ((org && org !== _obOrgAuto) || !typed('obEmail').includes('@')) return;
  _obOrgAuto = orgOfAddress();
  setValue('obOrg', _obOrgAuto);
}

async function obSendCode(): Promise<void> {
  const given = {
    email: typed('obEmail'),
    name: typed('obName'),
    company: typed('obCompany'),
    phone: typed('obPhone'),
    org: typed('obOrg'),
  };
  const missing = (['email', 'name', 'company'] as const).find((key) => !given[key]);
  if (missing) return say(status, `Enter your ${missing}.`, 'late');
  say(status, 'Sending code…');
  const answer = await ask(enroll, { email: given.email, name: given.name });
  if (!answer.ok) return _obFail(status, answer.error);
  if (!answer.sent) return _obFail(status, 'The code could not be mailed. Try again in a moment.');
  sentWith = given;
  document.getElementById('obEmailEcho')?.replaceChildren(given.email);
  show('obStep1', false);
  show('obStep2', true);
  document.getElementById('obCode')?.focus();
  say(status, 'Code sent — check your email.', 'ok');
}

async function obVerify(): Promise<void> {
  const { email = typed('obEmail'), name = '', company = '', phone = '', org } = sentWith ?? {};
  const code = typed('obCode');
  if (!code) return say(status, 'Enter the code.', 'late');
  say(status, 'Verifying…');
  const answer = await ask(verify, { email, code, name, company, phone });
  if (!answer.ok) return _obFail(status, answer.error || 'Invalid code');
  const told = { userName: name, callerName: name, companyName: company, orgName: company, userPhone: phone, orgDomain: org };
  const change = onlyFilled(told);
  if (await on._cfgSave(change, status, { saved: 'Verified!', failed: 'Verified, but your details were not saved' }))
    document.querySelector<HTMLDialogElement>('#onboardingGate')?.close();
  void on._maybeStartTour();
  void on.refreshShareStatus();
  await on._loadIdentityIntoSettings();
  // My Info stands behind the dialog with the name, the company and the phone of before.
  if (shownPanel() === 'config') await showPanel('config');
}

function drawStatus(id: string, content: Html): void {
  const line = document.getElementById(id);
  if (line) Object.assign(line, { className: 'says', innerHTML: content.text });
}

function _obFail(id: string, message: string): void {
  drawStatus(id, html`<span class="late">${message}</span> ${button({ label: 'Check connection', press: call('obDiagnose', message) })}`);
}

async function obDiagnose(failure = ''): Promise<void> {
  say(status, 'Checking…');
  const checked = await ask(diagnose, {});
  const lines = 'lines' in checked ? checked.lines : [`The check itself could not run: ${checked.error}`];
  const verdict = checked.ok ? 'The sign-up server answered, so the network is not the problem. Please send this to support.' : '';
  const report = [failure, ...lines, verdict].filter(Boolean).join('\n');
  drawStatus(
    status,
    html`<pre style="max-height:180px;overflow:auto;white-space:pre-wrap">${report}</pre>
      ${button({ label: 'Copy this', press: call('_obCopy', element, report) })} ${button({ label: 'Try again', press: call('obSendCode') })}`,
  );
}

async function _obCopy(pressed: Element, report: string): Promise<void> {
  pressed.textContent = (await copyText(report)) ? 'Copied' : 'Select the text above to copy';
}

interface Own {
  _obDetectOrg: typeof _obDetectOrg;
  obSendCode: typeof obSendCode;
  obVerify: typeof obVerify;
  obDiagnose: typeof obDiagnose;
  _obFail: typeof _obFail;
  _obCopy: typeof _obCopy;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ _obDetectOrg, obSendCode, obVerify, obDiagnose, _obFail, _obCopy } satisfies Own);
