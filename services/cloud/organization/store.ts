import { randomInt } from 'node:crypto';
import { manages, type OrgMember, type OrgPolicy } from '#team/organization/shared/organization.ts';
import type { Caller } from '../callers.ts';
import { Refusal, type Cloud } from '../cloud.ts';

export const tables = `
  CREATE TABLE IF NOT EXISTS organizations (
    id TEXT PRIMARY KEY, name TEXT NOT NULL, joinCode TEXT NOT NULL UNIQUE, hub TEXT NOT NULL DEFAULT '',
    keyPrint TEXT NOT NULL DEFAULT '', policy TEXT NOT NULL DEFAULT '{}', teams TEXT NOT NULL DEFAULT '{}');
  CREATE TABLE IF NOT EXISTS organization_members (
    orgId TEXT NOT NULL, installId TEXT NOT NULL, email TEXT NOT NULL, name TEXT NOT NULL, status TEXT NOT NULL DEFAULT 'active',
    admin INTEGER NOT NULL DEFAULT 0, it INTEGER NOT NULL DEFAULT 0, reportsTo TEXT NOT NULL DEFAULT '', dept TEXT NOT NULL DEFAULT '',
    PRIMARY KEY (orgId, installId));
  CREATE INDEX IF NOT EXISTS organization_members_install ON organization_members (installId);
  CREATE TABLE IF NOT EXISTS organization_invites (
    code TEXT PRIMARY KEY, orgId TEXT NOT NULL, email TEXT NOT NULL, label TEXT NOT NULL, it INTEGER NOT NULL,
    status TEXT NOT NULL DEFAULT 'open', expiresAt TEXT NOT NULL, claimedBy TEXT NOT NULL DEFAULT '');
  CREATE TABLE IF NOT EXISTS organization_requests (
    orgId TEXT NOT NULL, installId TEXT NOT NULL, email TEXT NOT NULL, name TEXT NOT NULL, code TEXT NOT NULL, invite TEXT NOT NULL,
    requestedAt TEXT NOT NULL, refused TEXT NOT NULL DEFAULT '', PRIMARY KEY (orgId, installId));
  CREATE TABLE IF NOT EXISTS organization_people (
    orgId TEXT NOT NULL, key TEXT NOT NULL, sharedBy TEXT NOT NULL, person TEXT NOT NULL, PRIMARY KEY (orgId, key));`;

type Teams = Record<string, string[] | '*'>;
export interface OrgRow {
  id: string;
  name: string;
  joinCode: string;
  hub: string;
  keyPrint: string;
  policy: OrgPolicy;
  teams: Teams;
}
export interface MemberRow extends OrgMember {
  installId: string;
}
export interface InviteRow {
  code: string;
  orgId: string;
  email: string;
  label: string;
  it: number;
  status: 'open' | 'pending' | 'claimed';
  expiresAt: string;
  claimedBy: string;
}
export interface RequestRow {
  orgId: string;
  installId: string;
  email: string;
  name: string;
  /** What was entered: an invite's code, or the shared one. */
  code: string;
  /** Empty for a request by the shared code. */
  invite: string;
  requestedAt: string;
  /** The reason, kept until the install asks again. */
  refused: string;
}

export const usualPolicy: OrgPolicy = {
  share: 'own',
  backup: 'exclude',
  hubFields: [],
  joinOpen: false,
  inviteDays: 14,
  requireApproval: false,
};
const letters = 'ABCDEFGHJKMNPQRSTUVWXYZ23456789';

/** A code that is read out and typed: no two of its characters look alike. */
export function newCode(prefix: string): string {
  const part = (): string => Array.from({ length: 4 }, () => letters[randomInt(letters.length)]).join('');
  return `${prefix}-${part()}-${part()}`;
}

export function organizationWith({ db }: Cloud, column: 'id' | 'joinCode', value: string): OrgRow | undefined {
  const row = db.prepare<[string], Record<keyof OrgRow, string>>(`SELECT * FROM organizations WHERE ${column} = ?`).get(value);
  return row && { ...row, policy: { ...usualPolicy, ...JSON.parse(row.policy) }, teams: JSON.parse(row.teams) };
}

export function keepOrganization({ db }: Cloud, { id, name, joinCode, hub, keyPrint, policy, teams }: OrgRow): void {
  db.prepare('INSERT OR REPLACE INTO organizations (id, name, joinCode, hub, keyPrint, policy, teams) VALUES (?, ?, ?, ?, ?, ?, ?)').run(
    id,
    name,
    joinCode,
    hub,
    keyPrint,
    JSON.stringify(policy),
    JSON.stringify(teams),
  );
}

