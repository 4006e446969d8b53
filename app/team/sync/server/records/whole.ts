// What concerns all records of this install at once: leaving an organization, a repair, and how things stand.
import { setTimeout as sleep } from 'node:timers/promises';
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { tableName, type AnyRecord, type RecordType, type Table, type TableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { pluralLabel } from '#book/records/shared/type-label.ts';
import { leftOrganization } from '../../shared/record-sync.ts';
import type { SyncStatus } from '../../shared/routes.ts';
import { orgRecords, orgRules, purgeHold, teammates, type OrgRecords } from '../door.ts';
import { _rsMembers, _syncLog } from '../members.ts';
import { _rsCfg } from '../view.ts';
import { isChosen, isForNobody } from './audience.ts';
import { _rsClockGet, _rsClockPut, clockId, typeAndId } from './clocks.ts';
import { noteLeaving } from './losses.ts';
import { narrowedId } from './narrowed.ts';
import { recordCycles } from './services.ts';
import { computersKnownId } from './snapshot.ts';
import { _RS_MAIL, _rsSyncableTypes, coreTypes } from './types.ts';

const patienceMs = 3000;
const emptied = ['corp_journal', 'rec_hold', 'rec_offer', 'rec_outbox', 'org_stop'] as const satisfies RecordType[];
const cursors = ['recsync_cursor', 'corp_cursor', 'recsync_push', 'stop_cursor', narrowedId, computersKnownId];

/** The records of a table that a colleague's install gave; with an id, those of that one. */
function syncedIds({ store }: App, table: TableName, installId?: string): string[] {
  store.ensureTable(table);
  const [from, params] = installId ? ['= ?', [installId]] : ["> ''", []];
  return store
    .rawAll<{ id: string }>(`SELECT id FROM "${table}" WHERE ${indexedValue('syncedFromInstall')} ${from}`, params)
    .map(({ id }) => id);
}

const syncedTables = (app: App): TableName[] => [...new Set([..._rsSyncableTypes(app), ..._RS_MAIL])];

/** What the user wrote on the organization's accounts would reach everybody in the next one. Once such an account is back, it goes there again. */
async function keepLeftovers(app: App): Promise<void> {
  const going = new Map(syncedTables(app).flatMap((table) => syncedIds(app, table).map((id) => [id, clockId(table, id)])));
  for (const type of _rsSyncableTypes(app)) {
    const rows = await app.store.findLiteSoon(type, ['companyId', 'partnerId', 'contactId', 'entityId', 'shareWith']);
    for (const { id, shareWith, ...on } of rows) {
      const [under] = Object.values(on).flatMap((one) => going.get(String(one)) ?? []);
      if (!under || going.has(id)) continue;
      await pause();
      const clock = _rsClockGet(app, type, id);
      if (clock) _rsClockPut(app, type, id, { ...clock, under });
      if (isChosen(shareWith)) continue;
      await app.store.patch(type as Table, id, { shareWith: 'none' }, { actor: 'sync' });
    }
  }
}

const historyAtOnce = 200;

/** Takes out of the history what it repeats of records that are removed, and what colleagues changed. */
async function clearHistory({ store }: App, removed: readonly string[]): Promise<void> {
  const [{ last } = { last: null }] = store.rawAll<{ last: number | null }>('SELECT max(rowid) AS last FROM audit_log');
  const ids = JSON.stringify(removed);
  for (let from = 0; from < (last ?? 0); from += historyAtOnce) {
    store.rawRun(
      `UPDATE audit_log SET data = json_set(data, '$.entityName', '', '$.changes', json('[]')) WHERE rowid > ? AND rowid <= ?
       AND json_valid(data) AND (data ->> '$.actor' = 'sync' OR data ->> '$.entityId' IN (SELECT value FROM json_each(?)))`,
      [from, from + historyAtOnce, ids],
    );
    await pause();
  }
}

/** What the user made may still be with colleagues: once they are back, both must know which of its values, or its deletion, is later. */
async function clearClocks({ store }: App): Promise<void> {
  for (const { id, deletedAt } of store.findLite('rec_clock', ['deletedAt'])) {
    await pause();
    const [type, rid] = typeAndId(id);
    if (!deletedAt && type !== 'link' && !store.get(tableName(type), rid)) await store.remove('rec_clock', id).catch(() => {});
  }
}

/** Its id says nothing to anybody. */
const nameOfOrg = (app: App): string => app.loadConfig().recSync?.orgName || 'your organization';

/** Removes what colleagues gave; gives the ids of all that went, also of rows such as the brief that an AI wrote of an account. */
async function removeSynced(app: App): Promise<{ records: number; removed: string[] }> {
  const { store } = app;
  const ownRows = app.gather('rowsByRecord').flatMap((tables) => Object.entries(tables));
  const removed: string[] = [];
  let records = 0;
  for (const table of syncedTables(app)) {
    for (const id of syncedIds(app, table)) {
      await pause();
      const isGone = await store.remove(table, id, { actor: 'sync', reason: leftOrganization }).then(
        () => true,
        () => false,
      );
      if (!isGone) continue;
      records += 1;
      removed.push(id);
      for (const [name, idOf] of ownRows) {
        const [own, ownId] = [tableName(name), idOf(id, table)];
        if (store.get(own, ownId)) await store.remove(own, ownId);
        removed.push(ownId);
      }
    }
  }
  return { records, removed };
}

/** What the organization was not told yet is nothing for another one. */
async function dropUntold({ store, now }: App): Promise<void> {
  const pushedAt = new Date(now()).toISOString();
  for (const { id } of await store.find('journal', { pushedAt: '' })) {
    await pause();
    await store.patch('journal', id, { pushedAt });
  }
  for (const table of emptied) {
    for (const { id } of store.findLite(table, [])) {
      await pause();
      await store.remove(table, id).catch(() => {});
    }
  }
}

async function purge(app: App, reason: string): Promise<{ ok: true; records: number; org: string }> {
  const org = nameOfOrg(app);
  await noteLeaving(app);
  // Unpaired first: what a cycle under way still brings must find the door shut.
  const unpaired = { orgSyncKey: '', orgSyncOrgId: '', orgSyncKeyAt: '', orgSyncEnabled: false, orgSyncHub: false, tsSubs: {} };
  await app.saveConfig(({ recSync }) => ({ ...unpaired, recSync: { ...recSync, leaving: reason } }));
  // While the accounts are still here, so that a stop leaves none of it unmarked.
  await keepLeftovers(app);
  const { records, removed } = await removeSynced(app);
  await clearHistory(app, removed);
  await dropUntold(app);
  await clearClocks(app);
  for (const id of cursors) await app.store.remove('sync_state', id);
  const purged = { purgedAt: new Date(app.now()).toISOString(), purgedFrom: org, purgedReason: reason, purgedRecords: records };
  await app.saveConfig({ recSync: { enabled: false, send: {}, recv: {}, ...purged } });
  app.use(teammates).forget();
  // Where the service can't be reached now, the rules are lifted by the next look at them.
  await app
    .use(orgRules)
    .refresh()
    .catch(() => {});
  const text = `${reason || 'Left the org'} — ${records} synced record(s) and the team feed erased; this install is unpaired.`;
  await _syncLog(app, 'error', text, { err: true, n: records });
  app.broadcast({ type: 'data', tables: { sync_log: 1 } });
  app.log(`[teamsync] purged ${records} synced record(s): ${reason || 'left the org'}`);
  return { ok: true, records, org };
}

export function makeOrgRecords(app: App): OrgRecords {
  let isPurging = false;
  return {
    async _rsPurgeOrgData(reason = '') {
      if (isPurging) return { ok: false, error: 'purge already running' };
      isPurging = true;
      try {
        return await purge(app, reason);
      } catch (error) {
        return { ok: false, error: reasonOf(error) };
      } finally {
        isPurging = false;
      }
    },
    async _rsOnNotMember(where) {
      try {
        const { orgSyncOrgId: paired, claimedOrgId } = app.loadConfig();
        // A membership elsewhere is a wrong pairing, and nobody was removed.
        if (!paired || (claimedOrgId && claimedOrgId !== paired)) return;
        if (await app.use(purgeHold).holdPurge()) return;
        // Looking for a hold may have erased it all, as the organization asks.
        if (!app.loadConfig().orgSyncOrgId) return;
        app.log(`[teamsync] no member of ${paired} any more, says ${where}`);
        await app.use(orgRecords)._rsPurgeOrgData(`Removed from ${nameOfOrg(app)}`);
      } catch (error) {
        app.log(`[teamsync] the records of an organization that was left are still here: ${reasonOf(error)}`);
      }
    },
  };
}

/** Goes on with an erase that a stop or a failure cut short. */
export async function finishLeaving(app: App): Promise<void> {
  const { leaving } = app.loadConfig().recSync ?? {};
  if (leaving !== undefined && !app.config.isLocked()) await app.use(orgRecords)._rsPurgeOrgData(leaving);
}

/** Takes back records that wrongly say they came from this very install. */
export async function _rsRepairSelfSynced(app: App): Promise<void> {
  const { installId } = app.loadConfig();
  if (!installId) return;
  let repaired = 0;
  for (const table of syncedTables(app)) {
    for (const id of syncedIds(app, table, installId)) {
      await pause();
      if (await app.store.patch(table, id, { syncedFromInstall: undefined }, { actor: 'sync' })) repaired += 1;
    }
  }
  if (repaired) app.log(`[recsync] ${repaired} record(s) said they came from this install; marked as ours again`);
}

/** Every window asks when it starts, so all of this is counted by the database. `fresh` asks the organization for its members now. */
export async function _rsStatus(app: App, fresh = false): Promise<SyncStatus> {
  const { store, use } = app;
  const view = use(_rsCfg)();
  const { claimedOrgId = '', recSync = {} } = app.loadConfig();
  const { purgedAt, purgedFrom = '', purgedReason = '', purgedRecords = 0 } = recSync;
  // Whoever is back in it has the records again.
  const isBack = view.paired && recSync.orgName === purgedFrom;
  const types = _rsSyncableTypes(app);
  const known = use(customTypes).all();
  const keptOff = types.reduce((sum, type) => {
    store.ensureTable(type);
    const [row] = store.rawAll<{ n: number }>(`SELECT count(*) AS n FROM "${type}" WHERE ${indexedValue('teamSyncOff')} = 1`);
    return sum + (row?.n ?? 0);
  }, 0);
  const renewed = view.paired && fresh && use(teammates).members(true);
  if (renewed) await Promise.race([renewed, sleep(patienceMs, undefined, { ref: false })]);
  const lately = view.paired ? await _rsMembers(app) : [];
  // Whoever has invited their first colleague looks for them at once.
  const members = view.paired && !fresh && lately.every((member) => member.me) ? await _rsMembers(app, true) : lately;
  const { key: _key, paired, enabled, on, orgId, follows, team, teams, hub, installId: me, send, recv, ...settings } = view;
  return {
    ok: true,
    ...settings,
    purged: purgedAt && !isBack ? { at: purgedAt, from: purgedFrom, reason: purgedReason, records: purgedRecords } : null,
    seatOrg: claimedOrgId,
    orgMismatch: Boolean(paired && claimedOrgId && orgId !== claimedOrgId),
    paired,
    enabled,
    on,
    orgId,
    types: types.map((type) => ({
      type,
      label: pluralLabel(type, known.get(type)),
      count: store.count(type),
      send: send[type] !== false,
      recv: recv[type] !== false,
      core: coreTypes.includes(type),
    })),
    pending: store.count('rec_outbox'),
    keptOff,
    state: {
      lastPull: store.get('sync_state', 'recsync_cursor')?.at ?? '',
      lastPush: store.get('sync_state', 'recsync_push')?.at ?? '',
      ...use(recordCycles).done,
    },
    follows: follows ?? null,
    team: team ?? null,
    teams,
    hub,
    offers: store.findLite('rec_offer', ['status']).filter(({ status }) => status === 'offered').length,
    isAdmin: use(teammates).isAdmin(),
    me,
    members: members.filter((member) => !member.me),
  };
}

/**
 * Keeps some records to oneself, or shares them again; gives how many changed. Where records reach nobody unless they are
 * shared, this is what shares them, with everyone.
 */
export async function flag(app: App, type: TableName, ids: readonly string[], off: boolean): Promise<number> {
  const view = app.use(_rsCfg)();
  let changed = 0;
  for (const id of ids) {
    await pause();
    const record = app.store.get(tableName(type), id) as AnyRecord | null;
    const isNew = record !== null && !off && isForNobody(app, type, record, view);
    if (!record || (Boolean(record.teamSyncOff) === off && !isNew)) continue;
    await app.store.patch(type, id, { teamSyncOff: off || undefined, ...(isNew && { shareWith: 'org' }) });
    changed += 1;
  }
  return changed;
}
