// Single records that go from one person to another, and the feed that tells of what came.
import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import type { NotifyState } from '#frame/security/shared/notify-state.ts';

export interface ShareItem {
  entityType: string;
  entityId: string;
  entityLabel: string;
  payload: object | null;
}
declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** The desktop found a newer version of the app. */
    new_version: object;
  }
}
/** A record that somebody shared with the user; its id is the share's. */
export interface ReceivedShare extends BaseRecord, Omit<ShareItem, 'payload'> {
  payload?: Fields;
  fromEmail: string;
  fromName: string;
  acceptedAt?: string;
}

export interface Alert {
  ownerEmail?: string;
  ownerName?: string;
  actionType?: string;
  entityType?: string;
  entityId?: string;
  entityLabel?: string;
  /** `shareId` names the received share that it announces. */
  details?: string | Fields;
}
/** One row of the Shared Activity feed. */
export interface SharedUpdate extends BaseRecord, Alert {
  read?: boolean;
  /** Older names. */
  owner?: string;
  action?: string;
  message?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    shared_with_me: ReceivedShare;
    shared_update: SharedUpdate;
    /** A share that was accepted or dismissed, and so never comes back. */
    shared_tombstone: BaseRecord & { at: string };
  }
}

type Shown =
  | 'id'
  | 'ownerName'
  | 'actionType'
  | 'category'
  | 'categoryKey'
  | 'color'
  | 'entityType'
  | 'entityId'
  | 'entityLabel'
  | 'message'
  | 'createdAt';
export type FeedRow = Record<Shown, string> & { read: boolean };

/** `waiting` while the recipient has no key yet. The password has no use, and is neither kept nor passed on. */
export const createShare: Route<ShareItem & { toEmail: string; password?: string }, { ok: true; waiting: boolean; id: string }> = route(
  'POST',
  '/api/share/create',
);
/** Takes back what still waits for its recipient's key. */
export const takeBackShares: Route<{ ids: string[] }, { ok: true; removed: number }> = route('POST', '/api/share/take-back');
/** What waits to be added or dismissed, the newest first and without the records themselves. `trouble` tells of a hub that was not reached. */
export const shareInbox: Route<object, { ok: true; items: ReceivedShare[]; trouble?: string }> = route('GET', '/api/share/inbox');
/** `corrected` tells that the user's copy of a template took over what its sender has changed. */
export const acceptItem: Route<
  { id: string },
  { ok: true; createdNew: boolean; corrected?: boolean; entityType: string; entityId: string }
> = route('POST', '/api/share/accept-item');
/** One share, or all that wait; with `ids` those of them that the user saw. */
export const dismissShare: Route<{ id?: string; all?: boolean; ids?: string[] }, { ok: true; removed: number }> = route(
  'POST',
  '/api/share/dismiss',
);

/** `enabled` when this install can share at all, `hasAny` when it has a room. */
export const shareStatus: Route<object, NotifyState & { ok: true; latestShareAt: string; enabled: boolean; hasAny: boolean }> = route(
  'GET',
  '/api/share/status',
);
/** The desktop app found a newer version, which the share light tells of. */
export const newVersion: Route<{ version: string }, { ok: true }> = route('POST', '/api/share/new-version');
export const markRead: Route<{ seenAt: string }, { ok: true }> = route('POST', '/api/share/mark-read');
export const sharedFeed: Route<object, { ok: true; updates: FeedRow[] }> = route('GET', '/api/shared-updates');
export const unreadUpdates: Route<object, { ok: true; unread: number }> = route('GET', '/api/shared-updates/count');
export const clearFeed: Route<object, { ok: true }> = route('POST', '/api/shared-updates/clear');
