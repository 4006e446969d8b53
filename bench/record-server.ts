import { z } from 'zod';
import { answer } from '#core/server/feature.ts';
import { storedJson } from '#core/server/reply.ts';
import { start } from '#core/server/start.ts';
import { route, type Route } from '#core/shared/route.ts';
import { usedTime, watchHolds } from './processor.ts';
import { features } from '../app/features.server.ts';

// The whole server, with the two reads that the screens make most often.
const oneCompany: Route<{ id: string }, void> = route('GET', '/api/bench/company/:id');
const allCompanies: Route<object, void> = route('GET', '/api/bench/company');
const clock: Route<object, number> = route('GET', '/api/bench/clock');
const longestHold: Route<object, number> = route('GET', '/api/bench/hold');

const { ZOVIRA_DATA_DIR: dataDir = '', ZOVIRA_API_KEY: key = '' } = process.env;
const reads = {
  routes: [
    answer(oneCompany, { id: z.string() }, ({ id }, app) => storedJson(app.store.text('company', id) ?? 'null')),
    answer(clock, {}, usedTime),
    answer(longestHold, {}, () => held()),
    answer(allCompanies, {}, (_, app) => storedJson(app.store.texts('company'))),
  ],
};
const app = await start([...features, reads], { dataDir, key, port: 0 });
app.log(`[server] http://127.0.0.1:${app.port} after ${Math.round(performance.now())} ms`);
const held = watchHolds();
