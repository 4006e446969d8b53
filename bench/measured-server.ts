import { answer } from '#core/server/feature.ts';
import { start } from '#core/server/start.ts';
import { route, type Route } from '#core/shared/route.ts';
import { usedTime, watchHolds } from './processor.ts';
import { features } from '../app/features.server.ts';

// The whole server, which also tells what it uses of the machine.
const clock: Route<object, number> = route('GET', '/api/bench/clock');
const longestHold: Route<object, number> = route('GET', '/api/bench/hold');

const { ZOVIRA_DATA_DIR: dataDir = '', ZOVIRA_API_KEY: key = '' } = process.env;
const told = {
  routes: [answer(clock, {}, usedTime), answer(longestHold, {}, () => held())],
};
const app = await start([...features, told], { dataDir, key, port: 0 });
app.log(`[server] http://127.0.0.1:${app.port} after ${Math.round(performance.now())} ms`);
const held = watchHolds();
