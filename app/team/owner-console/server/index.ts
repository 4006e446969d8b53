import { provide, type ServerFeature } from '#core/server/feature.ts';
import { companyMailRoutes } from './company-mail.ts';
import { fleetRoutes } from './fleet.ts';
import { fleetDays, makeFleetDays } from './history.ts';
import { heedAnswer, heedErase, onboardingRoutes } from './onboarding.ts';
import { platformRoutes, takePlatformNews } from './platform.ts';
import { secretRoutes } from './secret.ts';

const own = new Set(['ownerCapable', 'ownerSecret', 'ownerSecretHash', 'companyEmail', 'systemMessage', 'messageTemplates']);

export const ownerConsole: ServerFeature = {
  config: {
    secrets: ['ownerSecret'],
    withheld: ['ownerSecretHash'],
    defaults: () => (process.env['ZOVIRA_OWNER'] === '1' ? { ownerCapable: true } : {}),
    // Each of them has a route of its own, which asks for the secret.
    fromPage: (sent) => Object.fromEntries(Object.entries(sent).filter(([key]) => !own.has(key))),
  },
  services: [provide(fleetDays, makeFleetDays)],
  platformNews: takePlatformNews,
  mail: { onInbound: heedAnswer },
  afterErase: heedErase,
  routes: [...secretRoutes, ...fleetRoutes, ...companyMailRoutes, ...platformRoutes, ...onboardingRoutes],
};
