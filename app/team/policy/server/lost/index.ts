// Computers that were marked lost: the check that every install makes, the marks that administrators set, and what follows.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';
import { _orgFnCall, _tsCallOrgOp, recordSync } from '#team/sync/server/door.ts';
import { ownOrganization } from '#team/sync/shared/config.ts';
import * as routes from '../../shared/lost.ts';
import { installErase, offboard } from '../door.ts';
import { makeHandOver } from './hand-over.ts';
import { makeRestoring } from './restore.ts';

const CHECK_EVERY = 30 * 60_000;
const WORK_EVERY = 10 * 60_000;

export interface LostDevice {
  check(why: string): Promise<routes.Checked>;
  markLost(lost: string, handTo: string, cancel: boolean): Promise<{ ok: true; handTo?: string; kept?: true } | Refused>;
  lostList(): Promise<routes.LostComputer[]>;
  restoreNow(why: string): Promise<routes.Restored>;
  handOverNow(why: string): Promise<routes.HandedOver>;
  state(): routes.LostState;
}
export const _lostDevice: Service<LostDevice> = service('lost computers');

const isInstallId = (text: string): boolean => /^inst_[0-9a-f]{8,32}$/.test(text);

function createLostDevice(app: App): LostDevice {
  const { log, use } = app;
  const restoring = makeRestoring(app);
  const handOverNow = makeHandOver(app);
  let lastCheck = '';
  let lastError = '';

  async function check(why: string): Promise<routes.Checked> {
    const erasing = use(installErase);
    if (erasing.isErasing()) return { ok: false, busy: true };
    // What fails here is told at the next check.
    await erasing.tell().catch(() => {});
    const { installId, restoredAt } = app.loadConfig();
    if (!installId || erasing.wiped()) return { ok: true, wipe: false };
    let said: routes.WipeAnswer;
    try {
      said = await _tsCallOrgOp<routes.WipeAnswer>(app, 'Ask whether this computer was marked lost', {
        op: 'installWipeCheck',
        restoredAt,
      });
    } catch (error) {
      const reason = reasonOf(error);
      if (reason !== lastError) log(`[lost] could not ask whether this computer was marked lost (${why}): ${reason}`);
      lastError = reason;
      return { ok: false, error: reason };
    }
    [lastCheck, lastError] = [new Date(app.now()).toISOString(), ''];
    if (!said.wipe) {
      await use(offboard)
        .seen(said, why)
        .catch(() => {});
      return { ok: true, wipe: false };
    }
    const { by, orgName, org, nonce } = said;
    const whose = orgName || org ? ` of ${orgName || org}` : '';
    log(`[lost] this computer was marked lost by ${by || 'an org admin'}${whose} -- erasing everything zovira keeps here`);
    return erasing.erase({ why: 'lost', ...(by && { by }), ...(orgName && { orgName }), ...(org && { org }), ...(nonce && { nonce }) });
  }

  return {
    check,
    handOverNow,
    restoreNow: restoring.restoreNow,
    async markLost(lost, handTo, cancel) {
      const orgId = ownOrganization(app.loadConfig());
      if (!orgId) return { ok: false, error: 'This computer is not in an organization.' };
      if (!cancel) {
        const seat = { orgId: app.loadConfig().claimedOrgId || orgId, memberInstallId: lost, status: 'inactive' };
        // The mark frees the seat too, so a failure here holds up nothing.
        const freed = await _orgFnCall(app, 'Free the seat of a lost computer', 'setMemberStatus', seat).catch((error: unknown) => {
          return { ok: false, error: reasonOf(error) };
        });
        if (!freed.ok) log(`[lost] seat not freed yet: ${freed.error}`);
      }
      const order = { op: 'orgLostDevice', orgId, lost, ...(cancel ? { cancel } : handTo && { handTo }) };
      const said = await _tsCallOrgOp<{ handTo?: string; kept?: true }>(
        app,
        'Mark a computer of your organization lost, or take that back',
        order,
      );
      const text = cancel ? `Took back "lost" on ${lost}` : `Marked ${lost} lost${handTo && `, replaced by ${handTo}`}`;
      await use(recordSync).syncLog('policy', text);
      if (!cancel && said.handTo) app.after('the records of a lost computer', 300, () => restoring.restoreNow('marked lost'));
      return { ok: true, ...(said.handTo && { handTo: said.handTo }), ...(said.kept && { kept: true }) };
    },
    async lostList() {
      const asked = { op: 'orgLostList', orgId: ownOrganization(app.loadConfig()) };
      return (await _tsCallOrgOp<{ lost: routes.LostComputer[] }>(app, 'Read which computers were marked lost', asked)).lost;
    },
    state() {
      const erasing = use(installErase);
      return {
        ok: true,
        wiping: erasing.isErasing(),
        wiped: erasing.wiped() ?? null,
        lastCheck,
        lastError: lastError || erasing.lastError(),
        restoring: restoring.isRestoring(),
        lastRestore: restoring.last(),
      };
    },
  };
}

const id = z.string().trim();
/** The service's own sentence where it refuses. */
const orReason = <Answer>(work: Promise<Answer>): Promise<Answer | Refused> =>
  work.catch((error: unknown) => refuse(502, reasonOf(error)) as unknown as Refused);

export const lostDevices: Required<Pick<ServerFeature, 'services' | 'routes' | 'start'>> = {
  services: [provide(_lostDevice, createLostDevice)],
  routes: [
    answer(routes.lostState, {}, (_, app) => app.use(_lostDevice).state(), { whileLocked: true }),
    answer(routes.lostList, {}, (_, app) =>
      orReason(
        app
          .use(_lostDevice)
          .lostList()
          .then((lost) => ({ ok: true, lost })),
      ),
    ),
    answer(
      routes.markLost,
      { installId: id.catch(''), handTo: id.optional(), cancel: z.boolean().optional().catch(undefined) },
      ({ installId, handTo = '', cancel = false }, app) => {
        if (!isInstallId(installId)) return refuse(400, 'installId required');
        if (handTo && !isInstallId(handTo)) return refuse(400, 'bad replacement');
        return orReason(app.use(_lostDevice).markLost(installId, handTo, cancel));
      },
    ),
    answer(routes.lostCheck, {}, (_, app) => app.use(_lostDevice).check('asked')),
    answer(routes.lostWork, {}, async (_, app) => {
      const [restore, handOver] = await Promise.all([app.use(_lostDevice).restoreNow('asked'), app.use(_lostDevice).handOverNow('asked')]);
      return { ok: true, restore, handOver };
    }),
  ],
  start(app) {
    const { use } = app;
    const work = async (why: string): Promise<void> => {
      if (use(installErase).wiped()) return;
      await Promise.all([use(_lostDevice).restoreNow(why), use(_lostDevice).handOverNow(why)]);
    };
    app.after('whether this computer was marked lost', 8000, () => use(_lostDevice).check('open'));
    app.every('whether this computer was marked lost', CHECK_EVERY, () => use(_lostDevice).check('half-hour'));
    app.after('what lost computers leave', 90_000, () => work('open'));
    app.every('what lost computers leave', WORK_EVERY, () => work('timer'));
  },
};
