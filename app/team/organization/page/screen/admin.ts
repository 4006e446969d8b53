// What administrators decide: who belongs to the organization, who is invited, and who may come in.
import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { drawInto, say, setValue, typed } from '#core/page/form-lines.ts';
import { call, checked, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, field, pill, row, sectionHead, toggle, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import type { Refused } from '#core/shared/route.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { manages, type OrgInvite, type OrgMember, type Organization } from '../../shared/organization.ts';
import * as routes from '../../shared/routes.ts';
import { LEVEL_TEXT } from '#team/policy/shared/leaving.ts';
import { ssoStatus } from '#team/policy/shared/sso.ts';
import { time } from '../pairing-card.ts';
import { _zvItBadge, _zvItBtn } from './it-administrator.ts';
import { _orgRenderTeam } from './people.ts';
import { _orgAdminData, _orgKeep } from './state.ts';

const tell = (kind: 'success' | 'error' | 'info', title: string, msg?: string): void => void on.showToast({ kind, title, msg });

/** The roster names a person once, who may work at several computers. */
function computersOf(installId: string): string[] {
  const members = _orgAdminData?.org?.members ?? {};
  const email = members[installId]?.email;
  const others = Object.keys(members).filter((id) => email && members[id]?.email === email && members[id].status !== 'inactive');
  return [...new Set([installId, ...others])];
}

/** Tells the computers of one person apart: whoever marks the wrong one lost erases the new one. */
function lastOnline(installId: string): string {
  const at = _orgAdminData?.org?.seen?.[installId];
  return at && computersOf(installId).length > 1 ? `computer last online ${time.format(at)}` : '';
}

function memberRow([installId, member]: [string, OrgMember]): Html {
  const { name, email, status, admin } = member;
  const isSelf = installId === _orgAdminData?.selfInstallId;
  const isActive = status !== 'inactive';
  const marks = [
    isSelf && pill('you', 'muted'),
    admin && pill('Admin'),
    _zvItBadge(member),
    pill(isActive ? 'Active' : 'Inactive', isActive ? 'green' : 'muted'),
  ];
  const change = button({
    label: isActive ? 'Deactivate' : 'Reactivate',
    small: true,
    press: call('_orgAdminSetStatus', installId, isActive ? 'inactive' : 'active'),
  });
  return row({
    title: html`<span class="cut ${!isActive && 'muted'}">${name || email || installId}</span> ${marks}`,
    detail: [email, lastOnline(installId)].filter(Boolean).join(' · '),
    actions: html`${!isSelf && change}${_zvItBtn(installId, member, isSelf)}${!isSelf && on._ldBtn(installId, name || email)}`,
  });
}

/** Why an invite that was used is of no use any more; nothing while whoever used it is a member, if at another computer. */
export function _orgInvGone({ status, claimedBy, email }: OrgInvite, members: Organization['members']): Html | '' {
  const member = members[claimedBy];
  const address = member?.email || email;
  const isMember = Object.values(members).some((one) => one.status !== 'inactive' && address && one.email === address);
  if (status !== 'claimed' || isMember || (member && member.status !== 'inactive')) return '';
  const [short, whole] = member ? ['deactivated', 'been deactivated in'] : ['no longer a member', 'left or been removed from'];
  const why = `This app claimed the invite and has since ${whole} the organization. To bring them back, send a new invite.`;
  return html`<span class="muted" title="${why}">${short} · send a new invite</span>`;
}

function inviteRow(code: string, invite: OrgInvite, members: Organization['members']): Html {
  const { email, label, status, expiresAt } = invite;
  const isOver = status !== 'claimed' && Date.parse(expiresAt) < Date.now();
  const state = isOver
    ? pill('expired', 'red')
    : status === 'pending'
      ? pill('waiting', 'amber')
      : pill(status, status === 'open' ? 'green' : 'muted');
  const until = isOver ? html`<span class="late">ran out ${nearDay(expiresAt)}</span>` : `until ${nearDay(expiresAt)}`;
  const facts = [email && `for ${email}`, label !== email && label, status === 'claimed' ? _orgInvGone(invite, members) : until];
  const shown = facts.filter(Boolean).map((fact, at) => html`${at > 0 && ' · '}${fact}`);
  return row({
    title: html`<span class="cut"><span class="num">${code}</span></span> ${state}`,
    detail: html`<span class="cut">${shown}</span>`,
    actions: button({ label: status === 'claimed' ? 'Remove' : 'Revoke', small: true, press: call('_orgAdminInviteRevoke', code) }),
  });
}

function waiting({ pending }: Organization): Html | '' {
  const requests = Object.entries(pending).toSorted(([, a], [, b]) => (a.requestedAt || '').localeCompare(b.requestedAt || ''));
  if (!requests.length) return '';
  const one = ([installId, { name, email, via, invite, requestedAt }]: (typeof requests)[number]): Html =>
    row({
      title: html`<b class="cut">${name || email || installId}</b>`,
      detail: [name && email, via === 'invite' ? `invite ${invite}` : 'join code', requestedAt && nearDay(requestedAt)]
        .filter(Boolean)
        .join(' · '),
      actions: html`${button({ label: 'Approve', small: true, kind: 'line', press: call('_zvOrgApprove', installId, 'approve', element) })}
        ${button({ label: 'Decline', small: true, press: call('_zvOrgApprove', installId, 'decline', element) })}`,
    });
  return html`${sectionHead({ title: `Waiting for approval (${requests.length})` })}${requests.map(one)}`;
}

function levers({ policy, joinCode }: Organization): Html {
  const { joinOpen, inviteDays, requireApproval } = policy;
  return html`${sectionHead({ title: 'Who may join' })}
    ${toggle({ label: 'Every join waits for an administrator', checked: requireApproval, change: call('_zvOrgLever', 'requireApproval', checked, element) })}
    ${toggle({ label: 'The shared join code works', checked: joinOpen, change: call('_zvOrgLever', 'joinOpen', checked, element) })}
    ${field({
      label: 'Shared join code',
      value: joinCode,
      more: { readonly: true, class: 'num' },
      end: button({ label: 'Rotate', small: true, press: call('_zvOrgRotate', element) }),
    })}
    ${field({
      label: 'An invite lasts',
      type: 'number',
      value: inviteDays,
      change: call('_zvOrgDays', value, element),
      more: { min: 1, max: 365 },
      end: html`<span class="muted">days</span>`,
    })}`;
}

function inviteForms(): Html {
  return html`<div class="org-forms">
    <div data-enter>${sectionHead({ title: 'Invite somebody' })}
      ${field({ label: 'Name', more: { id: 'orgInvLabel' } })}
      ${field({
        label: 'Email',
        type: 'email',
        more: {
          id: 'orgInvEmail',
          placeholder: 'Their email (required)',
          title: 'Only an install verified for this address can use the invite',
          list: 'orgDirectory',
          oninput: call('_orgDirectoryFind', value, 'orgDirectory'),
        },
      })}<datalist id="orgDirectory"></datalist><p id="orgDirectoryNote" class="hint"></p>
      <div class="acts">${button({ label: 'Send invite', kind: 'line', press: call('_orgAdminInviteAndSend', element) })}
        ${button({ label: 'Copy a code', press: call('_orgAdminInvite') })}${button({ label: 'Copy the whole invite', press: call('_orgAdminInviteCopy') })}</div>
      <p id="orgInvMsg" class="says" role="status"></p></div>
    <details data-enter><summary>Send an invite that you have</summary>
      ${field({ label: 'Team invite', more: { id: 'orgTeamInv', placeholder: 'zvteam1:…' } })}
      ${field({ label: 'Email', type: 'email', more: { id: 'orgTeamInvEmail' } })}
      <div class="acts">${button({ label: 'Send invite', kind: 'line', press: call('_orgAdminTeamInviteSend', element) })}</div>
      <p id="orgTeamInvMsg" class="says" role="status"></p></details></div>`;
}

function sectionOf(org: Organization): Html {
  const [members, invites] = [Object.entries(org.members), Object.entries(org.invites).toReversed()];
  return card({
    title: 'Administration',
    body: html`${waiting(org)}
      ${sectionHead({ title: 'Members', count: members.length })}${members.map(memberRow)}<div id="ldLostMount"></div>
      ${inviteForms()}${sectionHead({ title: 'Invites', count: invites.length })}
      ${invites.length ? invites.map(([code, invite]) => inviteRow(code, invite, org.members)) : empty({ text: 'No invite is out.' })}
      ${levers(org)}`,
  });
}

/** What is being typed outlives a redraw. */
function redraw(draw: () => void): void {
  const kept = [...document.querySelectorAll<HTMLInputElement>('#orgAdminMount input[id]')].map(
    ({ id, value: text }) => [id, text] as const,
  );
  const focused = document.activeElement?.id;
  draw();
  for (const [id, text] of kept) {
    const input = document.getElementById(id) as HTMLInputElement | null;
    if (input) input.value = text;
  }
  if (focused && kept.some(([id]) => id === focused)) document.getElementById(focused)?.focus();
}

export async function _orgAdminLoad(): Promise<void> {
  const answer = await ask(routes.orgAdmin, {});
  if (!answer.ok) {
    if (!_orgAdminData?.org)
      drawInto('orgAdminMount', empty({ text: answer.error, action: tryAgain(call('_panelAgain', 'organization')), alert: true }));
    return;
  }
  _orgKeep.admin(answer);
  const self = answer.org?.members[answer.selfInstallId];
  redraw(() => drawInto('orgAdminMount', answer.org && self && manages(self) ? sectionOf(answer.org) : html``));
  await on._ldRenderLost();
}

/** Does what was asked for, says how it went, and shows the section as it is then. */
async function settle<Answer extends { ok: true }>(
  asked: Promise<Answer | Refused>,
  failed: string,
  done?: (answer: Answer) => void,
): Promise<void> {
  const answer = await asked;
  if (answer.ok) done?.(answer);
  else tell('error', failed, answer.error);
  await _orgAdminLoad();
}

/** What the organization has decided for the computer of somebody who leaves it. */
async function ofTheirComputer(): Promise<string> {
  const answer = await ask(ssoStatus, {});
  const level = answer.ok ? answer.security.offboard : 'release';
  const goesOn = level === 'release' ? ' Their sequences to people of their own go on, too; a rule that locks the app stops them.' : '';
  return `Your rule for their computer: ${LEVEL_TEXT[level].replace(/^./, (first) => first.toLowerCase())}.${goesOn}`;
}

/** What they shared stays with the team; the rest needs somebody who carries on. */
const ofTheirWork = [
  'Their accounts stay with the team: choose another owner on each, and its open deals go along.',
  'Their live pages and open tasks stay with them. “Lost…” beside their name hands these to a colleague, and erases that computer.',
];

const backAgain = 'If their app removed your organization’s data meanwhile, send them a new invite, which brings it back.';

export async function _orgAdminSetStatus(installId: string, status: 'active' | 'inactive'): Promise<void> {
  const asks = async (): Promise<boolean> => {
    const isElsewhere = computersOf(installId).length > 1;
    const others = isElsewhere ? 'They stay a member at their other computer; “Remove…” in the team roster ends both. ' : '';
    return showConfirm('Deactivate this member?', [others + (await ofTheirComputer()), ...ofTheirWork], 'Deactivate');
  };
  if (status === 'inactive' && !(await asks())) return;
  await settle(ask(routes.setMemberStatus, { installId, status }), 'Failed', () => {
    if (status === 'active') tell('info', 'Active again', backAgain);
  });
  await _orgRenderTeam();
}

export async function _orgAdminRemoveMember(installId: string, name: string): Promise<void> {
  const lines = [`They drop out of every team. ${await ofTheirComputer()}`, ...ofTheirWork];
  if (!(await showConfirm(`Remove ${name || 'this person'} from the org?`, lines, 'Remove'))) return;
  const answers = await Promise.all(computersOf(installId).map((id) => ask(routes.setMemberStatus, { installId: id, status: 'inactive' })));
  const refused = answers.find((answer) => !answer.ok);
  if (!refused) tell('success', 'Removed from the org', `${name || 'They'} no longer see the org’s data.`);
  else tell('error', 'Remove', refused.error || 'could not remove');
  await Promise.all([_orgRenderTeam(), _orgAdminLoad()]);
}

/** As it was typed, or copied from a mail with its name. */
const addressIn = (id: string): string => typedAddress(typed(id)).toLowerCase();

/** The address that the next invite is for; without one, says what is missing. */
function invited(): { email: string; label: string } | undefined {
  const [email, label] = [addressIn('orgInvEmail'), typed('orgInvLabel')];
  if (isFullAddress(email)) return { email, label };
  tell(
    'error',
    'Who is it for?',
    'Enter the email of the person this invite is for. Only an install verified for that address can use it.',
  );
  document.getElementById('orgInvEmail')?.focus();
  return undefined;
}
function emptyForm(): void {
  for (const id of ['orgInvEmail', 'orgInvLabel']) setValue(id, '');
}

export async function _orgAdminInvite(): Promise<void> {
  const asked = invited();
  if (!asked) return;
  await settle(ask(routes.makeCodes, { count: 1, ...asked }), 'Could not create invite', ({ codes: [code = ''] }) => {
    emptyForm();
    void copyText(code);
    tell('success', 'Invite created', `${code} (copied)`);
  });
}

/** The whole invite carries the organization's key, so that one paste is all that its reader does. */
export async function _orgAdminInviteCopy(): Promise<void> {
  const asked = invited();
  if (!asked) return;
  await settle(ask(routes.teamInvite, asked), 'Could not create invite', ({ invite, code }) => {
    emptyForm();
    void copyText(invite);
    tell('success', 'Invite created', `The invite ${code} is copied. Send it to ${asked.email}.`);
  });
}

function mail(invite: string, email: string, name: string): Promise<{ error: string; to: string }> {
  return new Promise((told) => on._zvTeamInviteSend({ invite, email, name }, (error, to = '') => told({ error, to })));
}

export async function _orgAdminInviteAndSend(pressed: HTMLButtonElement): Promise<void> {
  const [email, label] = [addressIn('orgInvEmail'), typed('orgInvLabel')];
  if (!isFullAddress(email)) return say('orgInvMsg', 'Enter the person’s work email: the invite is made for that address alone.', 'late');
  Object.assign(pressed, { disabled: true, textContent: 'Sending…' });
  let outcome = { ok: false, words: '' };
  const made = await ask(routes.teamInvite, { email, label: label || email });
  if (!made.ok) outcome.words = made.error || 'Could not make the invite.';
  else {
    const { error, to } = await mail(made.invite, email, label);
    outcome = error
      ? { ok: false, words: `The invite was made (${made.code}) but not sent: ${error}` }
      : { ok: true, words: `Sent to ${to}. It is on the list below until they join.` };
    if (!error) emptyForm();
  }
  Object.assign(pressed, { disabled: false, textContent: 'Send invite' });
  // The redraw would wipe what is said before it.
  await _orgAdminLoad().catch(() => {});
  say('orgInvMsg', outcome.words, outcome.ok ? 'ok' : 'late');
}

export async function _orgAdminTeamInviteSend(pressed: HTMLButtonElement): Promise<void> {
  const email = addressIn('orgTeamInvEmail');
  if (!email) return say('orgTeamInvMsg', 'Enter their email address.', 'late');
  Object.assign(pressed, { disabled: true, textContent: 'Sending…' });
  const { error, to } = await mail(typed('orgTeamInv'), email, '');
  Object.assign(pressed, { disabled: false, textContent: error ? 'Send invite' : 'Send again' });
  say('orgTeamInvMsg', error || `Sent to ${to}.`, error ? 'late' : 'ok');
}

export const _orgAdminInviteRevoke = (code: string): Promise<void> => settle(ask(routes.revokeInvite, { code }), 'Revoke failed');

export async function _zvOrgPolicy(patch: routes.JoinLevers, control: HTMLInputElement): Promise<void> {
  control.disabled = true;
  const { joinOpen, requireApproval, inviteDays } = patch;
  const done =
    joinOpen !== undefined
      ? `Shared join code ${joinOpen ? 'on' : 'off'}`
      : requireApproval !== undefined
        ? `Approval ${requireApproval ? 'required' : 'not required'}`
        : `Invites last ${counted(inviteDays ?? 0, 'day')}`;
  const answer = await ask(routes.setPolicy, patch);
  if (answer.ok) tell('success', done);
  else tell('error', 'Not changed', answer.error || 'Could not change the join settings.');
  await _orgAdminLoad();
}
export const _zvOrgLever = (lever: 'joinOpen' | 'requireApproval', isOn: boolean, control: HTMLInputElement): Promise<void> =>
  _zvOrgPolicy({ [lever]: isOn }, control);
export const _zvOrgDays = (days: string, control: HTMLInputElement): Promise<void> => _zvOrgPolicy({ inviteDays: Number(days) }, control);

export async function _zvOrgRotate(control: HTMLButtonElement): Promise<void> {
  const lines = ['The old code stops working at once; anyone you gave it to needs the new one.'];
  if (!(await showConfirm('Rotate the shared join code?', lines, 'Rotate'))) return;
  control.disabled = true;
  const answer = await ask(routes.rotateCode, {});
  if (answer.ok) {
    void copyText(answer.joinCode);
    tell('success', 'New join code', `${answer.joinCode} (copied)`);
  } else tell('error', 'Not rotated', answer.error || 'Could not rotate the join code.');
  await _orgAdminLoad();
}

export async function _zvOrgApprove(installId: string, op: 'approve' | 'decline', control: HTMLButtonElement): Promise<void> {
  const lines = ['Their invite opens again for them to use later; a join-code request is simply dropped.'];
  if (op === 'decline' && !(await showConfirm('Decline this request?', lines, 'Decline'))) return;
  control.disabled = true;
  const answer = await ask(op === 'approve' ? routes.approveJoin : routes.declineJoin, { installId });
  if (!answer.ok) tell('error', 'Not done', answer.error || `Could not ${op}.`);
  else if (op === 'decline') tell('success', 'Declined');
  else tell('success', 'Approved', 'They are in. Dave Ridu finishes on their side the next time it checks.');
  await Promise.all([_orgAdminLoad(), _orgRenderTeam()]);
}
