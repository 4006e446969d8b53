import { ai } from './ai/index.ts';
import type { CloudService } from './cloud.ts';
import { downloads } from './downloads/index.ts';
import { events } from './events/index.ts';
import { find } from './find/index.ts';
import { organization } from './organization/index.ts';
import { packs } from './packs/index.ts';
import { rooms } from './rooms/index.ts';
import { showings } from './showings/index.ts';
import { systemMail } from './system-mail/index.ts';
import { tracking } from './tracking/index.ts';
import { transport } from './transport/index.ts';
import { usageEvents } from './usage-events/index.ts';
import { webLeads } from './web-leads/index.ts';

/** Every service of the cloud, one folder each. */
export const services: CloudService[] = [
  // In the order of their names.
  ai,
  downloads,
  events,
  find,
  organization,
  packs,
  rooms,
  showings,
  systemMail,
  tracking,
  transport,
  usageEvents,
  webLeads,
];
