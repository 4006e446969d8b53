// Walks an administrator through what an organization sets up for its members' computers. It keeps nothing of its own: each
// step is read from the organization and written there, so it can be left at any time and gone through again.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { changedSince, isTypedIn } from '#core/page/changed-fields.ts';
import { copyText } from '#core/page/copy-text.ts';
import { drawInto, isTicked, say, typed } from '#core/page/form-lines.ts';
import { call, element, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, openDialog, tabs } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import type { Config } from '#core/shared/config.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { downloads } from '#team/organization/shared/downloads.ts';
import { teamInvite } from '#team/organization/shared/routes.ts';
import { setSsoPolicy, type SsoStatus } from '../../shared/sso.ts';
import { vaultSettings, vaultSetupBegin, vaultSetupConfirm } from '../../shared/vault.ts';
import { setupId } from '../met.ts';
import { controlsHtml, controlsOf, signInHtml, signInOf } from '../rules-form.ts';
import { dateOf, whenSignedIn } from '../sign-in.ts';
import {
  bucketHtml,
  bucketOf,
  cleaned,
  forgetKey,
  keyHtml,
  lastGroupOf,
  rulesHtml,
  rulesIn,
  rulesOf,
  type RecoveryKey,
} from '../vault/parts.ts';
import '../sso.css';
import { connect } from './connect.ts';
import { done, maySetUp, readStanding, STEPS, type Standing } from './standing.ts';

const bodyId = 'zvOrgSetupBody';
const errorId = 'zvOrgSetupError';
const prefix = 'zvOrg';
const usualDays = 7;
const [opening, signin, backups, controls, people, summary] = [-1, 0, 1, 2, 3, 4];

interface Invite {
  label: string;
  invite: string;
  email: string;
  name: string;
  it: boolean;
  sentTo?: string;
}
interface State extends Standing {
  step: number;
  sub: '' | 'key' | 'bucket';
  key?: RecoveryKey & { group: string };
  invite?: Invite | undefined;
  isReading?: boolean;
  /** What was typed into steps that were left without saving, by step and field. */
  unsaved: Map<string, Map<string, string | boolean>>;
}
let state: State | undefined;

const fail = (error: string): void => say(errorId, error, 'late');
const list = (marks: readonly boolean[], later: string): Html =>
  html`<ul class="org-setup-steps">${STEPS.map((name, at) => html`<li><span class="${marks[at] ? 'ok' : 'muted'}">${marks[at] ? '✓' : '–'}</span> ${name}${!marks[at] && html`<span class="muted">${later}</span>`}</li>`)}</ul>`;

/** What stands below a step: its own way on, the way back, and the way past it. */
function foot(step: number, save: Html | false, more?: Html | false): Html {
  return html`<p id="${errorId}" class="says" role="alert"></p>
    <div class="acts">${save}${more}
      ${step > signin && button({ label: 'Back', press: call('_zvOrgSetupGo', step - 1) })}
      ${step < people ? button({ label: 'Leave this for later ›', press: call('_zvOrgSetupGo', step + 1) }) : button({ label: 'Finish', press: call('_zvOrgSetupGo', summary) })}
    </div>`;
}
const saveWith = (press: ReturnType<typeof call>, label: string = 'Save and continue'): Html => button({ label, kind: 'primary', press });

function openingHtml(now: State): Html {
  if (now.isReading) return html`<p class="muted" role="status">Reading where your organization stands…</p>`;
  if (!now.policy) return html`<p class="late">The rules of your organization could not be read. Close this and try again.</p>`;
  const start = maySetUp(now)
    ? saveWith(call('_zvOrgSetupGo', Math.max(0, done(now).indexOf(false))), done(now).every(Boolean) ? 'Review' : 'Start')
    : saveWith(call('_zvOrgSetupBegin', element), 'Start');
  return html`<p>Four things hold your members’ computers together. Each takes a few minutes, and each can be left for later.</p>
    ${list(done(now), '')}
    ${!maySetUp(now) && html`<p class="hint">Start connects this computer to your organization as an administrator’s.</p>`}
    <p id="${errorId}" class="says" role="alert"></p>
    <div class="acts">${start}</div>`;
}

const signedInWords = ({ email, validUntil }: Pick<SsoStatus, 'email' | 'validUntil'>): string =>
  `You are signed in as ${email}, until ${dateOf(validUntil)}.`;

