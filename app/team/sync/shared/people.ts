// Colleagues as people know them, whichever computers they use.
import type { Member } from './routes.ts';

/** Two people of one name are told apart by their addresses. */
export function _rsMemberLabel(members: readonly Pick<Member, 'installId' | 'name' | 'email'>[], installId: string): string {
  const member = members.find((each) => each.installId === installId);
  if (!member) return `${installId.slice(0, 13)}…`;
  const { name, email } = member;
  const label = name || email || installId;
  // Another computer of theirs is no namesake.
  const hasNamesake = members.some((other) => other.email !== email && other.name.toLowerCase() === name.toLowerCase());
  return hasNamesake && email && email !== label ? `${label} (${email})` : label;
}

/** Each person once, with all of their computers. */
export function peopleOf(members: readonly Member[]): { label: string; installs: string[] }[] {
  const people = Map.groupBy(members, ({ email, installId }) => email || installId);
  return Array.from(people.values(), (computers) => {
    const installs = computers.map(({ installId }) => installId);
    return { label: _rsMemberLabel(members, installs[0]!), installs };
  });
}
