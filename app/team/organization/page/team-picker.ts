// Puts people of the organization onto an account's team, and tells what each of them has written for their accounts.
import { ask } from '#core/page/ask.ts';
import { drawInto, needed, typed } from '#core/page/form-lines.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, field, figure, onPressBeside, openDialog, openFloat } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { holds } from '#core/shared/searched.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { memberMail } from '#insight/reports/shared/activity.ts';
import { addTeamMember, membersFromLog, teamNames } from '../shared/account-team.ts';
import { orgRoster, type RosterPerson } from '../shared/routes.ts';

const mostListed = 60;
const reportId = 'teamReport';

/** The people offered by the open picker. */
export let _teamPickPeople: RosterPerson[] = [];
let picker: { companyId: string; box: HTMLElement } | undefined;
let hasRoster = true;

export function _teamPickOpen(companyId: string, anchor: Element): void {
  const box = openFloat(anchor, {
    label: 'Add to the account team',
    content: html`<div class="team-pick">
      ${field({ label: 'Find somebody', bare: true, type: 'search', more: { id: 'teamPickQ', placeholder: 'Find somebody', autofocus: true, oninput: call('_teamPickFilter') } })}
      <div id="teamPickList"></div>
      <details id="teamPickOther" data-enter><summary>Add somebody by name</summary>
        ${field({ label: 'Name', more: { id: 'teamAddName' } })}${field({ label: 'Role', more: { id: 'teamAddRole', placeholder: 'Account Manager' } })}
        <div class="acts">${button({ label: 'Add', kind: 'line', small: true, press: call('_teamAddGo', companyId) })}</div></details></div>`,
    closed: () => void (picker?.box === box && (picker = undefined)),
  });
  picker = { companyId, box };
  document.getElementById('teamPickQ')?.focus();
  void _teamPickLoad(companyId);
}

export async function _teamPickLoad(companyId: string): Promise<void> {
  const answer = await ask(orgRoster, {});
  if (picker?.companyId !== companyId) return;
  const people = answer.ok ? answer.people : [];
  const chips = document.querySelectorAll<HTMLElement>('.panel.active [data-team-name]');
  const onTeam = new Set(Array.from(chips, ({ dataset }) => dataset['teamName']?.toLowerCase()));
  hasRoster = people.length > 0;
  _teamPickPeople = people.filter(({ name }) => name && !onTeam.has(name.toLowerCase()));
  _teamPickFilter();
}

function offered({ key, name, role, email, isSelf, hasInstance }: RosterPerson): Html {
  const data = { 'data-name': name, 'data-role': role, 'data-email': email, 'data-key': key };
  return html`<button${attributes({ type: 'button', class: 'team-pick-person', onclick: call('_teamPickGo', element), ...data })}>${avatar({ name, size: 28 })}
    <span class="two"><span>${name}${(isSelf || key === 'self') && ' (you)'}${hasInstance && html`<i class="team-live" title="Runs zovira"></i>`}</span>
    <span>${[role, email].filter(Boolean).join(' · ')}</span></span></button>`;
}

/** Opens the form for somebody who isn't in the organization. */
export function _teamPickOther(): void {
  document.getElementById('teamPickOther')?.setAttribute('open', '');
}

export function _teamPickFilter(): void {
  const query = typed('teamPickQ').toLowerCase();
  const found = _teamPickPeople.filter(({ name, role, email, dept }) => holds(`${name} ${role} ${email} ${dept}`, query));
  const none = query ? 'No one in your org matches.' : 'Everyone in your org is already on this team.';
  const noRoster = 'No one in your org yet. Add teammates under Settings → Organization → Team roster, or add someone by name below.';
  if (!hasRoster) _teamPickOther();
  drawInto('teamPickList', found.length ? html`${found.slice(0, mostListed).map(offered)}` : empty({ text: hasRoster ? none : noRoster }));
}

/** Adds one person, says how it went, and shows the account as it is then. */
async function add(companyId: string, member: { name: string; role: string; email?: string; orgKey?: string }): Promise<void> {
  const answer = await ask(addTeamMember, { companyId, ...member });
  if (answer.ok) on.showToast({ kind: 'success', title: 'Added to team', msg: [member.name, member.role].filter(Boolean).join(' · ') });
  else on.showToast({ kind: 'error', title: 'Not added to the team', msg: answer.error });
  await on._inboxGoAccount(companyId);
}