function signinHtml({ policy }: State): Html {
  if (!policy) return html``;
  const { configured, signedIn } = policy;
  const line = signedIn ? signedInWords(policy) : 'Sign in once yourself, so that you know it works before your members meet it.';
  return html`<p>Members sign in with the account they have at your company. zovira never sees their password.</p>
    ${signInHtml(prefix, policy.redirectUri, policy.sso, usualDays)}
    ${configured && html`<p id="zvOrgSignInLine" class="${signedIn ? 'ok' : 'muted'}" role="status">${line}</p>`}
    ${foot(signin, saveWith(call('_zvOrgSetupSaveSignin', element)), configured && button({ label: 'Try the sign-in', kind: 'line', press: call('_zvOrgSetupSignIn') }))}`;
}

function backupsHtml({ backups: now, sub, key }: State): Html {
  if (now?.configured)
    return html`<p>Backups are on. Key check: <span class="num">${now.fingerprint}</span></p>
      ${rulesHtml(prefix, rulesIn(now))}
      ${foot(backups, saveWith(call('_zvOrgSetupSaveRules', element)))}`;
  if (key && sub === 'key')
    return html`${keyHtml(key, prefix, key.group)}${foot(backups, saveWith(call('_zvOrgSetupKeyNext'), 'Continue'))}`;
  if (key && sub === 'bucket')
    return html`${bucketHtml(prefix)}${rulesHtml(prefix, rulesIn(now))}
      ${foot(backups, saveWith(call('_zvOrgSetupVaultFinish', element), 'Test the bucket and turn on'))}`;
  return html`<p>Every member’s computer is backed up into a bucket that your company owns. Each backup is sealed first, and only your recovery key opens it.</p>
    ${foot(backups, saveWith(call('_zvOrgSetupKeyBegin', element), 'Make the recovery key'))}`;
}

function peopleHtml({ invite }: State): Html {
  const form = html`<p>An invite is made for one address alone. It brings the new computer into your organization, with all of these rules.</p>
    ${field({ label: 'Name', more: { id: 'zvOrgName' } })}
    ${field({ label: 'Email', type: 'email', more: { id: 'zvOrgEmail' } })}
    ${checkbox({ label: 'An IT administrator, who sets rules and shares no records', more: { id: 'zvOrgIt' } })}`;
  const made =
    invite &&
    html`<h3>The invite for ${invite.label}</h3>
      <p class="num org-setup-invite">${invite.invite}</p>
      ${invite.sentTo && html`<p class="ok">Sent to ${invite.sentTo}.</p>`}
      <div class="acts">
        ${button({ label: invite.sentTo ? 'Send again' : 'Send it by mail', kind: 'line', press: call('_zvOrgSetupInviteSend', element) })}
        ${button({ label: 'Open in your mail program', press: call('_zvOrgSetupInviteMail') })}
        ${button({ label: 'Copy', press: call('_zvOrgSetupInviteCopy') })}
      </div>`;
  return html`${form}${foot(people, saveWith(call('_zvOrgSetupInvite', element), 'Make the invite'))}${made}`;
}

function summaryHtml(now: State): Html {
  const marks = done(now);
  const [count, left] = [marks.filter(Boolean).length, marks.indexOf(false)];
  return html`<h3>${left < 0 ? 'Your organization is set up' : `${count} of 4 in place`}</h3>
    ${list(marks, ' · left for later')}
    <p class="hint">Everything here can be changed on Settings › Security. Who meets the policy, on the same page, shows each member against every rule.</p>
    <div class="acts">${button({ label: 'Done', kind: 'primary', press: call('_zvOrgSetupClose') })}
      ${left >= 0 && button({ label: `Go to ${STEPS[left]}`, press: call('_zvOrgSetupGo', left) })}</div>`;
}

function stepHtml(now: State): Html {
  if (now.step === signin) return signinHtml(now);
  if (now.step === backups) return backupsHtml(now);
  if (now.step === controls && now.policy)
    return html`<p>Each rule is checked on every member’s computer, and holds within about ten minutes.</p>
      ${controlsHtml(prefix, now.policy.security)}${foot(controls, saveWith(call('_zvOrgSetupSaveControls', element)))}`;
  if (now.step === people) return peopleHtml(now);
  return now.step === summary ? summaryHtml(now) : openingHtml(now);
}

const placeOf = ({ step, sub }: State): string => (step === backups ? `${step} ${sub}` : String(step));
const here = (): string | undefined => state && placeOf(state);
const fields = (): HTMLInputElement[] => [...document.querySelectorAll<HTMLInputElement>(`#${bodyId} :is(input, select, textarea)[id]`)];
const isBox = ({ type }: HTMLInputElement): boolean => type === 'checkbox' || type === 'radio';

