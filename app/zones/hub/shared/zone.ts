import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Act, ReaderMarks } from './acts.ts';
import type { Block } from './blocks.ts';
import type { PublishBody, ZonePayload } from './payload.ts';

/** A page about a record that its readers open in a browser. The booking page is stored among them and is none. */
export interface Zone extends BaseRecord, ReaderMarks {
  /** The record that it is about; a company when absent. */
  entityType?: string;
  entityId?: string;
  entityName?: string;
  title?: string;
  /** Empty for a customer's; `team` or `work`. */
  variant?: string;
  /** A window on a zone that a teammate shared; never published from here. */
  teamZone?: boolean;
  /** Of a teammate's zone: the address of whoever shared it. */
  sharedBy?: string;
  /** Of a teammate's zone: the record that it is about there. Colleagues whose records are in step have it by the same id. */
  subjectId?: string;

  /** Names the published page; kept when it is taken down. */
  roomToken?: string;
  /** What readers are sent: the named link while `linkName` holds, with the token's address in `tokenUrl`. */
  url?: string;
  tokenUrl?: string;
  linkName?: string;
  /** Exactly what the service holds. */
  content?: ZonePayload;
  /** The builder's own list, with what is hidden; never sent to the service. */
  rawBlocks?: Block[];
  publishedAt?: string;
  /** When its owner last published it; refreshes of what is on it don't count. */
  writtenAt?: string;
  unpublishedAt?: string;
  unpublishReason?: string;
  passwordSet?: boolean;
  /** Opens the live page for its owner, as `pk`, without counting as a visit. */
  previewKey?: string;
  archivedAt?: string;
  expiresAt?: string;
  autoRefreshedAt?: string;
  autoRefreshWhy?: string;
  /** The lost computer that it was taken over from. */
  handedFrom?: string;
  handedAt?: string;

  activity?: Act[];
  /** The last pull that brought anything, by this computer's clock; and the newest act pulled, by the service's. */
  lastPulledAt?: string;
  pulledUntil?: string;
  /** When its activity was read in full, which is done once. */
  reread1120?: string;
  /** When its owner last read what was done there, and the newest act that they saw then. */
  ownerSeenAt?: string;
  seenUntil?: string;
  /** What the owner replied to since, by its `at`: it is no news, also while other things of its time still are. */
  repliedTo?: string[];
  /** By reference: when the invite went out, and each reminder. */
  inviteLog?: Record<string, { at?: string; reminders?: string[] }>;
  remindersOff?: boolean;
  /** Further personal links of readers who stood on the page twice until their records were merged: each with the reference that they have now. */
  otherLinks?: Record<string, string>;
  /** Every teammate that the builder showed at the last publish, so that one who was unticked stays off. */
  teamSeen?: string[];
  contactIds?: string[];
  /** Pricing requests that were dealt with, by their `at`. */
  quoteHandled?: Record<string, unknown>;
  /** Of a seller page: the first day that its home was seen sold or off the market without a day of sale. */
  offMarketSeenAt?: string;
  /** Of a seller page: the day for which its rule took it down last. */
  ruleDay?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    prospect_room: Zone;
  }
}

const madeOfOwnRecords = ['buyer_zone', 'work_zone', 'booking'];
/** Whether a page is a customer's zone, and not one that is made of records of its own. A seller page is one, as it may have a series of emails. */
export const isCustomerZone = ({ entityType }: { entityType?: unknown }): boolean => !madeOfOwnRecords.includes(String(entityType ?? ''));

export function isLive({ roomToken, unpublishedAt }: { roomToken?: unknown; unpublishedAt?: unknown }): boolean {
  return Boolean(roomToken) && !unpublishedAt;
}

/** When the page closes by itself, in milliseconds: a day counts to its end on this computer's clock. NaN for one that stays. */
export function closesAt({ expiresAt = '' }: { expiresAt?: string | undefined }): number {
  return Date.parse(expiresAt.length === 10 ? `${expiresAt}T23:59:59.999` : expiresAt);
}

const midnight = (time: number): number => new Date(time).setHours(0, 0, 0, 0);

/** The days until the page closes as a calendar counts them: 0 on its last day, and NaN for one that stays. */
export function daysOpen(zone: { expiresAt?: string | undefined }, now: number): number {
  return Math.round((midnight(closesAt(zone)) - midnight(now)) / 86_400_000);
}

/**
 * A record has one zone of each variant. Where two records with zones were merged it has more, and the one with the id
 * `roomId` is meant, or else the oldest that is live.
 */
