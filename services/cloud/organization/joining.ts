// Founding an organization, joining one by an invite or by its shared code, and leaving.
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
import { manages, type JoinAnswer } from '#team/organization/shared/organization.ts';
import type { Caller } from '../callers.ts';
import { forInstalls, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { forgetBundle } from '../transport/devices.ts';
import {
  keepOrganization,
  membersOf,
  newCode,
  organizationWith,
  standingOf,
  usualPolicy,
  type InviteRow,
  type MemberRow,
  type OrgRow,
  type RequestRow,
} from './store.ts';

const path = cloudPaths.organizationUrl;
export const text = (longest: number): z.ZodType<string, string | undefined> =>
  z
    .string()
    .default('')
    .transform((given) => given.trim().slice(0, longest));
export const orgId: z.ZodType<string> = z.string().regex(/^[a-z\d][a-z\d._-]{0,80}$/);
const unknownCode = 'That code is not known, or no longer. Check it, or ask for a new invite.';
/** Who types one may leave its dashes out, or put spaces in their place. */
export const code: z.ZodType<string> = z
  .string()
  .trim()
  .toUpperCase()
  .max(24, unknownCode)
  .transform((typed) => typed.replace(/^(Z[IV])\W*(\w{4})\W*(\w{4})$/, '$1-$2-$3'));

interface Newcomer extends Caller {
  name: string;
}
type Role = 'admin' | 'it' | '';

const tablesOfOrg = 'members invites requests people security signins attempts backups devices offboard lost kept'.split(' ');

/** An organization must keep somebody who manages it; one that loses its last member is gone. */
function release(cloud: Cloud, org: OrgRow, caller: Caller): void {
  const { db } = cloud;
  const { installId } = caller;
  const others = membersOf(cloud, org.id).filter((member) => member.installId !== installId);
  db.prepare('DELETE FROM organization_members WHERE orgId = ? AND installId = ?').run(org.id, installId);
  db.prepare(`UPDATE organization_members SET reportsTo = '' WHERE orgId = ? AND reportsTo = ?`).run(org.id, installId);
  db.prepare('DELETE FROM organization_kept WHERE orgId = ? AND installId = ?').run(org.id, installId);
  forgetBundle(cloud, caller);
  cloud.leftOrganization({ orgId: org.id, email: caller.email });
  if (!others.length) {
    for (const table of tablesOfOrg) db.prepare(`DELETE FROM organization_${table} WHERE orgId = ?`).run(org.id);
    db.prepare('DELETE FROM organizations WHERE id = ?').run(org.id);
    return;
  }
  const teams = Object.entries(org.teams).flatMap(([manager, team]) => {
    const rest = team === '*' ? team : team.filter((member) => member !== installId);
    return manager === installId || !rest.length ? [] : [[manager, rest] as const];
  });
  keepOrganization(cloud, { ...org, hub: org.hub === installId ? '' : org.hub, teams: Object.fromEntries(teams) });
}

/** An install belongs to one organization: who joins another leaves the last. */
function moveOut(cloud: Cloud, caller: Caller, to: string): void {
  const rows = cloud.db
    .prepare<[string, string, string], { orgId: string }>(
      'SELECT orgId FROM organization_members WHERE installId = ? AND email = ? AND orgId <> ?',
    )
    .all(caller.installId, caller.email, to);
  for (const { orgId: from } of rows) {
    const { org, members, self } = standingOf(cloud, from, caller);
    const others = members.filter(({ installId, status }) => installId !== caller.installId && status === 'active');
    if (self && manages(self) && others.length && !others.some(manages))
      throw new Refusal(409, `You are the only administrator of ${org.name}. Make an invite for another one there first.`);
    // Someone who was deactivated stays on the list, so that an invite is needed to come back.
    if (self?.status === 'active') release(cloud, org, caller);
  }
}

export function admit(cloud: Cloud, org: OrgRow, { installId, email, name }: Newcomer, role: Role): void {
  const here = membersOf(cloud, org.id).find((member) => member.installId === installId);
  if (here && here.email !== email && here.status === 'active')
    throw new Refusal(409, 'This computer is a member under another address. An administrator must deactivate that one first.');
  moveOut(cloud, { installId, email }, org.id);
  withdraw(cloud, { installId, email }, org);
  // Whose other computer is a member already has their place in it.
  const { reportsTo = '', dept = '' } =
    membersOf(cloud, org.id).find((member) => member.email === email && member.status === 'active' && member.installId !== installId) ?? {};
  cloud.db
    .prepare(
      'INSERT OR REPLACE INTO organization_members (orgId, installId, email, name, admin, it, reportsTo, dept) VALUES (?, ?, ?, ?, ?, ?, ?, ?)',
    )
    .run(org.id, installId, email, name, Number(role === 'admin'), Number(role === 'it'), reportsTo, dept);
  // Who is let in again is no longer on the way out.
  cloud.db.prepare('DELETE FROM organization_offboard WHERE orgId = ? AND installId = ?').run(org.id, installId);
}

export function inviteWith({ db }: Cloud, wanted: string): InviteRow | undefined {
  return db.prepare<[string], InviteRow>('SELECT * FROM organization_invites WHERE code = ?').get(wanted);
}

export function requestOf({ db }: Cloud, orgId: string, installId: string): RequestRow | undefined {
  return db
    .prepare<[string, string], RequestRow>('SELECT * FROM organization_requests WHERE orgId = ? AND installId = ?')
    .get(orgId, installId);
}

export function dropRequest({ db }: Cloud, { orgId, installId }: Pick<RequestRow, 'orgId' | 'installId'>): void {
  db.prepare('DELETE FROM organization_requests WHERE orgId = ? AND installId = ?').run(orgId, installId);
}

export function spend({ db }: Cloud, invite: string, installId: string): void {
  db.prepare(`UPDATE organization_invites SET status = 'claimed', claimedBy = ? WHERE code = ?`).run(installId, invite);
}

function checkInvite(invite: InviteRow, { email }: Caller, now: number): void {
  if (invite.email && invite.email !== email)
    throw new Refusal(403, `This invite is for another address than ${email}. Join with that one, or ask for an invite for yours.`, {
      isForOther: true,
    });
  if (invite.status === 'claimed') throw new Refusal(409, 'This invite has been used. Ask for a new one.');
  if (invite.status === 'pending') throw new Refusal(409, 'Another computer has used this invite and waits for approval.');
  if (Date.parse(invite.expiresAt) <= now) throw new Refusal(410, 'This invite has run out. Ask for a new one.');
}

interface Join {
  code: string;
  orgId?: string;
  /** Asks what became of a request, and never makes a new one. */
  again?: boolean;
  name: string;
}

const declined = (error: string): object => ({ ok: false, declined: true, error });

function organizationFor(cloud: Cloud, sent: Join, invite: InviteRow | undefined): OrgRow | undefined {
  // The shared code may have been replaced since somebody asked by it.
  const id = invite?.orgId ?? (sent.again ? sent.orgId : undefined);
  const org = id ? organizationWith(cloud, 'id', id) : organizationWith(cloud, 'joinCode', sent.code);
  return sent.orgId && sent.orgId !== org?.id ? undefined : org;
}

/** Whether a person was deactivated at every computer that they had, so that another one doesn't bring them back. Losing one is no reason. */
function wasSentAway({ db }: Cloud, org: OrgRow, members: readonly MemberRow[], email: string): boolean {
  const lost = new Set(db.prepare('SELECT installId FROM organization_lost WHERE orgId = ?').pluck().all(org.id));
  const theirs = members.filter((member) => (member.email === email || member.was?.includes(email)) && !lost.has(member.installId));
  return theirs.length > 0 && theirs.every(({ status }) => status !== 'active');
}

function join(sent: Join, cloud: Cloud, caller: Caller): object {
  const invite = inviteWith(cloud, sent.code);
  const org = organizationFor(cloud, sent, invite);
  const asked = requestWith(cloud, sent, caller);
  if (asked?.refused) {
    dropRequest(cloud, asked);
    if (sent.again) return declined(asked.refused);
  }
  if (!org) {
    if (sent.again) return declined(unknownCode);
    throw new Refusal(404, unknownCode);
  }
  const answer: JoinAnswer = { orgId: org.id, orgName: org.name };
  const { self, members } = standingOf(cloud, org.id, caller);
  if (self?.status === 'active') return { ok: true, ...answer, claimed: 'held' };
  if (asked && !asked.refused) return { ok: true, ...answer, pending: true };
  if (sent.again) return declined('Your request is gone. Join again with your code.');

  if (invite) checkInvite(invite, caller, cloud.now());
  else if (!org.policy.joinOpen) throw new Refusal(403, 'This organization takes nobody in by its shared code now. Ask for an invite.');
  else if (self || wasSentAway(cloud, org, members, caller.email))
    throw new Refusal(403, 'An administrator has deactivated you in this organization. Ask for a new invite.');

  if (org.policy.requireApproval) {
    askToJoin(cloud, org, caller, sent, invite);
    return { ok: true, ...answer, pending: true };
  }
  admit(cloud, org, { ...caller, name: sent.name }, invite?.it ? 'it' : '');
  if (invite) spend(cloud, invite.code, caller.installId);
  return { ok: true, ...answer, claimed: 'claimed' };
}

/** Leaves a request that an administrator answers; the invite waits with it. */
function askToJoin(cloud: Cloud, org: OrgRow, caller: Caller, { name, code: by }: Join, invite: InviteRow | undefined): void {
  withdraw(cloud, caller, org);
  cloud.db
    .prepare('INSERT INTO organization_requests (orgId, installId, email, name, code, invite, requestedAt) VALUES (?, ?, ?, ?, ?, ?, ?)')
    .run(org.id, caller.installId, caller.email, name, by, invite?.code ?? '', new Date(cloud.now()).toISOString());
  if (invite) cloud.db.prepare(`UPDATE organization_invites SET status = 'pending' WHERE code = ?`).run(invite.code);
}

/** Who comes in somewhere, or asks with another code, is done with what they asked before. Their invite opens again. */
function withdraw(cloud: Cloud, { installId, email }: Caller, { id }: OrgRow): void {
  const sql = 'SELECT * FROM organization_requests WHERE installId = ? AND (email = ? OR orgId = ?)';
  const asked = cloud.db.prepare<[string, string, string], RequestRow>(sql).all(installId, email, id);
  for (const request of asked) {
    cloud.db.prepare(`UPDATE organization_invites SET status = 'open' WHERE code = ? AND status = 'pending'`).run(request.invite);
    dropRequest(cloud, request);
  }
}

function requestWith({ db }: Cloud, sent: Join, { installId, email }: Caller): RequestRow | undefined {
  return db
    .prepare<[string, string, string], RequestRow>('SELECT * FROM organization_requests WHERE installId = ? AND email = ? AND code = ?')
    .get(installId, email, sent.code);
}

function found({ name, organization }: { name: string; organization: string }, cloud: Cloud, caller: Caller): object {
  const id = `org-${randomBytes(8).toString('hex')}`;
  const org = { id, name: organization, joinCode: newCode('ZV'), hub: '', keyPrint: '', policy: usualPolicy, teams: {} };
  keepOrganization(cloud, org);
  admit(cloud, org, { ...caller, name }, 'admin');
  return { ok: true, orgId: id, orgName: org.name };
}

/** Another computer of a member, which was given the organization's key, is that member as well. */
function addComputer({ name, ...sent }: { orgId: string; name: string }, cloud: Cloud, caller: Caller): object {
  const { org, members, self } = standingOf(cloud, sent.orgId, caller);
  const answer: JoinAnswer = { orgId: org.id, orgName: org.name };
  if (self?.status === 'active') return { ok: true, ...answer, claimed: 'held' };
  const other = members.find(({ email, status }) => email === caller.email && status === 'active');
  if (self || !other)
    throw new Refusal(403, `You are not a member of ${org.name}. Ask its administrator for an invite.`, { notMember: true });
  admit(cloud, org, { ...caller, name: name || other.name }, other.admin ? 'admin' : other.it ? 'it' : '');
  return { ok: true, ...answer, claimed: 'claimed' };
}

function leave(sent: { orgId: string }, cloud: Cloud, caller: Caller): object {
  const { org, members, self } = standingOf(cloud, sent.orgId, caller);
  const asked = requestOf(cloud, org.id, caller.installId);
  if (asked?.email === caller.email) dropRequest(cloud, asked);
  if (self?.status !== 'active') return { ok: true };
  if (manages(self) && !members.some((member) => member !== self && manages(member)))
    throw new Refusal(409, `You are the only administrator of ${org.name}, so you can’t leave it. Invite another one first.`);
  release(cloud, org, caller);
  return { ok: true };
}

/** All of it is done, or nothing. */
export const whole = <Sent>(work: (sent: Sent, cloud: Cloud, caller: Caller) => object) => {
  return (sent: Sent, cloud: Cloud, caller: Caller): object => cloud.db.transaction(() => work(sent, cloud, caller))();
};
const named = { name: text(90) };

export const joining: Endpoint[] = [
  forInstalls(operation(path, 'found'), { ...named, organization: text(120).pipe(z.string().min(1)) }, whole(found)),
  forInstalls(operation(path, 'join'), { ...named, code, orgId: orgId.optional(), again: z.boolean().optional() }, whole(join)),
  forInstalls(operation(path, 'addComputer'), { ...named, orgId }, whole(addComputer)),
  forInstalls(operation(path, 'leave'), { orgId }, whole(leave)),
];
