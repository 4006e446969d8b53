import { randomBytes } from 'node:crypto';
import { homedir } from 'node:os';
import type { App } from '#core/server/app.ts';
import { isTemporary } from '#core/server/home-folder.ts';
import type { InstallIdentity } from './door.ts';
import { isInstallId, makeKeepId } from './keep-id.ts';

export function makeInstallIdentity(app: App): InstallIdentity {
  const { dataDir, log } = app;
  const keepId = makeKeepId({ dataDir, log, ...(!isTemporary(dataDir) && { homeDir: homedir() }) });
  app.config.onSave(keepId.remember);
  keepId.remember(app.loadConfig());
  return {
    forget: keepId.forget,
    async _ensureInstallId() {
      const { installId } = app.loadConfig();
      if (isInstallId(installId)) return installId;
      const make = (): string => `inst_${randomBytes(8).toString('hex')}`;
      const saved = await app.saveConfig((now) => (isInstallId(now.installId) ? {} : { installId: keepId.recoverOr(now, make) }));
      return saved.installId ?? '';
    },
  };
}
