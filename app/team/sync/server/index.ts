import type { App } from '#core/server/app.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { provide, type ServerFeature } from '#core/server/feature.ts';
import { wall } from '#mail/filing/server/door.ts';
import { teamStops } from '#outreach/sequences/server/door.ts';
import { teamMail } from '#outreach/tracking/server/door.ts';
import { _rsSideOk, companySides, forOthers, makeCompanySides } from './accounts.ts';
import { orgRecords, recordSync, teamJournal, teammates, type RecordSync } from './door.ts';
import { makeTeamJournal } from './journal/cycles.ts';
import { _tsJournalCall, _tsJournalEmailOut, _tsJournalFromWrite, journal, makeJournal } from './journal/journal.ts';
import { makeTeamStops, noteAllowed, stopNewcomer } from './journal/stops.ts';
import { _syncLog } from './members.ts';
import { makeRecordCycles } from './records/cycles.ts';
import { _rsFieldOk } from './records/fields.ts';
import { isTakingIn } from './records/apply.ts';
import { keepReach } from './records/left-behind.ts';
import { handOver } from './records/left-tasks.ts';
import { moveClocks } from './records/new-names.ts';
import { _rsAudOf, isStillOwn, missedBy } from './records/audience.ts';
import { _rsClockGet } from './records/clocks.ts';
import { _rsLinkHook } from './records/links.ts';
import { _rsFromWrite } from './records/outgoing.ts';
import { _rsQueue } from './records/queue.ts';
import { _rsMailErased, _rsQueueMailAfterSend } from './records/sent-mail.ts';
import { recordCycles } from './records/services.ts';
import { finishBeginning } from './records/snapshot.ts';
import { _RS_MAIL, _rsSyncableTypes, coreTypes } from './records/types.ts';
import { _rsRepairSelfSynced, finishLeaving, makeOrgRecords } from './records/whole.ts';
import { makeTeamRelay, teamRelay } from './relay.ts';
import { followAccountName } from './on-account.ts';
import { answerSync } from './routes.ts';
import { makeTeammates } from './teammates.ts';
import { _rsCfg, make_rsCfg } from './view.ts';

const minute = 60_000;
const hour = 60 * minute;

const ofOrganization = new Set(['claimedOrgId', 'orgId', 'orgSyncKey', 'orgSyncOrgId', 'orgSyncKeyAt', 'orgSyncHub', 'recSync']);

async function syncRecords(app: App): Promise<void> {
  const { use } = app;
  await finishLeaving(app);
  if (!use(_rsCfg)().on) return;
  await use(recordCycles)._rsPushCycle();
  await use(recordCycles)._rsPullCycle();
}

function makeRecordSync(app: App): RecordSync {
  const { use } = app;
  return {
    cfg: use(_rsCfg),
    sideMap: () => use(wall)._wallSideMap(),
    syncableTypes: () => _rsSyncableTypes(app),
    MAIL: _RS_MAIL,
    audOf: (type, record) => (isStillOwn(type, record) ? undefined : _rsAudOf(app, type, record, use(_rsCfg)())),
    missedBy: (task) => missedBy(app, task as AnyRecord, use(_rsCfg)()),
    sideOk: (type, record, sideOf) => _rsSideOk(app, type, record, sideOf),
    clockGet: (type, id) => _rsClockGet(app, type, id),
    forOthers: (type, record) => forOthers(app, type, record),
    fieldOk: (field, value) => _rsFieldOk(use(_rsCfg)(), field, value),
    queue: (change) => _rsQueue(app, change),
    pushCycle: () => use(recordCycles)._rsPushCycle(),
    pullCycle: () => use(recordCycles)._rsPullCycle(),
    syncLog: (...given) => _syncLog(app, ...given),
  };
}

export const teamSync: ServerFeature = {
  services: [
    provide(teammates, makeTeammates),
    provide(_rsCfg, make_rsCfg),
    provide(companySides, makeCompanySides),
    provide(teamRelay, makeTeamRelay),
    provide(journal, makeJournal),
    provide(teamJournal, makeTeamJournal),
    provide(teamStops, makeTeamStops),
    provide(recordCycles, makeRecordCycles),
    provide(orgRecords, makeOrgRecords),
    provide(recordSync, makeRecordSync),
    provide(teamMail, (app) => ({
      _tsJournalEmailOut: (info) => _tsJournalEmailOut(app, info),
      _rsQueueMailAfterSend: (info) => _rsQueueMailAfterSend(app, info),
    })),
  ],
  routes: answerSync,
  config: {
    secrets: ['orgSyncKey'],
    // Whoever could end the membership by saving a setting, or call themselves the hub, would be held to no rule.
    fromPage: (sent) => Object.fromEntries(Object.entries(sent).filter(([key]) => !ofOrganization.has(key))),
  },
  handOver: [handOver],
  setElsewhere({ use }) {
    const { paired, hub, hubFields } = use(_rsCfg)();
    return paired && !hub ? hubFields : [];
  },
  syncTables: ['corp_journal', 'rec_hold', 'rec_offer', 'rec_outbox', 'rec_clock'],
  wiping: { along: { company: ['journal'] } },
  tables: {
    unaudited: ['journal', 'corp_journal', 'rec_outbox', 'rec_clock', 'rec_hold', 'rec_offer', 'sync_state', 'sync_log', 'org_stop'],
    inTransit: ['rec_outbox', 'rec_clock', 'rec_hold', 'rec_offer'],
    indexed: {
      journal: ['pushedAt', 'about', 't', 'companyId'],
      corp_journal: ['t', 'account'],
      rec_hold: ['root', 'rk'],
      rec_clock: ['under'],
      ...Object.fromEntries(coreTypes.map((type) => [type, ['syncedFromInstall', 'teamSyncOff']])),
      email_send: ['syncedFromInstall'],
    },
  },
  calls: { _tsJournalCall: (call, app) => _tsJournalCall(app, call) },
  onFieldsRenamed: (type, names, app) => moveClocks(app, type, names),
  onWrite(write, app) {
    app.use(companySides).noteWrite(write);
    _rsFromWrite(app, write);
    _rsMailErased(app, write);
    return Promise.all([
      noteAllowed(app, write),
      _tsJournalFromWrite(app, write),
      stopNewcomer(app, write),
      followAccountName(app, write),
      keepReach(app, write),
    ]);
  },
  onLink(change, app) {
    if (!isTakingIn()) _rsLinkHook(app, change);
  },
  start(app) {
    app.after('records that were taken for a colleague’s', minute, () => _rsRepairSelfSynced(app));
    app.after('what is left to send to the team', 2 * minute, () => finishBeginning(app));
    app.every('the records of the team', minute, () => syncRecords(app));
    app.every('the rules of the organization', 10 * minute, () => app.use(teammates).members(true));
    app.every('the team journal', hour, () => app.use(teamJournal).push());
    app.every('the team feed', 10 * minute, () => app.use(teamJournal)._tsCorpCycle());
  },
};
