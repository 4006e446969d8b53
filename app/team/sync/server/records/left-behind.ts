// What stays on file once its account is deleted would reach everybody, as records without an account do.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { _coSideOf, type WorkEvidence } from '#mail/filing/shared/wall.ts';
import { _rsRootOf, isAccount } from '../accounts.ts';
import { _rsCfg } from '../view.ts';
import { _rsClockGet } from './clocks.ts';
import { isChosen } from './audience.ts';
import { _rsQueueTree, under } from './tree.ts';
import { _rsSyncableTypes } from './types.ts';

const reason = 'its account was deleted';

/** Whom a deleted record reached, unless that was everybody whom a record reaches by itself. */
function reachOf(app: App, { table, record }: Write, evidence?: WorkEvidence): AnyRecord['shareWith'] {
  const isLife = isAccount(table) && _coSideOf({ ...record, ...(table === 'partner' && { isPartner: true }) }, evidence) === 'life';
  if (record.teamSyncOff || isLife) return 'none';
  if (isChosen(record.shareWith)) return record.shareWith;
  if (!isAccount(table) || !record.syncedFromInstall || !app.use(_rsCfg)().on) return undefined;
  const aud = _rsClockGet(app, table, record.id)?.aud;
  return aud === 'org' ? undefined : [record.syncedFromInstall, ...(aud ?? [])];
}

/** Lets what hung off a deleted record reach nobody new. Its account’s own choice holds again once that is back. */
export async function keepReach(app: App, write: Write): Promise<void> {
  const { action, table, record, into } = write;
  if (action !== 'delete' || into || table === 'note' || table === 'activity') return;
  const isColleagues = isAccount(table) && Boolean(record.syncedFromInstall) && app.use(_rsCfg)().on;
  if (!isColleagues && !reachOf(app, write)) return;
  const left = new Map<TableName, AnyRecord[]>();
  for (const type of _rsSyncableTypes(app)) left.set(type, await under(app, type, record));
  const has = (type: string): boolean => Boolean(left.get(type as TableName)?.length);
  const choice = reachOf(app, write, { contacts: has('contact'), opps: has('opportunity'), leads: has('lead') });
  if (!choice && !isColleagues) return;
  for (const [type, rows] of left) {
    for (const row of rows) {
      await pause();
      if (row.teamSyncOff || row.syncedFromInstall || isChosen(row.shareWith)) continue;
      // It went to the account's owner alone, who passed it on, unless the account was gone there by then.
      if (!choice) {
        await _rsQueueTree(app, type, row.id);
        continue;
      }
      const isAlone = _rsRootOf(app, type, row).rec.id === row.id;
      if (isAlone) await app.store.patch(type, row.id, { shareWith: choice }, { actor: 'system', reason });
      else if (choice === 'none') await app.store.patch(type, row.id, { teamSyncOff: true }, { actor: 'system', reason });
    }
  }
}
