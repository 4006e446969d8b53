/** The people of the user's own side who work the account. */
import { ask } from '#core/page/ask.ts';
import { isTicked, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, checkbox, empty, field, iconButton, row, partHead } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { teamOf, type TeamChange } from '#team/organization/shared/account-team.ts';
import { addToRoster, type TeamMember } from '#team/organization/shared/routes.ts';
import { showAgain } from './place.ts';
import { _ddState } from '../state.ts';
import { must, type DeepDiveSection } from './section.ts';

type Member = Partial<TeamMember>;

function memberRow(member: Member): Html {
  const { name = '', email = '', role, id = email, isOwner = false } = member;
  const title = isOwner ? 'The owner of the account. Press to clear' : 'Make the owner of the account';
  const owner = html`<button type="button" class="dd-star" title="${title}" aria-label="${title}" aria-pressed="${String(isOwner)}" onclick="${call('_ddTeamOwner', id, isOwner)}">${isOwner ? '★' : '☆'}</button>`;
  const remove = iconButton({ label: `Remove ${name || email}`, icon: 'close', small: true, press: call('_ddTeamRemove', id) });
  return row({
    mark: avatar({ name: name || email, size: 28 }),
    title: name || email,
    detail: [role, isOwner && 'Owner', name && email].filter(Boolean).join(' · '),
    actions: html`${owner}${remove}`,
  });
}

function teamHtml(members: readonly Member[]): Html {
  const none = empty({ text: 'Nobody is on this account’s team yet.' });
  return html`${partHead({ title: 'Account team', count: members.length })}${members.length ? members.map(memberRow) : none}`;
}

/** Changes the team, says how it went, and shows it as it is now. True once it is stored. */
function change(what: TeamChange, done: string): Promise<boolean> {
  const { companyId = '' } = _ddState;
  return new Promise((settle) => {
    void on._accountTeamSaveOp('company', companyId, what, (answer) => {
      const ok = answer?.ok === true;
      showToast(ok ? { kind: 'success', title: done } : { kind: 'error', title: answer?.error || 'Failed' });
      if (ok) void showAgain('team');
      settle(ok);
    });
  });
}

export function _ddTeamAdd(): void {
  on._roomMiniModal(
    'Add to the account team',
    html`${field({ label: 'Name', more: { id: 'atName', autofocus: true } })}${field({ label: 'Email', type: 'email', more: { id: 'atEmail' } })}${field({ label: 'Role', more: { id: 'atRole' } })}
      ${checkbox({ label: 'Add to the organization too', more: { id: 'atAddToOrg' } })}`,
    'Add',
    call('_ddTeamAddSave'),
  );
}

const _acctTeamReadInputs = () => ({ name: typed('atName'), email: typed('atEmail'), role: typed('atRole') });

/** Adds who was typed. The form closes once that has worked. */
export async function _ddTeamAddSave(): Promise<void> {
  const member = _acctTeamReadInputs();
  if (!member.name && !member.email) return on._roomCloseMini();
  if (isTicked('atAddToOrg')) void ask(addToRoster, { ...member, secret: on._ownerGetSecret() });
  if (await change({ op: 'add', member }, 'Added to team')) on._roomCloseMini();
}

export async function _ddTeamRemove(memberId: string): Promise<void> {
  if (await on.showConfirm('Remove this teammate from the account team?', [], 'Remove'))
    await change({ op: 'remove', memberId }, 'Removed');
}

/** Makes a member the owner of the account; the one who is that already no more. */
export async function _ddTeamOwner(memberId: string, isOwner: boolean): Promise<void> {
  await (isOwner ? change({ op: 'clear-owner' }, 'Owner cleared') : change({ op: 'owner', memberId }, 'Owner set'));
}

export const team: DeepDiveSection = {
  key: 'team',
  label: 'Account team',
  companiesOnly: true,
  cards: ['account_team'],
  tools: () => [button({ label: '+ Add teammate', small: true, kind: 'line', press: call('_ddTeamAdd') })],
  async load({ type, id }) {
    const { record } = must(await ask(oneRecord, { type: type as TableName, id }));
    const members = teamOf(record['accountTeam']);
    return () => {
      _ddState.items = members as unknown as AnyRecord[];
      return teamHtml(members);
    };
  },
};
