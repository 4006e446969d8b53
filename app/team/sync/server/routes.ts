import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName, tableName, type AnyRecord } from '#core/shared/records.ts';
import { onlyGiven } from '#core/shared/only-filled.ts';
import { _rsMemberLabel } from '../shared/people.ts';
import type { RecSync, Team } from '../shared/record-sync.ts';
import * as routes from '../shared/routes.ts';
import { _rsRootOf, _rsSideOk, isKept } from './accounts.ts';
import { afterOther, teamJournal, teammates } from './door.ts';
import { _rsMembers } from './members.ts';
import { adopt, teamOn } from './on-account.ts';
import { _tsCallOrgOp, OrgRefusal } from './org-function.ts';
import { _rsFollowSet, _rsOfferAct, _rsOffers } from './records/offers.ts';
import { hadBy, _rsAudOf, isChosen } from './records/audience.ts';
import { noteNarrowed } from './records/narrowed.ts';
import { recordCycles } from './records/services.ts';
import { _rsSnapshot, beginSharing } from './records/snapshot.ts';
import { isSyncable } from './records/types.ts';
import { _rsStatus, flag } from './records/whole.ts';
import { _rsCfg, isInstallId, type RecSyncView } from './view.ts';

const recordType = z.string().refine(isTableName, 'is no record type');
const ids = z.array(z.string()).max(1000);
const switches = z.record(z.string(), z.boolean()).optional();
const place = { type: recordType, id: z.string().min(1) };
const notPaired = 'pair this install with your team first';

async function saveSettings(app: App, { follows, ...sent }: routes.SyncSettings): Promise<{ ok: true; seeded?: routes.Seeded }> {
  const before = app.use(_rsCfg)();
  if (follows !== undefined) await _rsFollowSet(app, { list: follows });
  const changed = onlyGiven(sent) as Partial<RecSync>;
  if (Object.keys(changed).length) {
    await app.saveConfig(({ recSync = {} }) => {
      const { send, recv } = changed;
      const begins = changed.enabled && !before.enabled && { snapshotAt: '' };
      return { recSync: { ...recSync, ...changed, ...begins, send: { ...recSync.send, ...send }, recv: { ...recSync.recv, ...recv } } };
    });
  }
  const now = app.use(_rsCfg)();
  const isForAll = ({ enabled, defaultAud }: RecSyncView): boolean => enabled && defaultAud === 'org';
  if (isForAll(before) && !isForAll(now)) noteNarrowed(app, '*');
  // Those whom records reach by themselves now may lack what was written, or taken back, before.
  if (before.enabled && now.enabled && now.defaultAud !== before.defaultAud && now.defaultAud !== 'none')
    app.after('everything for those whom it reaches now', 0, () => _rsSnapshot(app));
  // What was written while a type stayed here has yet to leave.
  const opened = Object.keys(changed.send ?? {}).filter((type) => changed.send![type] && before.send[type] === false);
  if (opened.length) app.after('the records of a type that is sent again', 0, () => _rsSnapshot(app, opened));
  if (!changed.enabled || before.enabled) return { ok: true };
  const seeded = await beginSharing(app);
  return { ok: true, ...(seeded && { seeded }) };
}

/** Whoever has left is still known by name. */
async function nameOf(app: App, members: readonly routes.Member[], installId: string): Promise<string> {
  const isMember = members.some((one) => one.installId === installId);
  return (!isMember && (await app.use(teammates)._fcNameOf(installId))) || _rsMemberLabel(members, installId);
}

async function reachOf(app: App, type: string, record: AnyRecord): Promise<routes.Reach> {
  const view = app.use(_rsCfg)();
  const { paired } = view;
  if (!paired) return { ok: true, paired, keptOff: false, audience: null, isForCircle: false, labels: [], sharedBy: null };
  const members = await _rsMembers(app);
  const root = _rsRootOf(app, type, record);
  const { shareWith, syncedFromInstall } = root.rec;
  const own = app.use(teammates).ownInstalls();
  // What the user made on their other computer goes to those whom it reaches from there.
  const reaches = syncedFromInstall && own.has(syncedFromInstall) ? hadBy : _rsAudOf;
  const audience = (_rsSideOk(app, type, record) && reaches(app, type, record, view)) || null;
  const others = Array.isArray(audience) ? audience.filter((id) => !own.has(id)) : [];
  const choice = isChosen(shareWith) ? shareWith : !syncedFromInstall && view.enabled && view.defaultAud;
  // Its account may be a colleague's all the same.
  const from = record.syncedFromInstall;
  return {
    ok: true,
    paired,
    keptOff: isKept(app, type, record, root),
    audience: audience === 'org' || others.length ? audience : null,
    isForCircle: String(choice) === 'circle',
    labels: [...new Set(others.map((id) => _rsMemberLabel(members, id)))],
    sharedBy: from && !own.has(from) ? { label: await nameOf(app, members, from) } : null,
  };
}

/** A rule of the organization, as its service keeps it; every install reads it from there. */
async function changeRules<Answer extends object>(app: App, op: string, change: object): Promise<Answer> {
  const { orgId } = app.use(_rsCfg)();
  const answer = await _tsCallOrgOp<Answer>(app, 'Change a rule of your organization', { op, orgId, ...change });
  await app.use(teammates).members(true);
  return answer;
}

const otherMethods = (['PUT', 'DELETE'] as const).map((method) =>
  answer({ method, path: routes.shareDefault.path }, z.unknown(), () => refuse(405, 'GET or POST')),
);

