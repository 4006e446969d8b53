import type { InboxBucket } from '../../shared/inbox-lists.ts';

export type Counts = Pick<InboxBucket, 'inCount' | 'outCount' | 'total' | 'unread' | 'lastAt' | 'lastInAt'>;

export const noCounts = (): Counts => ({ inCount: 0, outCount: 0, total: 0, unread: 0, lastAt: '', lastInAt: '' });

/** Counts one mail into a bucket, or a group of `n` of which `unread` are unread. */
export function _ctTallyOne(bucket: Counts, at: string, dir: 'in' | 'out', unread: number, n = 1): void {
  bucket.total += n;
  if (at > bucket.lastAt) bucket.lastAt = at;
  if (dir !== 'in') return void (bucket.outCount += n);
  bucket.inCount += n;
  bucket.unread += unread;
  if (at > bucket.lastInAt) bucket.lastInAt = at;
}
