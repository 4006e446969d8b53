// Which fields of a record may travel, and which are taken in.
import type { RecSyncView } from '../view.ts';

/** What belongs to the install: who wrote last, how the record is shared, and what its own mailbox, calendar, queue, sequences and buyers’ pages made of it. */
const ownToInstall = new Set(
  `id updatedAt updatedByInstallId syncedFromInstall shareWith teamSyncOff sharedRoomIds sharedToRoom
  inboxGroup inboxUnread inboxFolder inboxArchived inboxDone inboxHidden triaged customerBucketAuto flagColor
  currentSequence inSequence inviteSeqId registeredSeqId followupSeqId noShowSeqId
  remindWeekFuId remindBeforeFuId remindDayFuId waitlistFuId emlPath emlExportedAt trackId accountEmail
  matches matchesAt matchSeen newMatches newMatchesZone buyerFits buyerFitsHigh buyerFitsAt favorited askedToSee
  remindedAt snoozedUntil dismissedAt gcalEventId gcalLink gcalAt gcalResponses gcalSyncedAt gcalError gcalCancelledAt
  audioPath audio file`.split(/\s+/),
);
/** A secretary is none. */
const secret = /token|secret(?!ar)|password/i;
const longestValue = 500_000;

function fits(value: unknown): boolean {
  if (typeof value === 'string') return value.length <= longestValue && !value.startsWith('data:');
  if (!value || typeof value !== 'object') return true;
  try {
    return JSON.stringify(value).length <= longestValue;
  } catch {
    return false;
  }
}

export const mayTravel = (field: string): boolean =>
  Boolean(field) && !field.startsWith('_') && !ownToInstall.has(field) && !secret.test(field);

export function _rsFieldOk({ hub, hubFields }: Pick<RecSyncView, 'hub' | 'hubFields'>, field: string, value: unknown): boolean {
  return mayTravel(field) && (hub || !hubFields.includes(field)) && fits(value);
}

/** The same from the other side: a colleague's app may be older, or not our own. */
export function isTaken({ hubInst, hubFields }: RecSyncView, sender: string, field: string): boolean {
  return mayTravel(field) && (sender === hubInst || !hubFields.includes(field));
}
