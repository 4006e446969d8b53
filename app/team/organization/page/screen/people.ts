// Everyone in the organization, with who reports to whom; and the teammates that were added by hand.
import { ask } from '#core/page/ask.ts';
import { drawInto, setValue, typed } from '#core/page/form-lines.ts';
import { call, element, event, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, card, empty, field, iconButton, pill, row, select, tryAgain, waitingRows } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { showConfirm } from '#core/page/questions.ts';
import { expandTeam } from '#team/sync/shared/teams.ts';
import { changeAccountTeam } from '../../shared/account-team.ts';
import { manages } from '../../shared/organization.ts';
import * as routes from '../../shared/routes.ts';
import { _orgAdminData, _orgRosterPeople, _orgKeep } from './state.ts';

/** Each row offers everybody else as a manager. */
const atOnce = 14;
const nobody = { value: '', label: 'reports to nobody' };
const nameOf = ({ name, email }: routes.RosterPerson): string => name || email || '?';

interface Viewer {
  paired: boolean;
  isAdmin: boolean;
  /** The installs whose line runs up to the viewer; nothing for who leads nobody. */
  team: ReadonlySet<string> | '*' | undefined;
}

function viewerOf(): Viewer {
  const { paired = false, selfInstallId: self = '', org } = _orgAdminData ?? {};
  const member = org?.members[self];
  return { paired, isAdmin: member ? manages(member) : false, team: org && expandTeam(org.teams, self) };
}
const leads = ({ team }: Viewer, install: string): boolean => team === '*' || Boolean(team?.has(install));

export function mayLead(viewer: Viewer, { installId, isSelf, reportsTo }: routes.RosterPerson): boolean {
  if (viewer.isAdmin) return true;
  return !isSelf && (leads(viewer, installId) || (!reportsTo && Boolean(viewer.team)));
}

function lineOf(person: routes.RosterPerson, people: readonly routes.RosterPerson[], viewer: Viewer): Html | '' {
  const { installId, reportsTo } = person;
  if (!installId || !viewer.paired) return '';
  if (!mayLead(viewer, person)) {
    const manager = people.find((one) => one.installId === reportsTo);
    return (
      reportsTo && html`<span class="muted" title="Set by an org admin or their manager">reports to ${manager?.name || reportsTo}</span>`
    );
  }
  const managers = people.filter((one) => {
    return one.installId && one.installId !== installId && (viewer.isAdmin || one.isSelf || leads(viewer, one.installId));
  });
  return select({
    label: `Who ${nameOf(person)} reports to`,
    bare: true,
    value: reportsTo,
    choices: [nobody, ...managers.map((one) => ({ value: one.installId, label: `reports to ${nameOf(one)}` }))],
    change: call('_orgSetReportsTo', installId, value, element),
    more: { title: 'Who this person reports to — their manager sees everything they share, and lines roll up' },
  });
}

/** "Sales", "sales" and "Sales " are one department. */
export function departments(people: readonly { dept: string }[]): string[] {
  const known = new Map<string, string>();
  for (const dept of people.map((one) => one.dept.trim()).filter(Boolean))
    if (!known.has(dept.toLowerCase())) known.set(dept.toLowerCase(), dept);
  return [...known.values()];
}

function personRow(person: routes.RosterPerson, people: readonly routes.RosterPerson[], viewer: Viewer): Html {
  const { key, name, email, role, dept, hasInstance, isSelf, source, installId } = person;
  const remove = hasInstance
    ? viewer.isAdmin && !isSelf && button({ label: 'Remove…', small: true, press: call('_orgAdminRemoveMember', installId, name) })
    : iconButton({ label: 'Remove from organization', icon: 'close', small: true, press: call('_orgRosterRemoveAny', key, source) });
  const mayName = !hasInstance || isSelf || viewer.isAdmin || leads(viewer, installId);
  const department = !mayName
    ? dept && html`<span class="muted">${dept}</span>`
    : field({
        label: `Department of ${nameOf(person)}`,
        bare: true,
        value: dept,
        change: call('_orgSetDept', key, value),
        more: { list: 'orgDeptList', placeholder: 'Department', 'data-dept': key },
      });
  return row({
    mark: avatar({ name: nameOf(person), size: 28 }),
    title: html`<span class="cut">${nameOf(person)}</span> ${isSelf && pill('you', 'muted')} ${hasInstance ? pill('app', 'green') : pill('no app', 'muted')}`,
    detail: [role, name && email].filter(Boolean).join(' · '),
    actions: html`<span class="org-line">${lineOf(person, people, viewer)}${source !== 'team' && department}<span class="${viewer.isAdmin && 'org-end'}">${remove}</span></span>`,
  });
}

/** The department that is being typed, if any. */
const typing = (): HTMLInputElement | null => document.querySelector('#orgRosterMount input:focus');

