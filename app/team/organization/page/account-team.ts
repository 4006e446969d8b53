// Changes to the team of a record, and to the two teams of a shared account.
import { ask } from '#core/page/ask.ts';
import { drawInto, isTicked, setValue, show, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { checkbox, field, type MenuEntry, openMenu } from '#core/page/kit.ts';
import type { Call } from '#core/page/html.ts';
import type { Refused } from '#core/shared/route.ts';
import { changeTeam, type TeamChange as RoomTeamChange } from '#team/sharing/shared/share-routes.ts';
import { changeAccountTeam, type Member, type TeamChange } from '../shared/account-team.ts';
import { addToRoster, orgRoster, type RosterPerson, type TeamMember } from '../shared/routes.ts';

type Saved = { ok: true; accountTeam: TeamMember[] } | Refused | null;

/** Changes the team of a record; `after` is given the answer, or nothing when there was none. */
export async function _accountTeamSaveOp(
  entityType: string,
  entityId: string,
  change: TeamChange,
  after?: (answer: Saved) => unknown,
): Promise<void> {
  const answer = await ask(changeAccountTeam, { entityType, entityId, ...change }).catch(() => null);
  after?.(answer);
}

const inputs = { name: 'acctTeamName', email: 'acctTeamEmail', role: 'acctTeamRole' } as const;

function openForm(save: Call): void {
  on._roomMiniModal(
    'Add to the account team',
    html`<div id="acctTeamOrg" hidden></div>${field({ label: 'Name', more: { id: inputs.name, autofocus: true } })}
      ${field({ label: 'Email', type: 'email', more: { id: inputs.email } })}${field({ label: 'Role', more: { id: inputs.role } })}
      ${checkbox({ label: 'Add to the organization too', more: { id: 'acctTeamToOrg' } })}`,
    'Add',
    save,
  );
  void _acctTeamLoadOrg();
}
export const _accountTeamAdd = (entityType: string, entityId: string): void => openForm(call('_accountTeamAddSave', entityType, entityId));
export const _accountTeamAddRoom = (roomId: string, side: RoomTeamChange['side']): void =>
  openForm(call('_accountTeamAddSaveRoom', roomId, side));

function chipOf({ name, email, role, hasInstance }: RosterPerson): Html {
  const data = { 'data-name': name, 'data-email': email, 'data-role': role };
  return html`<button${attributes({ type: 'button', class: 'chip', title: email, onclick: call('_acctTeamPick', element), ...data })}>${name || email || '?'}${!hasInstance && html`<span class="muted"> · no app</span>`}</button>`;
}

/** Offers the people of the organization; a failed read leaves the place as it was. */
export async function _acctTeamLoadOrg(): Promise<void> {
  const answer = await ask(orgRoster, {});
  if (!answer.ok) return;
  drawInto('acctTeamOrg', html`${answer.people.map(chipOf)}`);
  show('acctTeamOrg', answer.people.length > 0);
}

export function _acctTeamPick({ dataset }: HTMLElement): void {
  for (const key of ['name', 'email', 'role'] as const) setValue(inputs[key], dataset[key] ?? '');
}

let isAdding = false;

/** Adds who was typed. The form closes once that has worked; they go onto the roster then, where that is ticked. */
async function addTyped(add: (member: Member) => Promise<{ ok: true } | Refused>): Promise<void> {
  const member = { name: typed(inputs.name), email: typed(inputs.email), role: typed(inputs.role) };
  if (!member.name && !member.email) return on._roomCloseMini();
  if (isAdding) return;
  isAdding = true;
  const answer = await add(member).finally(() => (isAdding = false));
  if (!answer.ok) return void on.showToast({ kind: 'error', title: answer.error || 'Could not add to the team' });
  const toRoster = isTicked('acctTeamToOrg');
  on._roomCloseMini();
  const added = toRoster && (await ask(addToRoster, { ...member, secret: on._ownerGetSecret() }));
  if (added && !added.ok) on.showToast({ kind: 'error', title: 'Not added to the organization', msg: added.error });
}

export function _accountTeamAddSave(entityType: string, entityId: string): Promise<void> {
  return addTyped(async (member) => {
    const answer = await ask(changeAccountTeam, { entityType, entityId, op: 'add', member });
    if (answer.ok) void on._entityDetailRefresh();
    return answer;
  });
}

/** Removes somebody, or marks them as the account's owner. */
export async function _accountTeamChange(entityType: string, entityId: string, change: TeamChange): Promise<void> {
  await _accountTeamSaveOp(entityType, entityId, change, (answer) => {
    if (answer?.ok) return on._entityDetailRefresh();
    return on.showToast({ kind: 'error', title: answer?.error || 'Could not change the team' });
  });
}

/** What can be done with somebody on an account's team, where only their name stands. */
export function _accountTeamMenu(
  anchor: Element,
  entityType: string,
  entityId: string,
  { name, memberId, isOwner }: { name: string; memberId: string; isOwner: boolean },
): void {
  const change = (wanted: TeamChange) => (): void => void _accountTeamChange(entityType, entityId, wanted);
  const own: MenuEntry = isOwner
    ? { label: 'Clear as the owner', icon: 'star', run: change({ op: 'clear-owner' }) }
    : { label: 'Make the owner', icon: 'star', run: change({ op: 'owner', memberId }) };
  openMenu(anchor, [own, { label: 'Remove from the team', icon: 'close', run: change({ op: 'remove', memberId }) }], name);
}

/** The shared account is drawn anew whatever the answer, so that a refused change never stays on the screen. */
export async function _roomTeamSaveOp(
  roomId: string,
  side: RoomTeamChange['side'],
  change: Omit<RoomTeamChange, 'roomId' | 'side'>,
): Promise<{ ok: true } | Refused> {
  const answer = await ask(changeTeam, { roomId, side, ...change }).catch((error: unknown): Refused => {
    return { ok: false, error: error instanceof Error ? error.message : 'Request failed' };
  });
  await on.loadSharedRoom(roomId);
  return answer;
}

export function _accountTeamAddSaveRoom(roomId: string, side: RoomTeamChange['side']): Promise<void> {
  return addTyped((member) => _roomTeamSaveOp(roomId, side, { op: 'add', member }));
}

export async function _accountTeamApproveRoom(roomId: string, side: RoomTeamChange['side'], memberId: string): Promise<void> {
  const answer = await _roomTeamSaveOp(roomId, side, { op: 'approve', memberId });
  if (answer.ok) on.showToast({ kind: 'success', title: 'Access granted', msg: 'They now see this shared account.' });
  else on.showToast({ kind: 'error', title: answer.error || 'Could not grant access' });
}
