// The events function. What it does for the app is answered at a path of its own after `/events`.
import type { CloudService } from '../cloud.ts';
import { queueEndpoints, queueTables, startQueue } from './queue.ts';

export const events: CloudService = {
  tables: queueTables,
  endpoints: [...queueEndpoints],
  start: startQueue,
};