/** Puts what was typed before the step was left back into its form. */
function takeUp(now: State): void {
  const before = now.unsaved.get(placeOf(now));
  now.unsaved.delete(placeOf(now));
  for (const one of fields()) {
    const value = before?.get(one.id);
    if (typeof value === 'boolean') one.checked = value;
    else if (value !== undefined) one.value = value;
  }
}

function draw(): void {
  if (!state) return;
  const { step } = state;
  const marks = done(state);
  const names = STEPS.map((name, at) => ({ key: String(at), label: marks[at] ? `✓ ${name}` : name }));
  const strip =
    step > opening &&
    step < summary &&
    tabs({ look: 'caps', label: 'Steps', tabs: names, on: String(step), press: (key) => call('_zvOrgSetupGo', Number(key)) });
  drawInto(bodyId, html`${strip}<div class="policy-form" data-enter>${stepHtml(state)}</div>`);
  takeUp(state);
  document.querySelector<HTMLElement>(`#${bodyId} :is(input:not([type=checkbox]), .btn.primary)`)?.focus();
}
/** What came back; nothing is drawn once the setup was closed. Who has left the step `from` meanwhile stays where they are, with what they type. */
function keep(change: Partial<State>, from?: string): void {
  if (!state) return;
  const hasGoneOn = from !== undefined && placeOf(state) !== from;
  Object.assign(state, change, hasGoneOn && { step: state.step });
  if (!hasGoneOn) draw();
}

async function _zvOrgSetup(step?: number): Promise<void> {
  if (state) return;
  const own: State = (state = { step: opening, sub: '', isReading: true, unsaved: new Map() });
  const dialog = openDialog({ id: setupId, title: 'Set up your organization', width: 640, body: html`<div id="${bodyId}"></div>`, closed });
  const isUnsaved = (): boolean =>
    [...own.unsaved.values()].some((typedIn) => [...typedIn.values()].some((one) => typeof one === 'string'));
  keepsTyped(dialog, () => isTypedIn(dialog) || isUnsaved());
  draw();
  const standing = await readStanding();
  if (state !== own) return;
  keep({ ...standing, isReading: false, ...(step !== undefined && maySetUp(standing) && { step }) });
}

async function _zvOrgSetupBegin(pressed: HTMLButtonElement): Promise<void> {
  fail('');
  const finished = atWork(pressed, 'Connecting…');
  const { hasKey, error, isHub, claimError } = await connect(state?.admin?.isIt === true);
  const standing: Standing = hasKey ? await readStanding() : {};
  finished();
  if (!hasKey) return fail(error || 'The key could not be made.');
  keep(standing);
  if (!standing.policy?.inOrg) return fail('The key was not saved on this computer. Try again, or open Settings › Dave Ridu.');
  if (!standing.policy.canEdit) {
    const why = claimError && ` (${claimError})`;
    return fail(
      `This computer has the key, but your organization does not show you as an administrator yet${why}. Wait a minute and press Start again.`,
    );
  }
  const title = isHub ? 'This computer is your organization’s hub' : 'This computer is connected to your organization';
  showToast({ kind: 'success', title, msg: 'Now the four steps.' });
}

async function _zvOrgSetupSaveSignin(pressed: HTMLButtonElement): Promise<void> {
  const sso = signInOf(prefix, usualDays);
  if (!sso.issuer || !sso.clientId) return fail('The issuer address and the client ID are both needed. Or leave this step for later.');
  const wasConfigured = state?.policy?.configured;
  const from = here();
  const finished = atWork(pressed, 'Saving…');
  const policy = await ask(setSsoPolicy, { sso });
  finished();
  if (!policy.ok) return fail(policy.error || 'Could not save the provider.');
  showToast({ kind: 'success', title: 'Sign-in provider saved' });
  const goesOn = wasConfigured && (policy.signedIn || !policy.required);
  keep({ policy, ...(goesOn && { step: backups }) }, from);
}
async function _zvOrgSetupSignIn(): Promise<void> {
  say('zvOrgSignInLine', 'Your browser has opened your provider’s sign-in page. Finish there; this updates by itself.');
  await on._zvSsoSignIn();
}
whenSignedIn((status) => {
  if (!state?.policy) return;
  Object.assign(state.policy, status);
  // What was typed into the step meanwhile stays.
  say('zvOrgSignInLine', signedInWords(status), 'ok');
});

