// Colleagues as people know them, whichever computers they use.
import type { Member } from './routes.ts';

type Called = Pick<Member, 'name' | 'email'>;

/** Another computer of theirs is no namesake. */
export const hasNamesake = (members: readonly Called[], { name, email }: Called): boolean =>
  members.some((other) => other.email !== email && other.name.toLowerCase() === name.toLowerCase());

/** Two people of one name are told apart by their addresses. */
export const nameAmong = (members: readonly Called[], { name, email }: Called): string =>
  name && email && hasNamesake(members, { name, email }) ? `${name} (${email})` : name;

export function _rsMemberLabel(members: readonly Pick<Member, 'installId' | 'name' | 'email'>[], installId: string): string {
  const member = members.find((each) => each.installId === installId);
  return member ? nameAmong(members, member) || member.email || installId : `${installId.slice(0, 13)}…`;
}

/** Each person once, with all of their computers. */
export function peopleOf(members: readonly Pick<Member, 'installId' | 'name' | 'email'>[]): { label: string; installs: string[] }[] {
  const people = Map.groupBy(members, ({ email, installId }) => email || installId);
  return Array.from(people.values(), (computers) => {
    const installs = computers.map(({ installId }) => installId);
    return { label: _rsMemberLabel(members, installs[0]!), installs };
  });
}