export function membersOf({ db }: Cloud, orgId: string): MemberRow[] {
  const rows = db
    .prepare<[string], MemberRow & { formerly: string }>(
      `SELECT *, (SELECT json_group_array(was) FROM transport_moved AS moved
        WHERE moved.email = members.email AND moved.installId = members.installId) AS formerly
      FROM organization_members AS members WHERE orgId = ? ORDER BY rowid`,
    )
    .all(orgId);
  return rows.map(({ installId, name, email, status, admin, it, reportsTo, dept, formerly }) => {
    const member = { installId, name, email, status, admin: Boolean(admin), it: Boolean(it), reportsTo, dept };
    return formerly === '[]' ? member : { ...member, was: JSON.parse(formerly) as string[] };
  });
}

/** Whether two computers are one person's, though only one of them may have a new address yet. */
export function isSamePerson(one: MemberRow, other: MemberRow): boolean {
  const own = [one.email, ...(one.was ?? [])];
  return [other.email, ...(other.was ?? [])].some((address) => own.includes(address));
}

/** Whoever works at two computers has one place in the organization. */
export function computersOf(members: readonly MemberRow[], person: MemberRow): string[] {
  return members.filter((member) => isSamePerson(member, person)).map(({ installId }) => installId);
}
export function withAllComputers(members: readonly MemberRow[], installs: readonly string[]): string[] {
  const people = members.filter(({ installId }) => installs.includes(installId));
  return [...new Set(people.flatMap((person) => computersOf(members, person)))];
}

export interface Standing {
  org: OrgRow;
  members: MemberRow[];
  /** The caller's own row; none for an install that never joined. */
  self?: MemberRow;
}

/** Install ids are no secret, so the address that was verified must be the member's as well. */
export function standingOf(cloud: Cloud, orgId: string, { email, installId }: Caller): Standing {
  const org = organizationWith(cloud, 'id', orgId);
  if (!org) throw new Refusal(404, 'There is no such organization.');
  const members = membersOf(cloud, orgId);
  const self = members.find((member) => member.installId === installId);
  if (self && self.email !== email)
    throw new Refusal(
      403,
      'This computer joined the organization with another address. Verify that address again, or ask for a new invite.',
    );
  return { org, members, self };
}

export type Active = Standing & { self: MemberRow };

/** Refuses everyone but an active member, with `notMember` in the answer. */
export function activeMember(cloud: Cloud, orgId: string, caller: Caller): Active {
  const standing = standingOf(cloud, orgId, caller);
  const { org, members, self } = standing;
  if (self?.status !== 'active') throw new Refusal(403, 'This computer is not an active member of the organization.', { notMember: true });
  return { org, members, self };
}

export function administrator(cloud: Cloud, orgId: string, caller: Caller): Active {
  const standing = activeMember(cloud, orgId, caller);
  if (!manages(standing.self)) throw new Refusal(403, 'Only an administrator of your organization can do that.');
  return standing;
}

export function hubOrAdministrator(cloud: Cloud, orgId: string, caller: Caller): Active {
  const standing = activeMember(cloud, orgId, caller);
  if (!manages(standing.self) && standing.org.hub !== standing.self.installId)
    throw new Refusal(403, 'Only an administrator or the hub of your organization can change that.');
  return standing;
}

/** What the teams editor set, with everyone who reports to a manager. A manager leads them from each of their computers, and at each of theirs. */
export function teamsOf({ org, members }: Standing): Teams {
  const teams: Teams = Object.fromEntries(
    Object.entries(org.teams).map(([manager, team]) => [manager, team === '*' ? team : withAllComputers(members, team)]),
  );
  for (const { installId, reportsTo } of members) {
    const team = teams[reportsTo] ?? [];
    if (reportsTo && team !== '*' && !team.includes(installId)) teams[reportsTo] = [...team, installId];
  }
  const leads = members.filter(({ installId }) => teams[installId]);
  for (const member of members) {
    const team = teams[member.installId] ?? teams[leads.find((lead) => isSamePerson(lead, member))?.installId ?? ''];
    if (team && member.status === 'active') teams[member.installId] = team;
  }
  return teams;
}

/** Who gets a new computer keeps their part in the organization, and whoever reports to them. */
export function succeed(cloud: Cloud, org: OrgRow, from: MemberRow, to: MemberRow): void {
  const next = (id: string): string => (id === from.installId ? to.installId : id);
  const teams = Object.entries(org.teams).map(([manager, team]) => [next(manager), team === '*' ? team : [...new Set(team.map(next))]]);
  keepOrganization(cloud, { ...org, teams: Object.fromEntries(teams) });
  const lines = { orgId: org.id, from: from.installId, to: to.installId };
  cloud.db.prepare('UPDATE organization_members SET reportsTo = @to WHERE orgId = @orgId AND reportsTo = @from').run(lines);
  cloud.db
    .prepare(
      'UPDATE organization_members SET admin = @admin, it = @it, reportsTo = @reportsTo, dept = @dept WHERE orgId = @orgId AND installId = @to',
    )
    .run({
      ...lines,
      admin: Number(to.admin || from.admin),
      it: Number(to.it || from.it),
      reportsTo: to.reportsTo || from.reportsTo,
      dept: to.dept || from.dept,
    });
}
