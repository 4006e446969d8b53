import type { App } from '#core/server/app.ts';
import type { Hook } from '#core/server/feature.ts';
import { write } from '#core/server/http/write.ts';
import { refuse } from '#core/server/reply.ts';
import { standstill } from '#core/server/standstill.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { _tsCallOrgOp } from '#team/sync/server/door.ts';
import type { Wiped } from '../../shared/leaving.ts';
import { installErase, type EraseOrder, type InstallErase } from '../door.ts';
import { removeLeftovers } from './leftovers.ts';

const revokeMs = 6000;
const tellEveryMs = 5 * 60_000;
const deepest = 6;
/** What the late report needs, and a new install on this computer. */
const keptAddresses = ['transportProxyUrl', 'firebaseDbUrl', 'zevirFnUrl', 'roomBaseUrl', 'organizationUrl'] as const;

/** The refresh tokens that can be read; those sealed under the App Lock go with the configuration. */
function refreshTokens(value: unknown, depth: number = 0): string[] {
  if (!value || typeof value !== 'object' || depth > deepest) return [];
  return Object.entries(value).flatMap(([key, inner]) => {
    if (typeof inner !== 'string') return refreshTokens(inner, depth + 1);
    return /refresh_?token/i.test(key) && inner.length > 20 && !inner.startsWith('enc:') ? inner : [];
  });
}

async function revokeGoogle(app: App, config: Config): Promise<number> {
  // Google's begin like this; other providers' are sent nowhere.
  const tokens = [...new Set(refreshTokens(config))].filter((token) => token.startsWith('1//'));
  const ended = tokens.map(async (token) => {
    const init = { method: 'POST', body: new URLSearchParams({ token }), signal: AbortSignal.timeout(revokeMs) };
    return (await app.fetch('Give back the access to Google', address(config, 'googleRevokeUrl'), init)).ok;
  });
  return (await Promise.allSettled(ended)).filter((one) => one.status === 'fulfilled' && one.value).length;
}

function report(app: App, { why, nonce, rows, files, oldId: installId }: Wiped): Promise<unknown> {
  const done = why === 'lost' ? { op: 'installWipeAck' } : { op: 'installOffboardAck', state: 'erased' };
  return _tsCallOrgOp(app, 'Tell your organization that this computer was erased', { ...done, nonce, erased: rows, files, installId });
}

export function makeErase(app: App): InstallErase {
  const { log } = app;
  let isErasing = false;
  let wiped: Wiped | undefined;
  let lastError = '';
  let left: Config = {};

  async function eraseAll({ why, orgName, org, by = '', nonce = '' }: EraseOrder): Promise<Wiped> {
    const since = performance.now();
    const config = app.loadConfig();
    const revoked = await revokeGoogle(app, config);
    let files = 0;
    for (const remove of app.gather('erase')) {
      try {
        files += await remove(app);
      } catch (error) {
        log(`[erase] a feature's files are still here: ${reasonOf(error)}`);
      }
    }
    const rows = await app.use(standstill).emptyTables();
    files += await removeLeftovers(app);
    const mark: Wiped = {
      why,
      at: new Date(app.now()).toISOString(),
      org: orgName || org || '',
      by,
      rows,
      files,
      revoked,
      oldId: config.installId ?? '',
      nonce,
      acked: false,
    };
    left = Object.fromEntries(keptAddresses.flatMap((key) => (typeof config[key] === 'string' ? [[key, config[key]]] : [])));
    app.config.writeConfigRaw({ ...left, wiped: mark });
    const ended = revoked ? `, revoked ${revoked} Google sign-in(s)` : '';
    log(`[erase] erased ${rows} row(s) and ${files} file(s)/folder(s)${ended} in ${Math.round(performance.now() - since)} ms`);
    return mark;
  }

  /** The token that proves this install is gone by now: the report counts by its nonce. */
  async function tellNow(): Promise<void> {
    try {
      await tell();
    } catch (error) {
      log(`[erase] erased, but could not tell the org yet: ${reasonOf(error)}`);
      keepTelling();
    }
  }

  /** All timers of the app stand still by then. */
  function keepTelling(): void {
    const again = setInterval(async () => {
      await tell().catch(() => {});
      if (wiped?.acked) clearInterval(again);
    }, tellEveryMs).unref();
  }

  async function tell(): Promise<void> {
    const mark = wiped ?? (app.loadConfig().wiped as Wiped | undefined);
    if (!mark?.oldId || mark.acked) return;
    await report(app, mark);
    const told = { ...mark, acked: true };
    if (wiped) app.config.writeConfigRaw({ ...left, wiped: (wiped = told) });
    else await app.saveConfig({ wiped: told });
  }

  return {
    tell,
    wiped: () => wiped,
    isErasing: () => isErasing,
    lastError: () => lastError,
    async erase(order) {
      if (wiped) return { ok: true, wipe: true, wiped };
      if (isErasing) return { ok: false, error: 'This computer is being erased already.' };
      isErasing = true;
      const still = app.use(standstill);
      try {
        await still.begin();
        wiped = await eraseAll(order);
        lastError = '';
        await tellNow();
        return { ok: true, wipe: true, wiped };
      } catch (error) {
        lastError = reasonOf(error);
        log(`[erase] erase failed: ${lastError}`);
        still.end();
        return { ok: false, error: lastError };
      } finally {
        isErasing = false;
      }
    },
  };
}

const open = new Set(['/api/whoami', '/api/lost/state', '/api/offboard/status']);

/** Stands before the App Lock: there is nothing behind it any more. */
export const erasedGate: Hook = {
  whileLocked: true,
  handle({ res, url }, app) {
    const erasing = app.use(installErase);
    if (!(erasing.wiped() || erasing.isErasing()) || !url.pathname.startsWith('/api/') || open.has(url.pathname)) return false;
    const error = erasing.wiped()
      ? 'This computer was removed from its organization and zovira erased it. Quit zovira.'
      : 'This computer was removed from its organization, and zovira is erasing what it keeps here.';
    void write(res, refuse(410, error, { wiped: true }));
    return true;
  },
};