async function _zvOrgSetupSaveRules(pressed: HTMLButtonElement): Promise<void> {
  const from = here();
  const finished = atWork(pressed, 'Saving…');
  const answer = await ask(vaultSettings, changedSince(rulesIn(state?.backups), rulesOf(prefix)));
  finished();
  if (!answer.ok) return fail(answer.error || 'Could not save.');
  showToast({ kind: 'success', title: 'Backup rules saved' });
  keep({ backups: answer, step: controls }, from);
}
async function _zvOrgSetupKeyBegin(pressed: HTMLButtonElement): Promise<void> {
  const from = here();
  const finished = atWork(pressed, 'Making a key…');
  const answer = await ask(vaultSetupBegin, {});
  finished();
  if (!answer.ok || !answer.recoveryKey) return fail((!answer.ok && answer.error) || 'Could not make a key.');
  keep({ key: { ...answer, group: '' }, sub: 'key' }, from);
}
function _zvOrgSetupKeyNext(): void {
  const key = state?.key;
  if (!key) return;
  key.group = cleaned(typed('zvOrgTyped'));
  if (!isTicked('zvOrgUnderstood')) return fail('Tick the box once the key is saved.');
  if (key.group.length < 4) return fail('Type the last group of the key, from what you saved.');
  if (key.group !== lastGroupOf(key)) return fail('That is not the last group of the key. Check what you saved against the key on screen.');
  keep({ sub: 'bucket' });
}
async function _zvOrgSetupVaultFinish(pressed: HTMLButtonElement): Promise<void> {
  const from = here();
  const finished = atWork(pressed, 'Testing the bucket…');
  const answer = await ask(vaultSetupConfirm, {
    typed: state?.key?.group ?? '',
    understood: true,
    s3: bucketOf(prefix),
    ...rulesOf(prefix),
  });
  finished();
  if (answer.ok) {
    forgetKey();
    delete state?.key;
    showToast({ kind: 'success', title: 'Backups are on', msg: `Key check ${answer.fingerprint}.` });
    return keep({ backups: answer, sub: '', step: controls }, from);
  }
  const error = answer.error || 'Backups were not turned on.';
  if (/start again|not kept/i.test(error)) {
    delete state?.key;
    keep({ sub: '' }, from);
  } else if (/last group/i.test(error)) keep({ sub: 'key' }, from);
  fail(error);
}

async function _zvOrgSetupSaveControls(pressed: HTMLButtonElement): Promise<void> {
  const from = here();
  const finished = atWork(pressed, 'Saving…');
  const policy = await ask(setSsoPolicy, { security: controlsOf(prefix) });
  finished();
  if (!policy.ok) return fail(policy.error || 'Could not save the controls.');
  showToast({ kind: 'success', title: 'Controls saved' });
  keep({ policy, step: people }, from);
}

async function _zvOrgSetupInvite(pressed: HTMLButtonElement): Promise<void> {
  const [name, email, it] = [typed('zvOrgName'), typedAddress(typed('zvOrgEmail')).toLowerCase(), isTicked('zvOrgIt')];
  if (!isFullAddress(email)) return fail('Enter the person’s email address: the invite is made for that address alone.');
  const from = here();
  const finished = atWork(pressed, 'Making the invite…');
  const answer = await ask(teamInvite, { label: name || email, email, ...(it && { it }) });
  finished();
  if (!answer.ok || !answer.invite) return fail((!answer.ok && answer.error) || 'Could not make the invite.');
  const label = `${name ? `${name} (${email})` : email}${it ? ', as an IT admin' : ''}`;
  const { admin = state?.admin } = await readStanding();
  keep({ invite: { label, invite: answer.invite, email, name, it }, ...(admin && { admin }) }, from);
}