export const answerSync: Answered[] = [
  answer(routes.syncStatus, { fresh: z.stringbool().optional() }, ({ fresh }, app) => _rsStatus(app, fresh)),
  answer(
    routes.saveSyncSettings,
    {
      enabled: z.boolean().optional(),
      send: switches,
      recv: switches,
      defaultAud: z.enum(['org', 'circle', 'none']).optional(),
      circle: ids.optional(),
      follows: z.union([z.string(), ids]).optional(),
    },
    (sent, app) => saveSettings(app, sent),
  ),
  answer(routes.syncNow, {}, async (_, { use }) => {
    const push = await afterOther(use(recordCycles)._rsPushCycle);
    return { ok: true, push, pull: await afterOther(use(recordCycles)._rsPullCycle) };
  }),
  answer(routes.sendEverything, {}, (_, app) => _rsSnapshot(app)),
  answer(routes.flagRecords, { type: recordType, ids: z.array(z.string()), off: z.boolean() }, async ({ type, ids: chosen, off }, app) => {
    if (!isSyncable(app, type)) return { ok: false, error: 'Records of this type are not shared with a team.' };
    return { ok: true, changed: await flag(app, type, chosen, off) };
  }),
  answer(routes.syncLog, {}, (_, { store }) => {
    return {
      ok: true,
      rows: store
        .getAll('sync_log')
        .toSorted((a, b) => b.at.localeCompare(a.at))
        .slice(0, 100),
    };
  }),

  answer(routes.recordReach, place, ({ type, id }, app) => {
    const record = app.store.get(tableName(type), id) as AnyRecord | null;
    return record ? reachOf(app, type, record) : refuse(404, 'That record is not on file any more.');
  }),
  answer(
    routes.setReach,
    { ...place, shareWith: z.union([z.string(), z.array(z.string()).max(50)]), keep: z.boolean() },
    async ({ type, id, shareWith, keep }, app) => {
      const record = app.store.get(tableName(type), id) as AnyRecord | null;
      if (!record) return refuse(404, 'That record is not on file any more.');
      // An audience belongs to the account; what is under it can only be kept out.
      const root = _rsRootOf(app, type, record);
      if (!keep) await app.store.patch(tableName(root.type), root.rec.id, { shareWith, teamSyncOff: undefined });
      if (keep || root.rec.id !== id) await app.store.patch(tableName(type), id, { teamSyncOff: keep || undefined });
      return { ok: true };
    },
  ),
  answer(routes.readOffers, {}, (_, app) => _rsOffers(app)),
  answer(routes.settleOffer, { root: z.string(), action: z.string(), follow: z.boolean().optional() }, ({ root, action, follow }, app) =>
    _rsOfferAct(app, root, action, follow),
  ),
  answer(routes.teamOnAccount, place, async ({ type, id }, app) => ({
    ok: true,
    paired: app.use(_rsCfg)().paired,
    ...(await teamOn(app, tableName(type), id)),
  })),
  answer(routes.adoptContact, { eid: z.string() }, ({ eid }, app) => adopt(app, eid)),
  answer(routes.subscribe, { installId: z.string(), email: z.string(), on: z.boolean() }, async ({ installId, email, on }, app) => {
    if (!isInstallId(installId)) return { ok: false, error: 'That is not a teammate’s computer.' };
    const theirs = (await _rsMembers(app)).filter((member) => email && member.email === email);
    const chosen = Object.fromEntries([installId, ...theirs.map((member) => member.installId)].map((id) => [id, on]));
    await app.saveConfig(({ tsSubs }) => ({ tsSubs: { ...tsSubs, ...chosen } }));
    return { ok: true };
  }),
  answer(routes.pullFeed, { force: z.boolean().optional() }, (_, { use }) => afterOther(use(teamJournal)._tsCorpCycle)),

  answer(
    routes.saveTeam,
    { managerInstallId: z.string().min(1), of: z.union([z.literal('*'), ids, z.null()]) },
    async ({ managerInstallId, of }, app) => {
      try {
        const { of: team = null } = await changeRules<{ of?: Team | null }>(app, 'setTeam', { managerInstallId, of });
        return { ok: true, of: team };
      } catch (error) {
        return { ok: false, error: reasonOf(error) };
      }
    },
  ),
  answer(
    routes.saveOrgRules,
    { backup: z.enum(['include', 'exclude']).optional(), hubFields: z.array(z.string().max(100)).max(200).optional() },
    async (rules, app) => {
      try {
        const { policy } = await changeRules<{ policy: { hubFields: string[] } }>(app, 'orgPolicySet', rules);
        return { ok: true, hubFields: policy.hubFields };
      } catch (error) {
        return { ok: false, error: reasonOf(error) };
      }
    },
  ),

  answer(routes.shareDefault, {}, (_, app) => {
    return { ok: true, paired: app.use(_rsCfg)().paired, share: app.loadConfig().recSync?.orgShare === 'org' ? 'org' : 'own' };
  }),
  answer(routes.setShareDefault, { share: z.string() }, async ({ share }, app) => {
    if (!app.use(_rsCfg)().paired) return refuse(400, notPaired);
    if (share !== 'org' && share !== 'own') return refuse(400, 'share: org (everyone shares) or own (each person chooses)');
    try {
      const { policy } = await changeRules<{ policy?: { share?: string } }>(app, 'orgPolicySet', { share });
      if (!policy?.share) return refuse(502, 'The organization service does not know this setting yet (it needs its update).');
      const isAll = policy.share === 'org';
      app.log(isAll ? 'Everyone in the organization shares new records with everyone' : 'Each person chooses who their new records reach');
      return { ok: true, share: isAll ? 'org' : 'own' };
    } catch (error) {
      const sentence = reasonOf(error);
      return refuse(error instanceof OrgRefusal && /hub|admin/i.test(sentence) ? 403 : 502, sentence);
    }
  }),
  ...otherMethods,
];
