import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { mintedKey } from '#core/server/config/minted.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { ingestToken, rotateIngestToken } from '../shared/ingest-token.ts';
import { rotateKey } from '../shared/key-rotation.ts';
import { _ingestTokenOk, installIdentity, workNetwork } from './door.ts';
import { makeIngestCheck } from './ingest-token.ts';
import { makeInstallIdentity } from './install-identity.ts';
import { _keyRotate } from './key-rotation.ts';
import { lockRoutes } from './lock-routes.ts';
import { makeWorkNetwork } from './work-network.ts';

export const security: ServerFeature = {
  config: {
    secrets: ['ingestToken', 'vaultKey', 'orgSec.sso.clientSecret'],
    mintedOnce: ['installId', 'ingestToken'],
  },
  services: [
    provide(installIdentity, makeInstallIdentity),
    provide(_ingestTokenOk, makeIngestCheck),
    provide(workNetwork, makeWorkNetwork),
  ],
  routes: [
    ...lockRoutes,
    answer(rotateKey, { key: z.string() }, ({ key }, app) => _keyRotate(key, app)),
    answer(ingestToken, {}, async (_, app) => ({ ok: true, token: await mintedKey(app.config, 'ingestToken', 24) })),
    answer(rotateIngestToken, {}, async (_, app) => {
      const token = randomBytes(24).toString('hex');
      await app.saveConfig({ ingestToken: token });
      return { ok: true, token };
    }),
  ],
  detour: (app) => app.use(workNetwork).detour(),
  erase: (app) => app.use(installIdentity).forget(),
  start(app) {
    app.config.whenOpen(() => app.use(installIdentity)._ensureInstallId());
    app.config.whenOpen(() => mintedKey(app.config, 'ingestToken', 24));
    app.config.whenOpen(() => app.after('the sealing of older settings', 5_000, () => sealOlderCopies(app)));
  },
};

function sealOlderCopies(app: App): void {
  const sealed = app.config.sealBackups();
  if (sealed) app.log(`[config] sealed the credentials in ${sealed} older ${sealed === 1 ? 'copy' : 'copies'} of the settings`);
}
