import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { TeamEntry } from '#team/sync/shared/journal.ts';
import type { OrgPerson, OrgPolicy, OrgStanding } from './organization.ts';
import type { PendingJoin } from './config.ts';

type Done = { ok: true };

export interface TeamMember {
  id: string;
  name?: string;
  email?: string;
  role?: string;
  phone?: string;
  city?: string;
  state?: string;
  source?: string;
  orgKey?: string;
  isOwner?: boolean;
}
/** What this install keeps of its organization: one record, `org_main`. */
export interface OrgRecord extends BaseRecord {
  name?: string;
  /** What the organization sells. */
  productInfo?: string;
  accountTeam?: TeamMember[];
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    org: OrgRecord;
  }
}

export const orgRecord: Route<object, { ok: true; org: OrgRecord | null }> = route('GET', '/api/org');
export const changeOrg: Route<{ name?: string; productInfo?: string }, { ok: true; org: OrgRecord }> = route('POST', '/api/org');

/** An organization as its members see it, and the viewer's place in it. */
export interface OrgAdmin extends OrgStanding {
  ok: true;
  /** Empty when this install is in no organization. */
  orgId: string;
  selfInstallId: string;
  /** This install holds the organization's key. */
  paired: boolean;
  /** The organization that has yet to answer a request to join; empty for none. */
  asked: string;
}
export const orgAdmin: Route<object, OrgAdmin> = route('GET', '/api/org/admin');
export const setMemberStatus: Route<{ installId: string; status: 'active' | 'inactive' }, Done> = route(
  'POST',
  '/api/org/admin/set-member-status',
);
/** Makes a member an IT administrator, or an ordinary one again. */
export const setIt: Route<{ installId: string; it: boolean }, Done> = route('POST', '/api/org/admin/set-it');
/** Bare codes, to be typed under "Join organization". */
export const makeCodes: Route<{ count?: number; label?: string; email?: string }, { ok: true; codes: string[] }> = route(
  'POST',
  '/api/org/admin/invite',
);
export const revokeInvite: Route<{ code: string }, Done> = route('POST', '/api/org/admin/invite-revoke');
export type JoinLevers = Partial<Pick<OrgPolicy, 'joinOpen' | 'inviteDays' | 'requireApproval'>>;
export const setPolicy: Route<JoinLevers, Done> = route('POST', '/api/org/admin/policy');
export const rotateCode: Route<object, { ok: true; joinCode: string }> = route('POST', '/api/org/admin/rotate-code');
export const approveJoin: Route<{ installId: string }, Done> = route('POST', '/api/org/admin/approve');
export const declineJoin: Route<{ installId: string }, Done> = route('POST', '/api/org/admin/decline');
export const reportsTo: Route<{ installId: string; managerInstallId: string }, Done> = route('POST', '/api/org/reports-to');

/** One of the people a person works with. */
export interface RosterPerson extends OrgPerson {
  /** An install id for a member with the app. */
  key: string;
  installId: string;
  hasInstance: boolean;
  isSelf: boolean;
  /** `team` for the organization's account team, `local` for who was added here, `member`, or `org` for a shared copy. */
  source: string;
  reportsTo: string;
}
/** A person as a source offered them, with what they were left out for. */
export type OfferedPerson = RosterPerson & { suppressedBy: '' | 'key' | 'email' | 'name' };
export const orgRoster: Route<{ why?: boolean }, { ok: true; orgId: string; people: RosterPerson[]; offered?: OfferedPerson[] }> = route(
  'GET',
  '/api/org/roster',
);
/** `secret` is the owner console's, while that is open. */
export const addToRoster: Route<Partial<OrgPerson> & { secret?: string }, Done> = route('POST', '/api/org/roster/add');
export const removeFromRoster: Route<{ key: string; secret?: string }, Done> = route('POST', '/api/org/roster/remove');
export const setDept: Route<{ key: string; dept: string }, Done> = route('POST', '/api/org/roster/dept');

export const claimCode: Route<{ code: string }, { ok: true; orgName: string; pending?: boolean }> = route('POST', '/api/org/claim');
export const leaveOrg: Route<object, Done> = route('POST', '/api/org/leave');

export interface Joined {
  ok: true;
  /** `claimed` by a team invite, `held` by an install that was a member before, `key` when only the key was taken in. */
  claimed?: 'claimed' | 'held' | 'key';
  orgName: string;
  orgId: string;
  fingerprint?: string;
  pending?: boolean;
}
export const joinTeam: Route<{ invite: string; force?: boolean }, Joined> = route('POST', '/api/teamsync/join');
export const pendingJoin: Route<object, { ok: true; pending: Omit<PendingJoin, 'invite'> | null }> = route(
  'GET',
  '/api/teamsync/join/pending',
);
/** A refusal with `declined` says that an administrator said no. */
declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** An administrator has answered a request to join that waited. */
    join_approved: { orgName: string; fingerprint?: string | undefined };
    join_declined: { reason: string };
  }
}
export const checkJoin: Route<object, Joined & { joined?: boolean }> = route('POST', '/api/teamsync/join/check');

export const teamInvite: Route<{ label?: string; email: string; it?: boolean }, { ok: true; invite: string; code: string }> = route(
  'POST',
  '/api/teamsync/invite',
);
export const sendInvite: Route<{ invite: string; email: string; name?: string; it?: boolean }, { ok: true; to: string }> = route(
  'POST',
  '/api/teamsync/invite/send',
);

/** Whether this install holds an organization's key, and what it does with it. Whoever joined by a short code is a member without one, and whoever was removed holds none any more. */
export const pairingState: Route<
  object,
  { ok: true; paired: boolean; isMember: boolean; wasRemoved: boolean; isHub: boolean; isOn: boolean }
> = route('GET', '/api/teamsync/pairing');
export const mintKey: Route<object, { ok: true; fingerprint: string }> = route('POST', '/api/teamsync/key/mint');
export const pairingKey: Route<object, { ok: true; pairing: string }> = route('GET', '/api/teamsync/key/pairing');
export const claimHub: Route<object, Done> = route('POST', '/api/teamsync/hub/claim');
export const enableSync: Route<{ enabled: boolean }, { ok: true; enabled: boolean }> = route('POST', '/api/teamsync/enable');
/** A refusal with `skipped` says why there was nothing that it may do. */
export const pullJournal: Route<{ force?: boolean }, { ok: true; applied: number; undecryptable: number }> = route(
  'POST',
  '/api/teamsync/hub/pull',
);
export const pushJournal: Route<{ force?: boolean }, { ok: true; pushed: number }> = route('POST', '/api/teamsync/push');

export type TeamEvent = Pick<TeamEntry, 'kind' | 'entityRef' | 'payload' | 'authorEmail' | 't'> & { mine: boolean };
/** The latest that this install holds of the team's activity. */
export const teamEvents: Route<{ limit?: number }, { ok: true; count: number; events: TeamEvent[] }> = route('GET', '/api/teamsync/corp');

/** Somebody of the user's company, from its directory. */
export interface DirectoryRow {
  email: string;
  name: string;
  title: string;
  department: string;
  photo: string;
}
export interface Directory {
  ok: true;
  /** The company sign-in may read it. */
  on: boolean;
  at: string;
  total: number;
  rows: DirectoryRow[];
  note: string;
}
export const directory: Route<{ q?: string; limit?: number }, Directory> = route('GET', '/api/directory');
export const refreshDirectory: Route<object, Directory> = route('POST', '/api/directory/refresh');
