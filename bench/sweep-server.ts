// The whole server, whose repeated work can also be run when asked, and which tells how long anything held it.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { start } from '#core/server/start.ts';
import { features } from '../app/features.server.ts';
import { noteWork } from './culprit.ts';
import { watchLongest } from './processor.ts';
import { culprits, longestHold, readingRoutes, runTimerJob, timerJobs } from './sweep-routes.ts';

const jobs = new Map<string, () => unknown>();
/** The app as it stands, which notes what is to be repeated in place of repeating it. */
const noting = (app: App): App => new Proxy(app, { get: (own, key) => (key === 'every' ? note : Reflect.get(own, key)) });
function note(name: string, _ms: number, work: () => unknown): void {
  jobs.set(name, work);
}
const swept: ServerFeature[] = features.map((feature) => ({
  ...feature,
  ...(feature.services && { services: feature.services.map((given) => ({ ...given, make: (app) => given.make(noting(app)) })) }),
  ...(feature.start && { start: (app) => feature.start?.(noting(app)) }),
}));

let held = watchLongest();
let since = performance.now();
const named = await noteWork();
const keysOf = (sent: z.ZodType): string[] => (sent instanceof z.ZodObject ? Object.keys(sent.shape as object) : []);
const told: ServerFeature = {
  routes: [
    answer(readingRoutes, {}, () =>
      features
        .flatMap(({ routes = [] }) => routes)
        .filter(({ method }) => method === 'GET')
        .map(({ path, sent }) => ({ path, keys: keysOf(sent) })),
    ),
    answer(timerJobs, {}, () => [...jobs.keys()]),
    answer(runTimerJob, { name: z.string() }, async ({ name }) => {
      await jobs.get(name)?.();
      return null;
    }),
    answer(longestHold, {}, () => {
      const told = { ...held(), since };
      since = performance.now();
      held = watchLongest();
      return told;
    }),
    answer(culprits, { whiles: z.array(z.object({ from: z.number(), until: z.number() })) }, ({ whiles }) => named(whiles)),
  ],
};
const { ZOVIRA_DATA_DIR: dataDir = '', ZOVIRA_API_KEY: key = '' } = process.env;
const app = await start([...swept, told], { dataDir, key, port: 0 });
app.log(`[server] http://127.0.0.1:${app.port} after ${Math.round(performance.now())} ms`);
