import { join } from 'node:path';
import { z } from 'zod';
import { answer } from '#core/server/feature.ts';
import { start } from '#core/server/start.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { features } from '../../app/features.server.ts';
import { changeRecord, writeRecord } from './record-routes.ts';

// The whole server, with two plain routes that write any record.
const { ZOVIRA_DATA_DIR: dataDir = '', ZOVIRA_API_KEY: key = '' } = process.env;
const table = tableName('journey');
const given = { id: z.string(), fields: z.record(z.string(), z.string()) };
const records = {
  routes: [
    answer(writeRecord, given, async ({ id, fields }, app) => {
      const written: AnyRecord = await app.store.put(table, { ...fields, id });
      return { ok: true, id: written.id };
    }),
    answer(changeRecord, given, async ({ id, fields }, app) => {
      const changed = await app.store.patch(table, id, fields);
      return changed ? { ok: true, id } : { ok: false, error: 'There is no such record.' };
    }),
  ],
};
const app = await start([...features, records], { dataDir, key, port: 0, page: join(import.meta.dirname, '../../dist') });
app.log(`[server] http://127.0.0.1:${app.port} after ${Math.round(performance.now())} ms`);
