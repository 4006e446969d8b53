import { provide, type ServerFeature } from '#core/server/feature.ts';
import { ownName } from '#core/shared/self.ts';
import { accountTeamRoutes, nameAddresses, nameOwnAccounts, readdressMember, renameSelf } from './account-team.ts';
import { organizationRoutes } from './answer-organization.ts';
import { pairingRoutes } from './answer-pairing.ts';
import { companyDirectory, makeDirectory } from './directory.ts';
import { followRequest } from './joining.ts';
import { memberAddresses, ownSide, roster } from './door.ts';
import { makeOwnSide } from './own-side.ts';
import { rosterOf } from './people.ts';
import { makeStanding, standing } from './standing.ts';
import { succession } from './succession.ts';

const checkedMs = 300_000;

export const organization: ServerFeature = {
  services: [
    provide(standing, makeStanding),
    provide(companyDirectory, makeDirectory),
    provide(ownSide, makeOwnSide),
    provide(roster, (app) => async () => (await rosterOf(app)).people),
    provide(memberAddresses, (app) => (from, to) => readdressMember(app, { from, to })),
  ],
  routes: [...organizationRoutes, ...pairingRoutes, ...accountTeamRoutes],
  // What was pasted holds the organization's key.
  config: { withheld: ['tsPendingJoin'] },
  beforeWrite: (incoming, app) => nameAddresses(app, incoming),
  // What a colleague made they mend themselves, once they hear of it.
  addressMoved: (moved, app) => readdressMember(app, moved, !moved.isOwn),
  handOver: [succession],
  start(app) {
    app.every('a request to join the organization', checkedMs, () => followRequest(app));
    let named = ownName(app.loadConfig());
    app.config.onSave((config) => {
      if (ownName(config) === named) return;
      named = ownName(config);
      return nameOwnAccounts(app);
    });
    app.every('the user’s name on their accounts', 3_600_000, () => renameSelf(app));
  },
};
