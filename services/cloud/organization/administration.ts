// What members see of their organization, and what its administrators decide.
import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
import { manages, type Organization, type OrgPerson, type OrgPolicy, type OrgStanding } from '#team/organization/shared/organization.ts';
import { expandTeam } from '#team/sync/shared/teams.ts';
import type { Caller } from '../callers.ts';
import { forInstalls, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { forgetBundle } from '../transport/devices.ts';
import { devicesOf } from './devices.ts';
import { admit, code, dropRequest, inviteWith, orgId, requestOf, spend, text, whole } from './joining.ts';
import { deactivated, released } from './leaving.ts';
import { forgetErased, heirsOf } from './lost.ts';
import { rulesOf } from './sign-in.ts';
import { checkRekey, sentVault } from './vault.ts';
import {
  activeMember,
  administrator,
  computersOf,
  hubOrAdministrator,
  isSamePerson,
  keepOrganization,
  newCode,
  standingOf,
  teamsOf,
  withAllComputers,
  type Active,
  type InviteRow,
  type MemberRow,
  type RequestRow,
} from './store.ts';

const path = cloudPaths.organizationUrl;
const dayMs = 86_400_000;
const installId = z.string().min(1).max(100);

function byKey<Row, Value>(rows: Row[], entry: (row: Row) => readonly [string, Value]): Record<string, Value> {
  return Object.fromEntries(rows.map(entry));
}

/** Codes, and who asks to come in, are for those who decide on them. */
function doorsOf(cloud: Cloud, { org, self }: Active): Pick<Organization, 'invites' | 'pending' | 'joinCode' | 'seen'> {
  if (!manages(self)) return { invites: {}, pending: {}, joinCode: '' };
  const { db } = cloud;
  const invites = db.prepare<[string], InviteRow>('SELECT * FROM organization_invites WHERE orgId = ? ORDER BY rowid').all(org.id);
  const requests = db.prepare<[string], RequestRow>(`SELECT * FROM organization_requests WHERE orgId = ? AND refused = ''`).all(org.id);
  return {
    joinCode: org.joinCode,
    seen: byKey([...devicesOf(cloud, org.id)], ([id, { at }]) => [id, at]),
    invites: byKey(invites, ({ code, email, label, it, status, expiresAt, claimedBy }) => {
      return [code, { email, label, it: Boolean(it), status, expiresAt, claimedBy }];
    }),
    pending: byKey(requests, ({ installId, name, email, invite, requestedAt }) => {
      return [installId, { name, email, via: invite ? 'invite' : 'code', invite, requestedAt }];
    }),
  };
}

function get(sent: { orgId: string; name: string }, cloud: Cloud, caller: Caller): object {
  const standing = standingOf(cloud, sent.orgId, caller);
  const { org, members, self } = standing;
  if (self?.status !== 'active') return { ok: true, notMember: true } satisfies OrgStanding & { ok: true };
  if (sent.name && sent.name !== self.name) {
    cloud.db.prepare('UPDATE organization_members SET name = ? WHERE orgId = ? AND installId = ?').run(sent.name, org.id, self.installId);
    self.name = sent.name;
  }
  const people = cloud.db
    .prepare<[string], { key: string; person: string }>('SELECT key, person FROM organization_people WHERE orgId = ? ORDER BY rowid')
    .all(org.id);
  const teams = teamsOf(standing);
  const managerOf = (member: string): string =>
    Object.keys(teams).find((manager) => manager !== member && teams[manager]?.includes(member)) ?? '';
  const heirs = heirsOf(cloud, org.id);
  const whole: Organization = {
    name: org.name,
    members: byKey(members, ({ installId: id, ...member }) => {
      const replacedBy = heirs.get(id);
      return [id, { ...member, reportsTo: member.reportsTo || managerOf(id), ...(replacedBy && { replacedBy }) }];
    }),
    teams,
    hub: org.hub,
    policy: org.policy,
    people: byKey(people, ({ key, person }) => [key, JSON.parse(person) as OrgPerson]),
    ...doorsOf(cloud, { org, members, self }),
  };
  return { ok: true, isAdmin: self.admin, isIt: self.it, org: whole } satisfies OrgStanding & { ok: true };
}

function setMemberStatus(
  sent: { orgId: string; memberInstallId: string; status: 'active' | 'inactive' },
  cloud: Cloud,
  caller: Caller,
): object {
  const standing = administrator(cloud, sent.orgId, caller);
  const { org, self, members } = standing;
  if (sent.memberInstallId === self.installId)
    throw new Refusal(409, 'You can’t change your own membership. Leave the organization instead.');
  const member = memberNamed(members, sent.memberInstallId);
  cloud.db
    .prepare('UPDATE organization_members SET status = ? WHERE orgId = ? AND installId = ?')
    .run(sent.status, org.id, sent.memberInstallId);
  if (sent.status === 'active') {
    released(cloud, org.id, sent.memberInstallId);
    forgetErased(cloud, org.id, sent.memberInstallId);
  } else {
    deactivated(cloud, standing, sent.memberInstallId, rulesOf(cloud, org.id).security.offboard ?? 'release');
    forgetBundle(cloud, member);
    cloud.leftOrganization({ orgId: org.id, email: member.email });
  }
  if (sent.status === 'inactive' && org.hub === sent.memberInstallId) keepOrganization(cloud, { ...org, hub: '' });
  return { ok: true };
}

function setMemberIt(sent: { orgId: string; memberInstallId: string; it: boolean }, cloud: Cloud, caller: Caller): object {
  const { org, self, members } = administrator(cloud, sent.orgId, caller);
  const { installId } = memberNamed(members, sent.memberInstallId);
  if (installId === self.installId) throw new Refusal(409, 'You can’t change your own part. Ask another administrator.');
  if (sent.it && org.hub === installId)
    throw new Refusal(409, 'That computer is the hub of your organization. Make another one the hub first.');
  cloud.db.prepare('UPDATE organization_members SET it = ? WHERE orgId = ? AND installId = ?').run(Number(sent.it), org.id, installId);
  return { ok: true };
}

type PolicyChange = { orgId: string; vaultRekey?: boolean | undefined } & { [Key in keyof OrgPolicy]?: OrgPolicy[Key] | undefined };

/** The hub may set what it gathers by; who may come in is for administrators alone. */
function setPolicy({ orgId: id, vaultRekey, ...change }: PolicyChange, cloud: Cloud, caller: Caller): object {
  const isDoor = ['joinOpen', 'inviteDays', 'requireApproval'].some((key) => key in change);
  const { org } = (isDoor ? administrator : hubOrAdministrator)(cloud, id, caller);
  if (change.vault) checkRekey(cloud, org, change.vault, vaultRekey === true);
  const policy = { ...org.policy, ...change } as OrgPolicy;
  keepOrganization(cloud, { ...org, policy });
  return { ok: true, policy };
}

function claimHub(sent: { orgId: string }, cloud: Cloud, caller: Caller): object {
  const { org, self } = administrator(cloud, sent.orgId, caller);
  if (self.it) throw new Refusal(409, 'An IT administrator’s computer takes no part in sharing, so it can’t be the hub.');
  keepOrganization(cloud, { ...org, hub: self.installId });
  return { ok: true };
}

function rename(sent: { orgId: string; organization: string }, cloud: Cloud, caller: Caller): object {
  const { org } = administrator(cloud, sent.orgId, caller);
  keepOrganization(cloud, { ...org, name: sent.organization });
  return { ok: true };
}

/** Two administrators who make a key at the same time must not end with two. */
function claimKey(sent: { orgId: string; keyPrint: string }, cloud: Cloud, caller: Caller): object {
  const { org } = administrator(cloud, sent.orgId, caller);
  if (org.keyPrint && org.keyPrint !== sent.keyPrint)
    throw new Refusal(409, `${org.name} has its key on another computer. Ask its holder for a team invite or the pairing string.`);
  keepOrganization(cloud, { ...org, keyPrint: sent.keyPrint });
  return { ok: true, orgName: org.name };
}

function invite(
  sent: { orgId: string; forEmail: string; label: string; it: boolean; count: number },
  cloud: Cloud,
  caller: Caller,
): object {
  const { org } = administrator(cloud, sent.orgId, caller);
  const expiresAt = new Date(cloud.now() + org.policy.inviteDays * dayMs).toISOString();
  const keep = cloud.db.prepare(
    'INSERT INTO organization_invites (code, orgId, email, label, it, expiresAt) VALUES (@code, @orgId, @forEmail, @label, @it, @expiresAt)',
  );
  const codes = Array.from({ length: sent.count }, () => newCode('ZI'));
  for (const made of codes) keep.run({ ...sent, code: made, orgId: org.id, it: Number(sent.it), expiresAt });
  return { ok: true, codes };
}

function refuseRequest({ db }: Cloud, request: RequestRow, reason: string): void {
  db.prepare('UPDATE organization_requests SET refused = ? WHERE orgId = ? AND installId = ?').run(
    reason,
    request.orgId,
    request.installId,
  );
}

function revokeInvite(sent: { orgId: string; code: string }, cloud: Cloud, caller: Caller): object {
  const { org } = administrator(cloud, sent.orgId, caller);
  const found = inviteWith(cloud, sent.code);
  if (found?.orgId !== org.id) throw new Refusal(404, 'That invite is gone already.');
  cloud.db.prepare('DELETE FROM organization_invites WHERE code = ?').run(found.code);
  const waiting = cloud.db.prepare<[string], RequestRow>('SELECT * FROM organization_requests WHERE invite = ?').all(found.code);
  for (const request of waiting) refuseRequest(cloud, request, `${org.name} has withdrawn your invite.`);
  return { ok: true };
}

function decide(sent: { orgId: string; memberInstallId: string; approve: boolean }, cloud: Cloud, caller: Caller): object {
  const { org } = administrator(cloud, sent.orgId, caller);
  const request = requestOf(cloud, org.id, sent.memberInstallId);
  if (!request || request.refused) throw new Refusal(404, 'That request is gone already.');
  const invited = inviteWith(cloud, request.invite);
  if (sent.approve) {
    admit(cloud, org, request, invited?.it ? 'it' : '');
    if (invited) spend(cloud, invited.code, request.installId);
    dropRequest(cloud, request);
  } else {
    refuseRequest(cloud, request, `An administrator of ${org.name} did not approve your request.`);
    if (invited) cloud.db.prepare(`UPDATE organization_invites SET status = 'open' WHERE code = ?`).run(invited.code);
  }
  return { ok: true };
}

function rotateCode(sent: { orgId: string }, cloud: Cloud, caller: Caller): object {
  const { org } = administrator(cloud, sent.orgId, caller);
  const joinCode = newCode('ZV');
  keepOrganization(cloud, { ...org, joinCode });
  return { ok: true, joinCode };
}

const memberNamed = (members: MemberRow[], id: string): MemberRow => {
  const member = members.find(({ installId: own }) => own === id);
  if (!member) throw new Refusal(404, 'That person is not in your organization any more.');
  return member;
};

function setTeam(sent: { orgId: string; managerInstallId: string; of: '*' | string[] | null }, cloud: Cloud, caller: Caller): object {
  const { org, members } = hubOrAdministrator(cloud, sent.orgId, caller);
  const manager = memberNamed(members, sent.managerInstallId);
  const own = computersOf(members, manager);
  const team = sent.of === '*' ? sent.of : withAllComputers(members, sent.of ?? []).filter((id) => !own.includes(id));
  const others = Object.fromEntries(Object.entries(org.teams).filter(([id]) => !own.includes(id)));
  keepOrganization(cloud, { ...org, teams: team.length ? { ...others, [manager.installId]: team } : others });
  if (team !== '*') {
    const leave = cloud.db.prepare(`UPDATE organization_members SET reportsTo = '' WHERE orgId = ? AND installId = ?`);
    for (const { installId: id, reportsTo } of members) if (own.includes(reportsTo) && !team.includes(id)) leave.run(org.id, id);
  }
  return { ok: true, of: team.length ? team : null };
}

/** An administrator may, and a manager for people of their own team or of none, who then stay within it. */
function mayLead(standing: Active, person: MemberRow, manager: string): boolean {
  const { self, members } = standing;
  if (manages(self)) return true;
  const mine = computersOf(members, self);
  const teams = teamsOf(standing);
  const own = expandTeam(teams, self.installId);
  const isOwn = (id: string): boolean => !mine.includes(id) && (own === '*' || Boolean(own?.has(id)));
  const leads = Object.values(teams).some((team) => team !== '*' && team.includes(person.installId));
  const mayTake = Boolean(own) && !mine.includes(person.installId) && (isOwn(person.installId) || !leads);
  return mayTake && (!manager || mine.includes(manager) || isOwn(manager));
}

function setReportsTo(sent: { orgId: string; memberInstallId: string; managerInstallId: string }, cloud: Cloud, caller: Caller): object {
  const standing = activeMember(cloud, sent.orgId, caller);
  const { org, members } = standing;
  const person = memberNamed(members, sent.memberInstallId);
  const theirs = computersOf(members, person);
  const manager = sent.managerInstallId && memberNamed(members, sent.managerInstallId).installId;
  if (theirs.includes(manager)) throw new Refusal(400, 'Nobody reports to themselves.');
  if (!mayLead(standing, person, manager))
    throw new Refusal(403, 'Only an administrator or their manager can set who this person reports to.');
  const teams = Object.entries(org.teams).flatMap(([lead, team]) => {
    const rest = team === '*' ? team : team.filter((id) => !theirs.includes(id));
    return rest.length ? [[lead, rest] as const] : [];
  });
  keepOrganization(cloud, { ...org, teams: Object.fromEntries(teams) });
  const report = cloud.db.prepare('UPDATE organization_members SET reportsTo = ? WHERE orgId = ? AND installId = ?');
  for (const id of theirs) report.run(manager, org.id, id);
  return { ok: true };
}

function setDept(sent: { orgId: string; memberInstallId: string; dept: string }, cloud: Cloud, caller: Caller): object {
  const standing = activeMember(cloud, sent.orgId, caller);
  const person = memberNamed(standing.members, sent.memberInstallId);
  const team = expandTeam(teamsOf(standing), standing.self.installId);
  if (!manages(standing.self) && !isSamePerson(person, standing.self) && team !== '*' && !team?.has(person.installId))
    throw new Refusal(403, 'Only an administrator, their manager or the person themselves can set a department.');
  const belong = cloud.db.prepare('UPDATE organization_members SET dept = ? WHERE orgId = ? AND installId = ?');
  for (const id of computersOf(standing.members, person)) belong.run(sent.dept, standing.org.id, id);
  return { ok: true };
}

const person = { name: text(160), email: text(320), role: text(160), phone: text(60), city: text(120), state: text(120), dept: text(160) };

function sharePerson(sent: { orgId: string; key: string; person: OrgPerson }, cloud: Cloud, caller: Caller): object {
  const { org, self } = activeMember(cloud, sent.orgId, caller);
  const { db } = cloud;
  const owner = db.prepare<[string, string], { sharedBy: string }>('SELECT sharedBy FROM organization_people WHERE orgId = ? AND key = ?');
  const sharedBy = owner.get(org.id, sent.key)?.sharedBy ?? self.installId;
  if (sharedBy !== self.installId && !manages(self))
    throw new Refusal(403, 'Only an administrator or whoever added this person can change them.');
  db.prepare('INSERT OR REPLACE INTO organization_people VALUES (?, ?, ?, ?)').run(org.id, sent.key, sharedBy, JSON.stringify(sent.person));
  return { ok: true };
}

function removePerson(sent: { orgId: string; key: string }, cloud: Cloud, caller: Caller): object {
  const { org, self } = activeMember(cloud, sent.orgId, caller);
  const mine = manages(self) ? '' : self.installId;
  const remove = cloud.db.prepare(`DELETE FROM organization_people WHERE orgId = ? AND key = ? AND (? = '' OR sharedBy = ?)`);
  if (remove.run(org.id, sent.key, mine, mine).changes) return { ok: true };
  const isThere = cloud.db.prepare('SELECT 1 FROM organization_people WHERE orgId = ? AND key = ?').get(org.id, sent.key);
  if (isThere) throw new Refusal(403, 'Only an administrator or whoever added this person can remove them.');
  return { ok: true };
}

const of = { orgId };
const ofMember = { orgId, memberInstallId: installId };
const ofPerson = { orgId, key: z.string().min(1).max(100) };
const email = text(320)
  .transform((given) => given.toLowerCase())
  .pipe(z.union([z.literal(''), z.email()]));
const policy = {
  orgId,
  share: z.enum(['org', 'own']).optional(),
  backup: z.enum(['include', 'exclude']).optional(),
  hubFields: z.array(z.string().max(100)).max(200).optional(),
  joinOpen: z.boolean().optional(),
  inviteDays: z.int('must be a whole number of days').min(1).max(365).optional(),
  requireApproval: z.boolean().optional(),
  vault: sentVault.optional(),
  vaultRekey: z.boolean().optional(),
};

export const administration: Endpoint[] = [
  forInstalls(operation(path, 'get'), { ...of, name: text(90) }, get),
  forInstalls(operation(path, 'setMemberStatus'), { ...ofMember, status: z.enum(['active', 'inactive']) }, whole(setMemberStatus)),
  forInstalls(operation(path, 'setMemberIt'), { ...ofMember, it: z.boolean() }, whole(setMemberIt)),
  forInstalls(operation(path, 'orgPolicySet'), z.object(policy), whole(setPolicy)),
  forInstalls(operation(path, 'rename'), { ...of, organization: text(120).pipe(z.string().min(1)) }, whole(rename)),
  forInstalls(operation(path, 'claimHub'), of, whole(claimHub)),
  forInstalls(operation(path, 'claimKey'), { ...of, keyPrint: z.string().min(8).max(64) }, whole(claimKey)),
  forInstalls(
    operation(path, 'invite'),
    { ...of, forEmail: email, label: text(160), it: z.boolean().default(false), count: z.int().min(1).max(50).default(1) },
    whole(invite),
  ),
  forInstalls(operation(path, 'revokeInvite'), { ...of, code }, whole(revokeInvite)),
  forInstalls(operation(path, 'decide'), { ...ofMember, approve: z.boolean() }, whole(decide)),
  forInstalls(operation(path, 'rotateCode'), of, whole(rotateCode)),
  forInstalls(
    operation(path, 'setTeam'),
    { ...of, managerInstallId: installId, of: z.union([z.literal('*'), z.array(installId).max(1000), z.null()]) },
    whole(setTeam),
  ),
  forInstalls(operation(path, 'setReportsTo'), { ...ofMember, managerInstallId: z.string().max(100) }, whole(setReportsTo)),
  forInstalls(operation(path, 'setDept'), { ...ofMember, dept: text(160) }, whole(setDept)),
  forInstalls(operation(path, 'sharePerson'), { ...ofPerson, person: z.object(person) }, whole(sharePerson)),
  forInstalls(operation(path, 'removePerson'), ofPerson, whole(removePerson)),
];
