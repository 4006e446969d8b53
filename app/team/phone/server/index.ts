import type { App } from '#core/server/app.ts';
import { provide, type ServerFeature } from '#core/server/feature.ts';
import { _devCfg } from '../shared/devices.ts';
import { answerBundle } from './bundle/answer-bundle.ts';
import { answerDevices } from './devices.ts';
import { _devWarmEventRosters, rosterMs, rosters } from './events.ts';
import { meetPhonesAtRelay } from './intents.ts';
import { answerLan } from './lan-tokens.ts';
import { answerLog } from './log.ts';
import { answerNear } from './near.ts';

const hasPhone = (app: App): boolean => _devCfg(app.loadConfig()).devices.some(({ revokedAt }) => !revokedAt);

export const phone: ServerFeature = {
  services: [provide(rosters, () => new Map())],
  routes: [...answerLan, ...answerDevices, ...answerBundle, ...answerNear, ...answerLog],
  config: { fromPage: ({ devices: _devices, lanSync: _lanSync, ...rest }) => rest },
  tables: { indexed: { note: ['source'], mobile_action: ['noteId'] } },
  start(app) {
    const warm = (): unknown => hasPhone(app) && _devWarmEventRosters(app);
    app.after('the first rosters for phones', 30_000, warm);
    app.every('the rosters for phones', rosterMs, warm);
    app.every('phones at the relay', 20_000, () => meetPhonesAtRelay(app));
  },
};