export async function _orgRenderTeam(): Promise<void> {
  const answer = await ask(routes.orgRoster, {});
  if (answer.ok) _orgKeep.people(answer.people);
  const input = typing();
  // It is drawn again once that is saved.
  if (input && input.value !== input.defaultValue) return;
  const people = _orgRosterPeople;
  const none =
    answer.ok && answer.orgId
      ? 'No one here yet. Add teammates below — they do not need the app.'
      : 'Join an organization (or use a business email) to build a shared team list.';
  const viewer = viewerOf();
  const body = people.length
    ? lateRows(people, (one) => personRow(one, people, viewer), atOnce)
    : empty(answer.ok ? { text: none } : { text: answer.error, action: tryAgain(call('_orgRenderTeam')), alert: true });
  drawInto(
    'orgRosterMount',
    html`${body}<datalist id="orgDeptList">${departments(people).map((dept) => html`<option value="${dept}"></option>`)}</datalist>`,
  );
}
/** The roster and the people with their lines are one list. */
export const _renderOrgRoster = (): Promise<void> => _orgRenderTeam();

export function rosterCard(): Html {
  const inputs = [
    field({ label: 'Name', more: { id: 'orgRosterName' } }),
    field({ label: 'Email', type: 'email', more: { id: 'orgRosterEmail' } }),
    field({ label: 'Role', more: { id: 'orgRosterRole' } }),
  ];
  return card({
    title: 'Team roster',
    actions: button({ label: 'Email report', small: true, press: call('_teamReportOpen', event) }),
    body: html`<div id="orgRosterMount">${waitingRows({ title: 'Asking your organization…', rows: 3 })}</div>
      <details class="org-add" data-enter><summary>Add somebody without the app</summary>${inputs}
        <div class="acts">${button({ label: 'Add', kind: 'line', press: call('_orgRosterAdd') })}</div></details>`,
  });
}

const secret = (): string => on._ownerGetSecret();

let isAdding = false;

export async function _orgRosterAdd(): Promise<void> {
  const person = { name: typed('orgRosterName'), email: typed('orgRosterEmail'), role: typed('orgRosterRole') };
  if (isAdding || (!person.name && !person.email)) return;
  isAdding = true;
  const answer = await ask(routes.addToRoster, { ...person, secret: secret() }).finally(() => (isAdding = false));
  if (!answer.ok) return void on.showToast({ kind: 'error', title: answer.error || 'Could not add' });
  for (const id of ['orgRosterName', 'orgRosterEmail', 'orgRosterRole']) setValue(id, '');
  await _orgRenderTeam();
  on.showToast({ kind: 'success', title: 'Added to your organization' });
}

export async function _orgRosterRemove(key: string): Promise<void> {
  const answer = await ask(routes.removeFromRoster, { key, secret: secret() });
  await _orgRenderTeam();
  on.showToast(answer.ok ? { kind: 'success', title: 'Removed' } : { kind: 'error', title: 'Not removed', msg: answer.error });
}

export async function _orgRosterRemoveAny(key: string, source: string): Promise<void> {
  if (!(await showConfirm('Remove this teammate from your organization?', [], 'Remove'))) return;
  if (source !== 'team') return _orgRosterRemove(key);
  const answer = await ask(changeAccountTeam, { entityType: 'org', entityId: 'org_main', op: 'remove', memberId: key });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Not removed', msg: answer.error });
  const read = await ask(routes.orgRecord, {});
  if (read.ok) _orgKeep.record(read.org);
  on._orgRender();
  await _orgRenderTeam();
}

export async function _orgSetReportsTo(installId: string, managerInstallId: string, list?: HTMLSelectElement): Promise<void> {
  if (list) list.disabled = true;
  const answer = await ask(routes.reportsTo, { installId, managerInstallId });
  const msg = managerInstallId ? 'Their manager now sees everything they share.' : 'They report to nobody now.';
  if (answer.ok) on.showToast({ kind: 'success', title: 'Reporting line saved', msg });
  else on.showToast({ kind: 'error', title: 'Reporting line', msg: answer.error || 'could not save' });
  // Who leads whom has changed, and with it what the viewer may set.
  const view = await ask(routes.orgAdmin, {});
  if (view.ok) _orgKeep.admin(view);
  await _orgRenderTeam();
}

export async function _orgSetDept(key: string, dept: string): Promise<void> {
  const answer = await ask(routes.setDept, { key, dept });
  if (!answer.ok) on.showToast({ kind: 'error', title: 'Department not saved', msg: answer.error });
  // Who goes from one to the next keeps their place. The field shows what holds now, also after Enter, when it still has the focus.
  const input = document.querySelector<HTMLInputElement>(`#orgRosterMount [data-dept="${CSS.escape(key)}"]`);
  if (input?.value === dept) {
    if (answer.ok) input.defaultValue = dept;
    else input.value = input.defaultValue;
  }
  if (!typing()) await _orgRenderTeam();
}
