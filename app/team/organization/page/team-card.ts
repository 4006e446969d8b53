// The card of a record on which its team stands; in a shared view, the team of each side.
import { call, event } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, iconButton, pill, row, sectionHead } from '#core/page/kit.ts';
import { registerSection, type CardContext } from '#core/page/sections.ts';
import type { TeamMember as RoomMember } from '#team/sharing/shared/room-view.ts';
import type { SharedRoom } from '#team/sharing/shared/share-routes.ts';
import { teamOf } from '../shared/account-team.ts';
import type { TeamMember } from '../shared/routes.ts';

function person({ name, email, role, phone }: Partial<TeamMember>, actions?: Html): Html {
  return row({
    mark: avatar({ name: name || email || '', size: 28 }),
    title: name || email || 'Teammate',
    detail: [role, name && email, phone].filter(Boolean).join(' · '),
    ...(actions && { actions }),
  });
}

const membersOf = ({ record }: CardContext): TeamMember[] => teamOf(record['accountTeam']);

/** What a member of any team has written for their accounts. */
const report = (): Html =>
  iconButton({ label: 'Team member email report', icon: 'mail', small: true, press: call('_teamReportOpen', event) });

function memberRow(type: string, id: string, member: TeamMember): Html {
  const [memberId, isOwner] = [member.id, member.isOwner === true];
  const title = isOwner ? 'The owner of the account. Press to clear' : 'Make the owner of the account';
  const change = isOwner ? ({ op: 'clear-owner' } as const) : ({ op: 'owner', memberId } as const);
  const owner = button({
    label: isOwner ? '★' : '☆',
    small: true,
    press: call('_accountTeamChange', type, id, change),
    more: { title, 'aria-label': title, 'aria-pressed': String(isOwner) },
  });
  const remove = iconButton({
    label: `Remove ${member.name || member.email || 'teammate'}`,
    icon: 'close',
    small: true,
    press: call('_accountTeamChange', type, id, { op: 'remove', memberId }),
  });
  return person(member, html`${owner}${remove}`);
}

function side(room: SharedRoom, key: 'sender' | 'receiver', isOwn: boolean): Html {
  const members: RoomMember[] = (key === 'sender' ? room.senderTeam : room.receiverTeam) ?? [];
  const add = button({ label: '+ Add', small: true, press: call('_accountTeamAddRoom', room.id, key) });
  const one = (member: RoomMember): Html => {
    if (!member.pending) return person(member);
    const approve = button({
      label: 'Approve',
      kind: 'line',
      small: true,
      press: call('_accountTeamApproveRoom', room.id, key, member.id ?? ''),
    });
    return person(member, room.mine === false ? pill('waits for the owner', 'amber') : approve);
  };
  return html`${sectionHead({ title: isOwn ? 'Your side' : 'Their side', count: members.length, ...(isOwn && { actions: add }) })}
    ${members.length ? members.map(one) : empty({ text: isOwn ? 'Nobody of yours is named yet.' : 'They named nobody yet.' })}`;
}

registerSection({
  type: 'account_team',
  label: 'Account team',
  desc: 'Who works on the account on your side, and who owns it',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 3 },
  fits: ['company', 'opportunity', 'partner'],
  count: (context) => membersOf(context).length,
  headerActions: ({ mode, type, id }) =>
    mode === 'room'
      ? ''
      : html`${report()}${iconButton({ label: 'Add to the account team', icon: 'plus', small: true, press: call('_accountTeamAdd', type, id) })}`,
  renderEntity(context) {
    const members = membersOf(context);
    if (members.length) return html`${members.map((member) => memberRow(context.type, context.id, member))}`;
    return empty({
      text: 'Nobody is on this account’s team yet.',
      action: button({ label: 'Add somebody', small: true, press: call('_accountTeamAdd', context.type, context.id) }),
    });
  },
  renderRoom(context) {
    const { room } = context as unknown as { room: SharedRoom };
    const isOwner = room.mine !== false;
    return html`${side(room, isOwner ? 'sender' : 'receiver', true)}${side(room, isOwner ? 'receiver' : 'sender', false)}`;
  },
});
