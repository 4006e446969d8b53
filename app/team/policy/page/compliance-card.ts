// Who of an organization's members meets its rules, and what became of the computers of deactivated seats.
import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, element, expose } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, pill, row, sectionHead } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { Refused } from '#core/shared/route.ts';
import { complianceMembers, offboardRelease, type Deactivated, type Level, type MemberCompliance, type Met } from '../shared/leaving.ts';
import { ssoStatus } from '../shared/sso.ts';
import { timeOf } from './time-of.ts';
import './sso.css';

const bodyId = 'zvComplianceBody';
const columns = [
  ['signin', 'Company sign-in'],
  ['disk', 'Disk encrypted'],
  ['applock', 'App Lock'],
  ['backup', 'Backup'],
] as const;
const levels: Readonly<Record<Level, string>> = {
  release: 'shared data removed, app kept working',
  lock: 'lock',
  purge: 'lock + remove shared data',
  erase: 'erase after backup',
};
const states: Readonly<Record<string, string>> = {
  locked: 'Locked',
  purged: 'Locked · shared data removed',
  'waiting-backup': 'Locked · waiting for its backup',
  erased: 'Erased',
};

type Answer = { ok: true; members: MemberCompliance[]; deactivated: Deactivated[] } | Refused;
let kept: Answer | undefined;
let readAt = 0;
const freshMs = 60_000;

function cellHtml(met: Met | undefined): Html {
  if (!met) return html`<td class="muted">—</td>`;
  const { ok, detail } = met;
  return html`<td><span class="${ok ? 'ok' : 'late'}"><b>${ok ? '✓' : '✗'}</b></span> <span class="${ok && 'muted'}">${detail}</span></td>`;
}
function memberHtml(member: MemberCompliance): Html {
  const { name, email, installId } = member;
  return html`<tr><td><b>${name || email || installId}</b><div class="muted">${email}</div></td>${columns.map(([key]) => cellHtml(member[key]))}</tr>`;
}

function deactivatedHtml({ installId, name, email, level, state, at, backup }: Deactivated): Html {
  const isOver = state === 'erased';
  const release = button({ label: isOver ? 'Clear' : 'Release', small: true, press: call('_zvComplianceRelease', installId, element) });
  const facts = [states[state], timeOf(at), backup && `last backup: ${backup}`].filter(Boolean).join(' · ');
  return row({
    title: html`<span class="cut">${name || email || installId}</span> ${pill(levels[level], 'muted')}`,
    detail: facts || 'Has not been online since',
    actions: html`${level !== 'release' && release}`,
  });
}

function bodyHtml(answer: Answer): Html {
  if (!answer.ok) return html`<p class="late">${answer.error || 'Could not read who meets the policy.'}</p>`;
  const { members, deactivated } = answer;
  return html`<table class="policy-table">
      <thead><tr><th>Member</th>${columns.map(([, heading]) => html`<th>${heading}</th>`)}</tr></thead>
      <tbody>${members.length ? members.map(memberHtml) : html`<tr><td colspan="5">No members yet.</td></tr>`}</tbody>
    </table>
    ${deactivated.length > 0 && html`${sectionHead({ title: 'Deactivated computers' })}${deactivated.map(deactivatedHtml)}`}`;
}

function paint(isAdmin: boolean): void {
  const place = document.getElementById('zvComplianceCard');
  if (!place) return;
  place.dataset['ssoHidden'] = isAdmin ? '0' : '1';
  place.hidden = !isAdmin;
  if (isAdmin && kept) drawInto(bodyId, bodyHtml(kept));
}

/** Shows the list as it was read a moment ago; `force` reads it again. */
async function _zvComplianceLoad(force: boolean = false): Promise<Answer | undefined> {
  const status = await ask(ssoStatus, {});
  const isAdmin = status.ok && status.inOrg && status.canEdit;
  if (!isAdmin) kept = undefined;
  else if (!kept || force || Date.now() - readAt > freshMs) {
    kept = await ask(complianceMembers, {});
    readAt = Date.now();
  }
  paint(isAdmin);
  return kept;
}

async function _zvComplianceRelease(installId: string, pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  const answer = await ask(offboardRelease, { installId });
  if (!answer.ok) {
    pressed.disabled = false;
    return void showToast({ kind: 'error', title: 'Not released', msg: answer.error });
  }
  const [title, msg] = answer.erased
    ? ['Cleared from the list', 'That computer had already erased itself.']
    : ['Released', 'That computer opens again the next time it checks (within half an hour, or when Check again is pressed on it).'];
  showToast({ kind: 'success', title, msg });
  await _zvComplianceLoad(true);
}

interface Own {
  _zvComplianceLoad: typeof _zvComplianceLoad;
  _zvComplianceRelease: typeof _zvComplianceRelease;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ _zvComplianceLoad, _zvComplianceRelease } satisfies Own);

export async function openCompliance(place: HTMLElement): Promise<void> {
  const more = { id: 'zvComplianceCard', hidden: true };
  place.innerHTML = card({ title: 'Who meets the policy', body: html`<div id="${bodyId}"></div>`, more }).text;
  await _zvComplianceLoad();
}
