// The events function. What it does for the app is answered at a path of its own after `/events`.
import { cloudPaths } from '#core/shared/addresses.ts';
import { forAnyone, movesWithAddress, movesWithInstall, Refusal, type CloudService } from '../cloud.ts';
import { eveningEndpoints, eveningTables } from './evening.ts';
import { pageEndpoints, pageTables } from './pages.ts';
import { queueEndpoints, queueTables, startQueue } from './queue.ts';
import { registrationEndpoints, registrationTables } from './registrations.ts';

export const events: CloudService = {
  tables: pageTables + registrationTables + eveningTables + queueTables,
  readdress: [movesWithAddress('event_pages'), movesWithInstall('queued_mails')],
  endpoints: [
    ...pageEndpoints,
    ...registrationEndpoints,
    ...eveningEndpoints,
    ...queueEndpoints,
    forAnyone({ method: 'POST', path: `${cloudPaths.eventRoomsUrl}/:unknown` }, {}, () => {
      throw new Refusal(404, 'unknown route');
    }),
  ],
  start: startQueue,
};
