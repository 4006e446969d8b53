import { join } from 'node:path';
import { z } from 'zod';
import { refuse } from '#core/server/reply.ts';
import type { App } from '#core/server/app.ts';
import { restart } from '#core/server/restart.ts';
import { appVersion } from '#core/server/version.ts';
import { ownName } from '#core/shared/self.ts';
import type { Config, ConfigChange } from '#core/shared/config.ts';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { identity, restartRoute } from '../shared/identity.ts';
import { storageRoutes } from './storage/routes.ts';
import { _freshInstallStorageType } from './storage-type.ts';
import { readConfig, writeConfig } from '../shared/config-routes.ts';

const anyKeys = z.record(z.string(), z.unknown()) as unknown as z.ZodType<ConfigChange>;

export const settings: ServerFeature = {
  config: { defaults: withDefaults },
  routes: [
    answer(readConfig, {}, (_, app) => app.config.forPage()),
    answer(writeConfig, anyKeys, async (sent, app) => {
      await app.config.saveFromPage(sent);
      return { ok: true };
    }),
    answer(identity, {}, (_, app) => {
      const config = app.loadConfig();
      const { userEmail = '', installId = '', orgName, recSync, orgDomain = '', orgId = '', appToken, appTokenRefused } = config;
      return {
        userEmail,
        userName: ownName(config),
        verified: Boolean(userEmail && appToken && !appTokenRefused),
        installId,
        orgName: orgName || (recSync?.orgName ?? ''),
        orgDomain,
        orgId,
        appVersion,
      };
    }),
    answer(restartRoute, {}, (_, app, { res }) => {
      const again = app.use(restart);
      if (!again) return refuse(409, 'This server was started by hand: nothing would start it again.');
      res.once('close', again);
      return { ok: true };
    }),
    ...storageRoutes,
  ],
  start(app) {
    rememberNames(app);
    if (app.loadConfig().storageType === 'json')
      app.log('[store] this folder holds records in the older JSON form, which is left as it is and not read');
  },
};

/** Whoever changes their name keeps what is theirs under the earlier one. */
function rememberNames(app: App): void {
  let known = ownName(app.loadConfig());
  app.config.onSave((config) => {
    const [before, now] = [known, ownName(config)];
    known = now;
    if (before && now && before !== now)
      return app.saveConfig(({ formerNames = [] }) => ({
        formerNames: [...new Set([...formerNames, before])].filter((name) => name !== now),
      }));
  });
}

function withDefaults(config: Config, dataDir: string): Config {
  const scriptDir = config.scriptDir || dataDir;
  const storagePath = config.storagePath || join(scriptDir, 'zovira-data');
  return { scriptDir, storagePath, storageType: config.storageType || _freshInstallStorageType(storagePath) };
}
