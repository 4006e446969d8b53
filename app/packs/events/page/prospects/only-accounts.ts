import { counted } from '#core/shared/counted.ts';
import type { ListMembers } from '#book/lists/shared/member-routes.ts';

/** Why a list brings nobody to an event, and what does; empty where it has people. */
export function onlyAccounts({ members, wanted, others, othersByView }: Omit<ListMembers, 'events'>): string {
  if (members.length || wanted.length || !(others + othersByView)) return '';
  const held = counted(others + othersByView, 'other record');
  return `No people are on it, only ${held}. Name its accounts under “Companies attending” on the event, and add their contacts there.`;
}
