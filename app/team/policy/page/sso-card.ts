import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { drawInto, say } from '#core/page/form-lines.ts';
import { call, element, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import {
  ADMIN_HINT,
  lostText,
  setSsoPolicy,
  ssoMembers,
  ssoPolicy,
  ssoSignOut,
  type Attempt,
  type Seat,
  type SsoPolicy,
} from '../shared/sso.ts';
import { controlsHtml, controlsOf, signInHtml, signInOf } from './rules-form.ts';
import { dateOf, whenSignedIn } from './sign-in.ts';
import './sso.css';

let state: SsoPolicy | undefined;
/** What the cards were drawn from, and the form of the rules: while that stands, nothing that is being typed is drawn over. */
let drawn = '';
let drawnRules = '';

const noKey =
  'This computer does not hold your organization’s team key, so its policies cannot be changed from here. An administrator gets it back from Organization, Set up IT policies.';
const alone =
  'This computer is not in an organization with Dave Ridu, so there is no company sign-in to do. When it joins one, the organization’s sign-in and policy show here.';

function memberHtml({ configured, required, signedIn, expired, email, validUntil, googleLost, canEdit }: SsoPolicy): Html {
  if (!configured) return html`<p>Your organization has not set up sign-in.</p>`;
  const standing = signedIn
    ? `You are signed in as ${email}, until ${dateOf(validUntil)}.`
    : expired
      ? `Your company sign-in has run out (${email}).`
      : `You are not signed in with your company on this computer.${required ? ' Your organization asks for it.' : ''}`;
  return html`<p>${standing}</p>
    ${googleLost && html`<p class="late">${lostText(googleLost)}</p>${canEdit && html`<p class="hint">${ADMIN_HINT}</p>`}`}
    <div class="acts">
      ${button({ label: signedIn ? 'Sign in again' : 'Sign in with your company', kind: signedIn ? 'line' : 'primary', press: call('_zvSsoSignIn') })}
      ${signedIn && button({ label: 'Sign out', press: call('_zvSsoSignOut') })}
    </div>`;
}

const usualDays = 30;

function adminHtml({ security, sso, redirectUri }: SsoPolicy): Html {
  return html`<p>These rules hold on the computer of every member.</p>
    ${controlsHtml('sso', security)}
    <h3>Company sign-in</h3>
    ${signInHtml('sso', redirectUri, sso, usualDays)}
    <div class="acts">${button({ label: 'Save the policy', kind: 'primary', press: call('_zvSsoSave', element) })}</div>
    <p id="ssoError" class="says" role="status"></p>
    <div id="ssoMembers"></div>`;
}

function paint(): void {
  const host = document.getElementById('zvSsoMemberBody');
  if (!host || !state) return;
  const { inOrg, configured, required, signedIn, email, validUntil, canEdit, sso, security } = state;
  const isAdmin = inOrg && canEdit;
  const orgCard = document.getElementById('zvSsoOrgCard');
  if (orgCard) Object.assign(orgCard, { hidden: !isAdmin }).dataset['ssoHidden'] = isAdmin ? '0' : '1';
  const signature = JSON.stringify([inOrg, configured, required, signedIn, email, validUntil, canEdit, sso, security]);
  if (signature === drawn) return;
  drawn = signature;
  host.innerHTML = (
    inOrg ? memberHtml(state) : configured ? html`${memberHtml(state)}<p class="hint">${noKey}</p>` : html`<p>${alone}</p>`
  ).text;
  const formOf = JSON.stringify([isAdmin, sso, security]);
  // Who signs in to try it may have rules in the form that are not saved yet.
  if (formOf !== drawnRules) {
    drawnRules = formOf;
    drawInto('zvSsoOrgBody', isAdmin ? adminHtml(state) : html``);
    shown = isAdmin ? rules() : undefined;
  }
  if (isAdmin) void _zvSsoMembers(true);
}

function standingHtml({ current, at, validUntil }: Seat): Html {
  if (current) return html`<span class="ok">until ${dateOf(validUntil)}</span>`;
  return html`<span class="soon">${at ? `ran out ${dateOf(validUntil)}` : 'not signed in'}</span>`;
}

const mismatch = 'Signed in with a different address than this seat was claimed with';
function seatHtml(seat: Seat): Html {
  const { name, seatEmail, installId, hub, admin, signedInAs, at } = seat;
  const differs = signedInAs && signedInAs !== seatEmail;
  return html`<tr>
    <td><b>${name || seatEmail || installId}</b>${(hub || admin) && html` <small>${hub ? 'HUB' : 'ADMIN'}</small>`}<div class="muted">${seatEmail}</div></td>
    <td>${signedInAs || 'never'}${differs && html` <span class="soon" title="${mismatch}">⚠</span>`}</td>
    <td>${at > 0 && new Date(at).toLocaleString([], { dateStyle: 'medium', timeStyle: 'short' })}</td>
    <td>${standingHtml(seat)}</td>
  </tr>`;
}

function membersHtml(members: readonly Seat[], log: readonly Attempt[]): Html {
  const failed = log.filter(({ ok }) => !ok).slice(0, 6);
  const rows = members.toSorted((a, b) => b.at - a.at).map(seatHtml);
  return html`<table class="policy-table">
      <thead><tr><th>Member</th><th>Signed in as</th><th>Last sign-in</th><th>Standing</th></tr></thead>
      <tbody>${rows.length ? rows : html`<tr><td colspan="4">No members yet.</td></tr>`}</tbody>
    </table>
    ${failed.length > 0 && html`<h3>Attempts that failed</h3>${failed.map(({ at, email, why }) => html`<div>${new Date(at).toLocaleString()} · ${email || 'unknown'} · <span class="late">${why}</span></div>`)}`}`;
}

async function _zvSsoMembers(force: boolean = false): Promise<void> {
  const place = document.getElementById('ssoMembers');
  if (!place || (place.childElementCount && !force)) return;
  drawInto('ssoMembers', html`<p class="muted">Loading…</p>`);
  const answer = await ask(ssoMembers, {});
  drawInto(
    'ssoMembers',
    answer.ok ? membersHtml(answer.members, answer.log) : html`<p class="late">${answer.error || 'Could not read the sign-ins.'}</p>`,
  );
}

async function _zvSsoReload(): Promise<void> {
  const answer = await ask(ssoPolicy, {});
  if (!answer.ok) return;
  state = answer;
  paint();
}

async function _zvSsoSignOut(): Promise<void> {
  const answer = await ask(ssoSignOut, {});
  if (!answer.ok) return void showToast({ kind: 'error', title: 'You are still signed in', msg: answer.error });
  await _zvSsoReload();
  await on._zvPolicyCheck();
}

type Body = NonNullable<typeof setSsoPolicy.sent>;
const rules = () => ({ security: controlsOf('sso'), sso: signInOf('sso', usualDays) });
let shown: ReturnType<typeof rules> | undefined;

/** Another administrator may have changed the other rules meanwhile; how to sign in belongs together. */
function formBody(): Body {
  const { security, sso } = rules();
  const isNewSignIn = (sso.issuer || sso.clientId) && Object.keys(changedSince(shown?.sso, sso)).length > 0;
  return { security: changedSince(shown?.security, security), ...(isNewSignIn && { sso }) };
}

async function _zvSsoSave(pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  const answer = await ask(setSsoPolicy, formBody());
  pressed.disabled = false;
  if (!answer.ok) return say('ssoError', answer.error || 'Could not save', 'late');
  state = answer;
  drawn = drawnRules = '';
  paint();
  showToast({ kind: 'success', title: 'Organization policy saved', msg: 'It reaches each member’s app within about ten minutes.' });
  await on._zvPolicyCheck(true);
}

interface Own {
  _zvSsoMembers: typeof _zvSsoMembers;
  _zvSsoReload: typeof _zvSsoReload;
  _zvSsoSave: typeof _zvSsoSave;
  _zvSsoSignOut: typeof _zvSsoSignOut;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ _zvSsoMembers, _zvSsoReload, _zvSsoSave, _zvSsoSignOut } satisfies Own);
whenSignedIn(_zvSsoReload);

export async function openSso(place: HTMLElement): Promise<void> {
  drawn = drawnRules = '';
  place.innerHTML =
    html`${card({ title: 'Company sign-in', body: html`<div id="zvSsoMemberBody"></div>`, more: { id: 'zvSsoMemberCard' } })}
    ${card({ title: 'Organization policy', body: html`<div id="zvSsoOrgBody"></div>`, more: { id: 'zvSsoOrgCard', hidden: true } })}`.text;
  await _zvSsoReload();
  await on._zvOrgSetupMount();
}
