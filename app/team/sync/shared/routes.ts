import { route, type Route } from '#core/shared/route.ts';
import type { TeamEntry } from './journal.ts';
import type { Offer, RecSync, Team } from './record-sync.ts';

export interface Member {
  installId: string;
  name: string;
  email: string;
  admin: boolean;
  /** This install. */
  me: boolean;
}

/** What the settings of record sync, the pills and the first look at a start are drawn from. */
export interface SyncStatus extends Pick<RecSync, 'defaultAud' | 'circle' | 'hubInst' | 'hubFields' | 'backupPolicy'> {
  ok: true;
  /** The last time that the organization's records were erased here. */
  purged: { at: string; from: string; reason: string; records: number } | null;
  seatOrg: string;
  /** Paired with another organization than the one that this install is a member of. */
  orgMismatch: boolean;
  paired: boolean;
  enabled: boolean;
  on: boolean;
  orgId: string;
  types: { type: string; label: string; count: number; send: boolean; recv: boolean; core: boolean }[];
  /** Changes that have not left. */
  pending: number;
  /** Records that are kept to oneself. */
  keptOff: number;
  state: { lastPull: string; lastPush: string; pushed: number; applied: number; unreadable: number };
  /** Null for everyone. */
  follows: string[] | null;
  team: Team | null;
  teams: Record<string, Team>;
  hub: boolean;
  offers: number;
  isAdmin: boolean;
  me: string;
  members: Member[];
}
/** `fresh` asks for the members now: somebody may have joined a moment ago. */
export const syncStatus: Route<{ fresh?: boolean }, SyncStatus> = route('GET', '/api/recsync/status');

export type Seeded = { ok: true; records: number; links: number } | { ok: false; skipped?: string; error?: string };
export interface SyncSettings extends Partial<Pick<RecSync, 'enabled' | 'send' | 'recv' | 'defaultAud' | 'circle'>> {
  /** `all`, or install ids. */
  follows?: string | string[];
}
export const saveSyncSettings: Route<SyncSettings, { ok: true; seeded?: Seeded }> = route('POST', '/api/recsync/config');

export interface SyncedNow {
  ok: true;
  push: { ok: boolean; pushed?: number; error?: string; skipped?: string };
  pull: { ok: boolean; applied?: number; error?: string; skipped?: string };
}
export const syncNow: Route<object, SyncedNow> = route('POST', '/api/recsync/now');
export const sendEverything: Route<object, Seeded> = route('POST', '/api/recsync/snapshot');
export const flagRecords: Route<{ type: string; ids: string[]; off: boolean }, { ok: true; changed: number }> = route(
  'POST',
  '/api/recsync/record-flag',
);
export const syncLog: Route<object, { ok: true; rows: { id: string; at: string; kind: string; text: string; err?: boolean }[] }> = route(
  'GET',
  '/api/recsync/log',
);

export interface Reach {
  ok: true;
  paired: boolean;
  keptOff: boolean;
  audience: 'org' | string[] | null;
  /** It goes to the user's circle, whoever is in that by then. */
  isForCircle: boolean;
  /** The names of the installs reached. */
  labels: string[];
  /** The colleague it came from. */
  sharedBy: { label: string } | null;
}
export const recordReach: Route<{ type: string; id: string }, Reach> = route('GET', '/api/teamsync/share');
/** Sets whom a record reaches: its account's audience, or nobody at all. */
export const setReach: Route<{ type: string; id: string; shareWith: string | string[]; keep: boolean }, { ok: true }> = route(
  'POST',
  '/api/teamsync/share',
);

export interface Offered extends Pick<Offer, 'type' | 'rid' | 'label' | 'status' | 'at'> {
  root: string;
  from: { installId: string; label: string; followed: boolean };
  /** How many changes wait. */
  count: number;
}
export interface Offers {
  ok: true;
  offers: Offered[];
  ignored: Offered[];
  follows: string[] | null;
  hub: boolean;
  members: Member[];
}
export const readOffers: Route<object, Offers> = route('GET', '/api/teamsync/offers');
export interface OfferSettled {
  ok: true;
  status: Offer['status'];
  applied?: number;
  followed?: string[] | null;
}
export const settleOffer: Route<{ root: string; action: string; follow?: boolean }, OfferSettled> = route('POST', '/api/teamsync/offers');

/** A teammate as the page of an account shows them. */
export interface Teammate extends Member {
  label: string;
  /** Always followed, as one of the user's own team. */
  isOwnTeam: boolean;
  isFollowed: boolean;
  /** Their notes stand among the user's own. */
  isSubscribed: boolean;
}
/** An entry of the feed, with the name of who wrote it. */
export interface TeamNews extends Pick<TeamEntry, 'eid' | 'installId' | 'kind' | 'entityRef' | 'payload' | 't'> {
  who: string;
  mine: boolean;
  /** A note that record sync has brought as a record too. */
  isOnFile?: boolean;
}
/** What the team did on a record's account, the newest first; withdrawn entries are left out. */
export const teamOnAccount: Route<{ type: string; id: string }, { ok: true; paired: boolean; teammates: Teammate[]; news: TeamNews[] }> =
  route('GET', '/api/teamsync/account');

export const adoptContact: Route<{ eid: string }, { ok: true; created?: boolean; filled?: boolean; id: string }> = route(
  'POST',
  '/api/teamsync/adopt-contact',
);
export const subscribe: Route<{ installId: string; email: string; on: boolean }, { ok: true }> = route('POST', '/api/teamsync/subscribe');

export const saveTeam: Route<{ managerInstallId: string; of: Team | null }, { ok: true; of: Team | null }> = route(
  'POST',
  '/api/teamsync/team',
);
export const saveOrgRules: Route<{ backup?: 'include' | 'exclude'; hubFields?: string[] }, { ok: true; hubFields: string[] }> = route(
  'POST',
  '/api/teamsync/policy',
);
export const pullFeed: Route<{ force?: boolean }, { ok: boolean; applied?: number; skipped?: string; error?: string }> = route(
  'POST',
  '/api/teamsync/corp/pull',
);

export type ShareDefault = 'org' | 'own';
export const shareDefault: Route<object, { ok: true; paired: boolean; share: ShareDefault }> = route('GET', '/api/org/share-default');
/** Whether everyone shares new records with everyone, or each person chooses. */
export const setShareDefault: Route<{ share: string }, { ok: true; share: ShareDefault }> = route('POST', '/api/org/share-default');
