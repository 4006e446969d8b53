import type { SentVault } from '#team/policy/shared/vault.ts';

/** An organization, as its service tells of it. What only administrators may see is empty for everyone else. */
export interface Organization {
  name: string;
  /** By install. */
  members: Record<string, OrgMember>;
  /** By code. */
  invites: Record<string, OrgInvite>;
  /** Who waits for an administrator's yes, by install. */
  pending: Record<string, JoinRequest>;
  /** By a manager's install: whose records they see. */
  teams: Record<string, string[] | '*'>;
  /** The install that gathers the team's journal; empty until one has claimed it. */
  hub: string;
  policy: OrgPolicy;
  joinCode: string;
  /** By install: when its app last asked for the rules, in milliseconds. It tells the computers of one person apart. */
  seen?: Record<string, number>;
  /** Teammates without the app, by key. */
  people: Record<string, OrgPerson>;
}

export interface OrgMember {
  name: string;
  email: string;
  status: 'active' | 'inactive';
  admin: boolean;
  /** Manages the organization and takes no part in sharing. */
  it: boolean;
  /** The install of their manager; empty for nobody. */
  reportsTo: string;
  dept: string;
  /** The install that carries on for this one, which was lost. */
  replacedBy?: string;
  /** The addresses that they had at this computer before. */
  was?: string[];
}

type Members = Readonly<Record<string, Pick<OrgMember, 'status' | 'replacedBy'>>>;

/** The installs whose records these were one after another: a lost computer is replaced by another. */
export function keepersOf(members: Members, installId: string): string[] {
  const keepers = [installId];
  for (let next = members[installId]?.replacedBy; next && !keepers.includes(next); next = members[next]?.replacedBy) keepers.push(next);
  return keepers;
}
/** The install whose records these are now. */
export const keeperNow = (members: Members, installId: string): string => keepersOf(members, installId).at(-1) ?? installId;

/** Whether an install is known to have left the organization, with nobody who carries on for it. */
export function isGone(members: Members, installId: string): boolean {
  return Object.keys(members).length > 0 && (members[keeperNow(members, installId)]?.status ?? 'inactive') === 'inactive';
}

export interface OrgInvite {
  /** The one address it is for; a bare code is for the first who uses it. */
  email: string;
  label: string;
  it: boolean;
  status: 'open' | 'pending' | 'claimed';
  expiresAt: string;
  claimedBy: string;
}

export interface JoinRequest {
  name: string;
  email: string;
  via: 'invite' | 'code';
  invite: string;
  requestedAt: string;
}

export interface OrgPolicy {
  /** Whether everyone's new records reach everyone, or each person chooses. */
  share: 'org' | 'own';
  /** Whether members' backups may hold what the organization shared. */
  backup: 'include' | 'exclude';
  /** Fields that only the hub sets. */
  hubFields: string[];
  joinOpen: boolean;
  inviteDays: number;
  requireApproval: boolean;
  /** Where members' computers are backed up; nothing until that is set up. */
  vault?: SentVault;
}

/** What is kept of a teammate who does not use the app. */
export interface OrgPerson {
  name: string;
  email: string;
  role: string;
  phone: string;
  city: string;
  state: string;
  dept: string;
}

/** What the service answers to `get`. */
export interface OrgStanding {
  /** This install is not a member, or no longer. */
  notMember?: boolean;
  isAdmin?: boolean;
  isIt?: boolean;
  org?: Organization;
}

/** What the service answers to `join`. */
export interface JoinAnswer {
  orgId: string;
  orgName: string;
  /** `held` by an install that was a member before. */
  claimed?: 'claimed' | 'held';
  pending?: boolean;
  /** An administrator refused; `error` has the reason. */
  declined?: boolean;
  /** The invite was made for another address, which may be the user’s as well. */
  isForOther?: boolean;
}

/** Who decides in an organization: on members, invites and rules. */
export function manages({ admin, it, status }: Pick<OrgMember, 'admin' | 'it' | 'status'>): boolean {
  return (admin || it) && status !== 'inactive';
}
