import { setTimeout as pause } from 'node:timers/promises';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { afterOther, teamJournal, teammates, type Cycle } from '#team/sync/server/door.ts';
import { standing as thoseThatHold, type TeamEntry } from '#team/sync/shared/journal.ts';
import * as routes from '../shared/routes.ts';
import { checkAgain, claimTheHub, joinByInvite, mint, ownPairing, pairingOf, pendingOf } from './joining.ts';
import { standing } from './standing.ts';

/** A cycle that had nothing it may do says so beside a refusal's words. */
function toldOf<Done extends object>(cycle: Cycle<Done> | undefined): ({ ok: true } & Done) | Reply {
  if (cycle?.ok) return cycle;
  const { skipped, error } = cycle ?? { skipped: 'the team journal is not part of this app' };
  return refuse(200, error ?? skipped ?? '', skipped ? { skipped } : {});
}

function latest({ store, use }: App, limit: number): { ok: true; count: number; events: routes.TeamEvent[] } {
  const own = use(teammates).ownInstalls();
  store.ensureTable('corp_journal');
  // An entry is withdrawn by a later one, so whatever withdraws one of these is among them.
  const rows = store.rawAll<{ data: string }>(`SELECT data FROM corp_journal ORDER BY ${indexedValue('t')} DESC LIMIT ?`, [4 * limit]);
  const entries = thoseThatHold(rows.map(({ data }) => JSON.parse(data) as TeamEntry)).filter(({ kind }) => kind !== 'note_retract');
  return {
    ok: true,
    count: store.count('corp_journal'),
    events: entries.slice(0, limit).map(({ kind, entityRef, payload, authorEmail, t, installId: by }) => {
      return { kind, entityRef, payload, authorEmail, t, mine: own.has(by) };
    }),
  };
}

const patienceMs = 3000;

/** While the service doesn't answer, a membership stands. */
async function isRemoved(app: App): Promise<boolean> {
  const asked = app.use(standing).read();
  const told = await Promise.race([asked.catch(() => undefined), pause(patienceMs, undefined, { ref: false })]);
  return told?.notMember === true;
}

export const pairingRoutes: Answered[] = [
  answer(routes.pairingState, {}, async (_, app) => {
    const config = app.loadConfig();
    const { claimedOrgId, orgSyncHub, orgSyncEnabled } = config;
    const paired = Boolean(pairingOf(config));
    const wasRemoved = Boolean(claimedOrgId) && !paired && (await isRemoved(app));
    const isMember = Boolean(claimedOrgId) && !wasRemoved;
    return { ok: true, paired, isMember, wasRemoved, isHub: orgSyncHub === true, isOn: orgSyncEnabled === true };
  }),
  answer(routes.mintKey, {}, async (_, app) => {
    const fingerprint = await mint(app);
    app.use(standing).changed();
    return { ok: true, fingerprint };
  }),
  answer(routes.pairingKey, {}, (_, app) => ({ ok: true, pairing: ownPairing(app) })),
  answer(routes.claimHub, {}, async (_, app) => {
    await claimTheHub(app);
    app.use(standing).changed();
    return { ok: true };
  }),
  answer(routes.enableSync, { enabled: z.boolean() }, async ({ enabled }, app) => {
    await app.saveConfig({ orgSyncEnabled: enabled });
    return { ok: true, enabled };
  }),
  answer(routes.joinTeam, { invite: z.string().max(1000), force: z.boolean().optional() }, async ({ invite, force }, app) => {
    const joined = await joinByInvite(app, invite, { force });
    app.use(standing).changed();
    return joined;
  }),
  answer(routes.pendingJoin, {}, (_, app) => {
    const { invite: _invite, ...pending } = pendingOf(app.loadConfig()) ?? {};
    return { ok: true, pending: 'orgId' in pending ? pending : null };
  }),
  answer(routes.checkJoin, {}, async (_, app) => {
    const answered = await checkAgain(app);
    app.use(standing).changed();
    return answered;
  }),
  answer(routes.pullJournal, { force: z.boolean().optional() }, async (_, app) => toldOf(await afterOther(app.use(teamJournal).pullAsHub))),
  answer(routes.pushJournal, { force: z.boolean().optional() }, async (_, app) => toldOf(await afterOther(app.use(teamJournal).push))),
  answer(routes.teamEvents, { limit: z.coerce.number().int().positive().max(200).optional() }, ({ limit = 50 }, app) => latest(app, limit)),
];