/** The message that brings the invite, for the user's own mail program. */
async function _zvOrgSetupInviteText(): Promise<{ to: string; subject: string; body: string } | undefined> {
  const { invite, admin } = state ?? {};
  if (!invite) return undefined;
  const organization = admin?.org?.name || 'our organization';
  const [first = ''] = invite.name.split(/\s+/);
  const { DL_MAC, DL_WIN } = downloads((await ask(readConfig, {})) as Config);
  const lines = [
    `Hello${first && ` ${first}`},`,
    '',
    `You are invited to ${organization} on zovira - Quorvel.`,
    '',
    '1. Download zovira',
    `   Mac: ${DL_MAC}`,
    `   Windows: ${DL_WIN}`,
    '',
    `2. Open it and make your account with this address: ${invite.email}`,
    '',
    '3. When it asks "Did your company send you a code?", paste the invite below and press Join.',
    '',
    invite.invite,
    '',
    'The invite works once, for you only. Please do not forward it.',
    '',
  ];
  return { to: invite.email, subject: `Your invite to ${organization} on zovira`, body: lines.join('\n') };
}
async function _zvOrgSetupInviteMail(): Promise<void> {
  const text = await _zvOrgSetupInviteText();
  if (!text) return;
  location.href = `mailto:${encodeURIComponent(text.to)}?subject=${encodeURIComponent(text.subject)}&body=${encodeURIComponent(text.body)}`;
  showToast({ kind: 'info', title: 'A message is open in your mail app', msg: 'Press Send there. Nothing is sent from here.' });
}
async function _zvOrgSetupInviteCopy(): Promise<void> {
  const copied = state?.invite && (await copyText(state.invite.invite));
  showToast(copied ? { kind: 'success', title: 'Invite copied' } : { kind: 'error', title: 'Could not copy the invite' });
}
function _zvOrgSetupInviteSend(pressed: HTMLButtonElement): void {
  const invite = state?.invite;
  if (!invite || pressed.disabled) return;
  fail('');
  const finished = atWork(pressed, 'Sending…');
  void on._zvTeamInviteSend(invite, (error, sentTo = '') => {
    finished();
    if (state?.invite !== invite) return;
    if (error) return fail(error);
    keep({ invite: { ...invite, sentTo } });
  });
}

function _zvOrgSetupGo(step: number): void {
  if (!state) return;
  const changed = fields().filter((one) => (isBox(one) ? one.checked !== one.defaultChecked : one.value !== one.defaultValue));
  state.unsaved.set(placeOf(state), new Map(changed.map((one) => [one.id, isBox(one) ? one.checked : one.value])));
  keep({ step });
}
function _zvOrgSetupClose(): void {
  document.querySelector<HTMLDialogElement>(`#${setupId}`)?.close();
}
/** Escape closes it as well. */
function closed(): void {
  state = undefined;
  forgetKey();
  // What stands behind it may have changed; none of it is there while the settings were never opened.
  const behind = window as unknown as Partial<Pick<typeof on, '_zvSsoReload' | '_zvVaultLoad' | '_zvComplianceLoad'>>;
  void behind._zvSsoReload?.();
  void behind._zvVaultLoad?.();
  void behind._zvComplianceLoad?.(true);
  void on._zvOrgSetupMount();
}

interface Own {
  _zvOrgSetupBegin: typeof _zvOrgSetupBegin;
  _zvOrgSetupSaveSignin: typeof _zvOrgSetupSaveSignin;
  _zvOrgSetupSignIn: typeof _zvOrgSetupSignIn;
  _zvOrgSetupSaveRules: typeof _zvOrgSetupSaveRules;
  _zvOrgSetupKeyBegin: typeof _zvOrgSetupKeyBegin;
  _zvOrgSetupKeyNext: typeof _zvOrgSetupKeyNext;
  _zvOrgSetupVaultFinish: typeof _zvOrgSetupVaultFinish;
  _zvOrgSetupSaveControls: typeof _zvOrgSetupSaveControls;
  _zvOrgSetupInvite: typeof _zvOrgSetupInvite;
  _zvOrgSetupInviteText: typeof _zvOrgSetupInviteText;
  _zvOrgSetupInviteMail: typeof _zvOrgSetupInviteMail;
  _zvOrgSetupInviteCopy: typeof _zvOrgSetupInviteCopy;
  _zvOrgSetupInviteSend: typeof _zvOrgSetupInviteSend;
  _zvOrgSetupGo: typeof _zvOrgSetupGo;
  _zvOrgSetupClose: typeof _zvOrgSetupClose;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({
  _zvOrgSetupBegin,
  _zvOrgSetupSaveSignin,
  _zvOrgSetupSignIn,
  _zvOrgSetupSaveRules,
  _zvOrgSetupKeyBegin,
  _zvOrgSetupKeyNext,
  _zvOrgSetupVaultFinish,
  _zvOrgSetupSaveControls,
  _zvOrgSetupInvite,
  _zvOrgSetupInviteText,
  _zvOrgSetupInviteMail,
  _zvOrgSetupInviteCopy,
  _zvOrgSetupInviteSend,
  _zvOrgSetupGo,
  _zvOrgSetupClose,
} satisfies Own);

export { _zvOrgSetup };
