// The people of one's own side who work a record.
import { nameKey } from '#book/contacts/shared/name-key.ts';
import { ownTeam } from '#book/companies/shared/own-team.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { TeamMember } from './routes.ts';

/** Somebody to be added: a name or an address at least. */
export type Member = Omit<TeamMember, 'id' | 'isOwner'>;
export type TeamChange = { op: 'add'; member: Member } | { op: 'remove' | 'owner'; memberId: string } | { op: 'clear-owner' };

/** A record's team, each with an id: those whom an import or older data brought go by their address or name. */
export function teamOf(given: unknown): TeamMember[] {
  return ownTeam(given).map((one: Partial<TeamMember>) => ({
    ...one,
    id: one.id || one.email?.toLowerCase() || nameKey(one.name ?? ''),
  }));
}

/** Answers the record's team as it is after the change. */
export const changeAccountTeam: Route<{ entityType: string; entityId: string } & TeamChange, { ok: true; accountTeam: TeamMember[] }> =
  route('POST', '/api/account-team');

/** Adds somebody to a company's team, by name or as they stand on the roster. */
export const addTeamMember: Route<
  { companyId: string; name: string; role: string; email?: string; orgKey?: string },
  { ok: true; accountTeam: TeamMember[] }
> = route('POST', '/api/team/member');
/** Makes team members of the account managers whom the account's outreach log names. */
export const membersFromLog: Route<{ companyId: string }, { ok: true; members: number }> = route('POST', '/api/team/convert-nam');
/** The names of everyone on any account's team. */
export const teamNames: Route<object, { ok: true; members: string[] }> = route('GET', '/api/team/members');
