// What the app of a deactivated seat does: its organization has set a level, and the service keeps a mark for the install.
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';
import { _tsCallOrgOp, orgRecords } from '#team/sync/server/door.ts';
import { ownOrganization } from '#team/sync/shared/config.ts';
import {
  LEVELS,
  reasonFor,
  type OffboardAnswer,
  type OffboardChecked,
  type OffboardMark,
  type OffboardStatus,
} from '../../shared/leaving.ts';
import type { Reason } from '../../shared/policy.ts';
import { installErase, orgVault, type Offboard } from '../door.ts';

/** So long an answer counts for whoever looks at the lock screen. */
const freshMs = 60_000;
/** A backup that failed isn't tried at each look. */
const backUpEveryMs = 10 * 60_000;

export interface OffboardKeeper extends Offboard {
  /** The line of the lock screen, from what is known. */
  reasons(): Reason[];
  /** Asks again where a mark stands and the last answer is old. */
  refresh(why: string): Promise<void>;
  holdPurge(): Promise<boolean>;
  release(member: string): Promise<{ ok: true; erased?: boolean } | Refused>;
  state(): OffboardStatus;
  /** Resolves once an erase that was asked for is done or has to wait. */
  settled(): Promise<void>;
}

export function makeOffboard(app: App): OffboardKeeper {
  const { log } = app;
  let lastCheck = 0;
  let lastError = '';
  let triedAt = -Infinity;
  let reasons: Reason[] = [];
  let reasonsOf: number | undefined;
  let checking: Promise<OffboardChecked> | undefined;
  let erasing: Promise<void> | undefined;
  const isOld = (): boolean => Math.abs(app.now() - lastCheck) > freshMs;
  const stored = (): OffboardMark | undefined => app.loadConfig().offboard;
  const patch = (change: Partial<OffboardMark>): Promise<unknown> =>
    app.saveConfig(({ offboard: now }) => (now ? { offboard: { ...now, ...change } } : {}));

  const asked = (): Promise<OffboardAnswer> =>
    _tsCallOrgOp<OffboardAnswer>(app, 'Ask whether your seat in the organization stands', { op: 'installOffboardCheck' });
  /** A report that fails isn't sent again: the next answer carries the mark once more. */
  const acknowledge = (done: object): Promise<boolean> =>
    _tsCallOrgOp(app, 'Tell your organization what this computer did', {
      op: 'installOffboardAck',
      nonce: (stored()?.nonce ?? '').slice(0, 60),
      ...done,
    }).then(
      () => true,
      () => false,
    );

  async function purge(): Promise<void> {
    const done = await app.use(orgRecords)._rsPurgeOrgData('Seat deactivated');
    if (!done.ok) return void (await patch({ note: done.error }));
    await patch({ state: 'purged', note: undefined });
    await acknowledge({ state: 'purged' });
  }

  async function eraseOnceBackedUp(): Promise<void> {
    const vault = app.use(orgVault);
    if (!stored()?.backedUp) {
      if (Math.abs(app.now() - triedAt) < backUpEveryMs) return;
      if (app.config.isLocked()) return void (await patch({ note: 'unlock zovira, so that it can be backed up' }));
      if (!vault.status().configured) return void (await patch({ note: 'it has no backup storage yet' }));
      triedAt = app.now();
      const done = await vault.run('before the erase', { withFiles: true });
      if (!done.ok) return void (await patch({ note: done.error }));
      await patch({ backedUp: done.key, note: undefined });
      await acknowledge({ state: 'waiting-backup', backup: done.key });
    }
    // The upload took its time, and an admin may have taken the erase back since.
    const now = await asked();
    await act(now, 'backed up');
    const mark = stored();
    if (mark?.level !== 'erase') return;
    const done = await app.use(installErase).erase({ ...mark, why: 'offboard' });
    if (!done.ok) await patch({ note: done.error });
  }
  function startErase(): void {
    erasing ??= eraseOnceBackedUp()
      .catch((error: unknown) => log(`[offboard] the erase waits: ${reasonOf(error)}`))
      .finally(() => (erasing = undefined));
  }

  async function act(answer: OffboardAnswer, why: string): Promise<OffboardChecked> {
    [lastCheck, lastError] = [app.now(), ''];
    const before = stored();
    if (answer.offboard !== true) {
      if (before) {
        await app.saveConfig({ offboard: undefined });
        log(`[offboard] released (${why}): this app is open again`);
      }
      return { ok: true, offboard: false };
    }
    const { offboard: _, level: given, ...told } = answer;
    const level = LEVELS.find((one) => one === given) ?? 'release';
    const isNew = before?.level !== level || before.nonce !== told.nonce;
    const state = ({ release: undefined, lock: 'locked', purge: 'locked', erase: 'waiting-backup' } as const)[level];
    if (isNew) {
      await app.saveConfig({ offboard: { ...told, level, ...(state && { state }) } });
      triedAt = -Infinity;
      log(`[offboard] the seat was deactivated (${why}): ${level}`);
      await acknowledge({ state: state ?? '' });
    }
    if (level === 'purge' && stored()?.state !== 'purged') await purge();
    if (level === 'erase') startErase();
    return { ok: true, offboard: true };
  }

  /** One at a time: whoever comes meanwhile is given the same result. */
  function once(work: () => Promise<OffboardChecked>): Promise<OffboardChecked> {
    checking ??= work().finally(() => (checking = undefined));
    return checking;
  }

  const nothing: OffboardChecked = { ok: true, offboard: false };
  const check = (why: string): Promise<OffboardChecked> =>
    once(async () => {
      if (app.use(installErase).wiped() || !app.loadConfig().installId) return nothing;
      try {
        return await act(await asked(), why);
      } catch (error) {
        lastError = reasonOf(error);
        return { ok: false, error: lastError, offboard: Boolean(stored()) };
      }
    });

  return {
    check,
    async seen(answer, why) {
      if (app.use(installErase).wiped()) return nothing;
      if (!('offboard' in answer)) return check(`fallback: ${why}`);
      const { offboard: said } = answer;
      return once(() =>
        act(said && typeof said === 'object' ? (said as OffboardAnswer) : { offboard: false }, why || 'lost-computer check'),
      );
    },
    reasons() {
      // Every request asks.
      if (reasonsOf !== app.config.version()) {
        reasonsOf = app.config.version();
        reasons = [reasonFor(app.loadConfig()) ?? []].flat();
      }
      return reasons;
    },
    async refresh(why) {
      if (stored() && isOld()) await check(why);
    },
    async holdPurge() {
      try {
        // An answer from just before the seat ended knows of no mark.
        if (!stored() || isOld()) await check('seat gone');
        return ['lock', 'erase'].includes(stored()?.level ?? '');
      } catch {
        return false;
      }
    },
    async release(member) {
      const org = ownOrganization(app.loadConfig()).slice(0, 80).toLowerCase();
      if (!org) return { ok: false, error: 'This computer is not in an organization.' };
      try {
        return await _tsCallOrgOp<{ ok: true; erased?: boolean }>(app, 'Open the app of a deactivated seat again', {
          op: 'orgOffboard',
          orgId: org,
          member: member.slice(0, 60),
          release: true,
        });
      } catch (error) {
        return { ok: false, error: reasonOf(error) };
      }
    },
    state() {
      const { nonce: _, ...mark } = stored() ?? {};
      return {
        ok: true,
        mark: 'level' in mark ? (mark as OffboardMark) : null,
        lastCheck,
        lastError,
        erased: app.use(installErase).wiped() ?? null,
      };
    },
    settled: async () => void (await erasing),
  };
}