export function zonesLike(zones: readonly Zone[], wanted: Pick<Zone, 'entityType' | 'variant'> & { roomId?: string }): Zone[] {
  const kindOf = ({ entityType, variant }: Pick<Zone, 'entityType' | 'variant'>): string => `${entityType || 'company'}|${variant || ''}`;
  return zones
    .filter((zone) => !zone.teamZone && kindOf(zone) === kindOf(wanted))
    .toSorted((a, b) => Number(isLive(b)) - Number(isLive(a)) || (a.createdAt ?? '').localeCompare(b.createdAt ?? ''));
}

export const listedFields = [
  'title',
  'entityName',
  'entityType',
  'entityId',
  'contactIds',
  'variant',
  'teamZone',
  'sharedBy',
  'subjectId',
  'url',
  'tokenUrl',
  'linkName',
  'previewKey',
  'publishedAt',
  'unpublishedAt',
  'archivedAt',
  'expiresAt',
  'passwordSet',
  'remindersOff',
] as const;

export interface ZoneRow extends Pick<Zone, 'id' | (typeof listedFields)[number]> {
  published: boolean;
  views: number;
  lastViewAt?: string;
  lastViewName?: string;
  lastActivityAt?: string;
  /** Who that was. */
  lastActivityName?: string;
  /** What happened since the owner last looked, and the nudges among it. */
  newCount: number;
  pings?: number;
  /** Questions and pricing requests that wait for the owner. */
  unanswered: number;
  /** Why the last pull failed. */
  syncError?: string;
  /** Of a page that was taken down and may still open: why the service has not confirmed it. */
  stillOpen?: string;
  /** Of a Work Zone. */
  partnerZone?: boolean;
  /** The partner whose people read it. */
  partnerId?: string;
  salesZone?: boolean;
  partnerPeople?: number;
}

type Done<More = object> = { ok: true } & More;
type OfZone<More = object> = { id: string } & More;

/** With `sync`, the zones that were not pulled just now are pulled first. */
export const zoneList: Route<{ sync?: string }, Done<{ rooms: ZoneRow[] }>> = route('GET', '/api/room/list');
export const publishZone: Route<
  PublishBody,
  Done<{ id: string; url: string; room: string; notified: number; draftCleared: boolean }>
> = route('POST', '/api/room/publish');
export const previewZone: Route<PublishBody, Done<{ payload: ZonePayload; previewUrl: string }>> = route('POST', '/api/room/preview');
export const unpublishZone: Route<OfZone, Done> = route('POST', '/api/room/unpublish');
/** `remoteRemoved` is false while the service is out of reach; the page goes once it is back. */
export const deleteZone: Route<OfZone, Done<{ remoteRemoved: boolean }>> = route('POST', '/api/room/delete');
export const archiveZone: Route<OfZone<{ on: boolean }>, Done<{ archivedAt: string }>> = route('POST', '/api/room/archive');
export const markZoneSeen: Route<OfZone, Done> = route('POST', '/api/room/seen');
export const pullZone: Route<OfZone, Done<{ activity: Act[] }>> = route('POST', '/api/room/activity');
/** An empty `a` takes the answer off the page. With `first`, one that was given meanwhile stays. */
export const answerQuestion: Route<OfZone<{ at: string; a: string; first?: boolean }>, Done> = route('POST', '/api/room/answer');
/** `at` names what it replies to, which may have been said elsewhere than on the published page. */
export const replyInZone: Route<OfZone<{ text: string; at?: string }>, Done<{ name: string }>> = route('POST', '/api/room/reply');
/** `staysThere` where partners keep it on their own page. */
export const deleteAct: Route<OfZone<{ at: string; withAnswers?: boolean }>, Done<{ staysThere: boolean }>> = route(
  'POST',
  '/api/room/activity-delete',
);
/** Lets the next browser that opens each personal link in without the password; all of them without `refs`. */
export const resetLinks: Route<OfZone<{ refs?: string[] }>, Done<{ reset: number }>> = route('POST', '/api/room/link-reset');

export interface Refreshed {
  refreshed: number;
  rooms: { id: string; unchanged?: true; events?: number; error?: string }[];
}
/** Publishes a record's live zones again where their timeline changed. */
export const refreshZones: Route<{ entityType?: string; entityId: string; why?: string }, Done<Refreshed & { unchanged: boolean }>> = route(
  'POST',
  '/api/room/auto-refresh',
);
