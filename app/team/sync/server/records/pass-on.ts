/** What is taken from colleagues, and who else hears of it. */
import type { App } from '#core/server/app.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import type { Audience } from '../../shared/record-sync.ts';
import { _rsRootOf } from '../accounts.ts';
import type { RecSyncView } from '../view.ts';
import { _rsAudOf } from './audience.ts';
import { _RS_MAIL, isSyncable } from './types.ts';

export const isTaking = (app: App, type: string, { recv }: RecSyncView): type is TableName =>
  recv[type] !== false && (isSyncable(app, type) || _RS_MAIL.includes(type as TableName));

/** Who gets the record from this install alone, as it is this user's. What goes to everyone is also for those who join later. */
export function others(aud: Audience, sender: string | undefined): Audience {
  const rest = aud === 'org' ? aud : aud?.filter((id) => id !== sender);
  return rest?.length ? rest : undefined;
}

/**
 * Who hears from here what a colleague did: that comes to the record's owner alone, or to that of its account, who passes it on with
 * its own times.
 */
export function passedOnTo(
  app: App,
  table: string,
  record: AnyRecord,
  sender: string | undefined,
  view: RecSyncView,
  reach: typeof _rsAudOf = _rsAudOf,
): Audience {
  const isAnothers = record.syncedFromInstall && _rsRootOf(app, table, record).rec.syncedFromInstall;
  return view.on && !isAnothers ? others(reach(app, table, record, view), sender) : undefined;
}