export async function _teamPickGo({ dataset }: HTMLElement): Promise<void> {
  const { companyId = '', box } = picker ?? {};
  box?.hidePopover();
  const { name = '', role, email = '', key: orgKey = '' } = dataset;
  if (companyId && name) await add(companyId, { name, role: role || 'Team', email, orgKey });
}

export async function _teamAddGo(companyId: string): Promise<void> {
  const [name, role] = [typed('teamAddName'), typed('teamAddRole') || 'Account Manager'];
  picker?.box.hidePopover();
  if (name) await add(companyId, { name, role });
}

export async function _teamFromNam(companyId: string): Promise<void> {
  const answer = await ask(membersFromLog, { companyId });
  if (answer.ok) on.showToast({ kind: 'success', title: 'Team updated', msg: `${answer.members || 0} member(s) added from ZUD data.` });
  else on.showToast({ kind: 'error', title: answer.error || 'Convert failed' });
  await on._inboxGoAccount(companyId);
}

/** A second press closes the report. */
export async function _teamReportOpen(press: Event): Promise<void> {
  press.stopPropagation();
  const open = document.querySelector<HTMLDialogElement>(`dialog#${reportId}[open]`);
  if (open) return open.close();
  const answer = await ask(teamNames, {});
  const names = answer.ok ? answer.members : [];
  const hint = names.length
    ? 'Pick a team member and Run — every account they cover, with sent + received mail.'
    : 'No team members yet. On an account’s Company Details card use "+ Add" or "⇧ From ZUD field".';
  const dialog = openDialog({
    id: reportId,
    title: 'Team member email report',
    width: 640,
    body: html`${field({
      label: 'Team member',
      bare: true,
      more: {
        id: 'teamReportName',
        list: 'teamReportNames',
        placeholder: 'Team member name…',
        autofocus: true,
        onkeydown: call('_teamReportKey', event),
      },
      end: button({ label: 'Run', kind: 'line', small: true, more: { type: 'submit' } }),
    })}<datalist id="teamReportNames">${names.map((name) => html`<option value="${name}"></option>`)}</datalist>
      <div id="teamReportBody" aria-live="polite">${empty({ text: hint })}</div>`,
  });
  dialog.querySelector('form')!.onsubmit = (submit) => {
    submit.preventDefault();
    void _teamReportRun();
  };
  onPressBeside(dialog, () => dialog.close());
  document.getElementById('teamReportName')?.focus();
}

/** While names are being suggested, Enter would only close these. */
export function _teamReportKey(press: KeyboardEvent): void {
  if (press.key !== 'Enter') return;
  press.preventDefault();
  void _teamReportRun();
}

export async function _teamReportRun(): Promise<void> {
  const member = needed('teamReportName');
  if (!member) return;
  drawInto('teamReportBody', empty({ text: 'Running…' }));
  const answer = await ask(memberMail, { member });
  if (typed('teamReportName') !== member) return;
  if (!answer.ok) return drawInto('teamReportBody', html`<p class="late">${answer.error || 'Report failed'}</p>`);
  const { accounts, totals } = answer;
  if (!accounts.length) return drawInto('teamReportBody', empty({ text: `No accounts have “${member}” on the team yet.` }));
  const line = ({ companyId, name, sent, received, lastAt }: (typeof accounts)[number]): Html =>
    html`<tr><td><button type="button" class="link" onclick="${call('_teamReportGo', companyId)}">${name}</button></td><td>${figure(sent)}</td><td>${figure(received)}</td><td>${figure(_cfDayOf(lastAt))}</td></tr>`;
  drawInto(
    'teamReportBody',
    html`<table class="team-report"><thead><tr><th>Account</th><th>Sent</th><th>Recv</th><th>Last</th></tr></thead><tbody>${accounts.map(line)}</tbody>
      <tfoot><tr><td>${counted(accounts.length, 'account')}</td><td>${figure(totals.sent)}</td><td>${figure(totals.received)}</td><td></td></tr></tfoot></table>`,
  );
}

export async function _teamReportGo(companyId: string): Promise<void> {
  document.querySelector<HTMLDialogElement>(`dialog#${reportId}`)?.close();
  await on._inboxGoAccount(companyId);
}
