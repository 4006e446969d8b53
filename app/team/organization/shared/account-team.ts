// The people of one's own side who work a record.
import { route, type Route } from '#core/shared/route.ts';
import type { TeamMember } from './routes.ts';

/** Somebody to be added: a name or an address at least. */
export type Member = Omit<TeamMember, 'id' | 'isOwner'>;
export type TeamChange = { op: 'add'; member: Member } | { op: 'remove' | 'owner'; memberId: string } | { op: 'clear-owner' };

/** Answers the record's team as it is after the change. */
export const changeAccountTeam: Route<{ entityType: string; entityId: string } & TeamChange, { ok: true; accountTeam: TeamMember[] }> =
  route('POST', '/api/account-team');
