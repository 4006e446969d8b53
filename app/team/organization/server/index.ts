import { provide, type ServerFeature } from '#core/server/feature.ts';
import { accountTeamRoutes } from './account-team.ts';
import { organizationRoutes } from './answer-organization.ts';
import { pairingRoutes } from './answer-pairing.ts';
import { companyDirectory, makeDirectory } from './directory.ts';
import { checkAgain, pendingOf } from './joining.ts';
import { ownSide } from './door.ts';
import { makeOwnSide } from './own-side.ts';
import { makeStanding, standing } from './standing.ts';

const checkedMs = 300_000;

export const organization: ServerFeature = {
  services: [provide(standing, makeStanding), provide(companyDirectory, makeDirectory), provide(ownSide, makeOwnSide)],
  routes: [...organizationRoutes, ...pairingRoutes, ...accountTeamRoutes],
  // What was pasted holds the organization's key.
  config: { withheld: ['tsPendingJoin'] },
  start(app) {
    app.every('a request to join the organization', checkedMs, async () => {
      if (pendingOf(app.loadConfig())) await checkAgain(app);
    });
  },
};
