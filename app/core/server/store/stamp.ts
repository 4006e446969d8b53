import type { AnyRecord } from '#core/shared/records.ts';
import type { Self } from '../self.ts';
import type { Incoming } from '../store.ts';

/** What a write by the user never changes once it is stored, however the name is spelled. */
const LOCKED_FIELDS = /^(createdAt|createdBy|createdByInstallId|syncedFromInstall)$/i;

/** Stamps a record with this write and keeps what was stored of its creation, in place. */
export function stamp({ record, previous, actor }: Incoming, self: Self): void {
  const { createdAt, createdByInstallId, createdBy, updatedByInstallId } = record;
  if (previous && actor === 'user') keepLocked(record, previous);
  const now = new Date().toISOString();
  // Of a colleague's record an edit may come before the rest, which tells when it was really made.
  const isOlder = actor === 'sync' && previous?.createdAt && createdAt && createdAt < previous.createdAt;
  record.createdAt = isOlder ? createdAt : previous?.createdAt || (createdAt ?? now);
  record.createdByInstallId = previous?.createdByInstallId || createdByInstallId || self.installId;
  record.createdBy = previous?.createdBy || createdBy || self.name || self.email;
  record.updatedAt = now;
  record.updatedByInstallId = self.installId || updatedByInstallId || '';
}

function keepLocked(record: AnyRecord, previous: AnyRecord): void {
  for (const field of Object.keys(record)) {
    if (!LOCKED_FIELDS.test(field)) continue;
    if (field in previous) record[field] = previous[field];
    else delete record[field];
  }
}
