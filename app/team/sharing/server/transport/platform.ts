import type { App } from '#core/server/app.ts';
import { _tdef, _transportProxyUrl, builtInDatabase } from '../../shared/transport-settings.ts';
import { askHub } from './calls.ts';

const keys = ['transportProxyUrl', 'transportProxyUrlAlt', 'aiProxyUrl', 'systemEmailUrl', 'ownerReportId'] as const;
const gapMs = 60_000;

/** An install that knows only the database learns there where the other services are. */
export function makePlatformConfig(app: App): (force?: boolean) => Promise<void> {
  let triedAt = -Infinity;
  return async (force = false) => {
    const config = app.loadConfig();
    if ((!force && _transportProxyUrl(config)) || Math.abs(app.now() - triedAt) < gapMs) return;
    triedAt = app.now();
    const base = builtInDatabase(config) || _tdef(config, 'firebaseDbUrl');
    if (!base) return;
    const purpose = 'Learn the addresses of the zovira services';
    const node = await askHub<Record<string, unknown> | null>(app, purpose, `${base}/config.json`, { method: 'GET' }).catch(() => null);
    for (const take of node ? app.gather('platformNews') : []) await take(node ?? {}, app);
    const learnt = keys.filter((key) => node?.[key]).map((key) => [key, String(node?.[key])]);
    if (!learnt.length) return;
    await app.saveConfig(Object.fromEntries(learnt)).catch(() => {});
    app.log(`[transport] platform config fetched on demand (proxy=${_transportProxyUrl(app.loadConfig()) ? 'set' : 'still empty'})`);
  };
}
