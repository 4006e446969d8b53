import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { address, cloudAddresses } from '#core/shared/addresses.ts';
import { joinServices, type App } from './app.ts';
import { openConfig } from './config/open.ts';
import { makeChangeMark } from './events/changes.ts';
import { makeEventStream, type EventStream } from './events/stream.ts';
import { provide, type ServerFeature } from './feature.ts';
import { makeBrowserDoor } from './http/browser.ts';
import { makeGuard } from './http/guard.ts';
import { makeLateAnswers } from './http/late.ts';
import { makeLoopback } from './http/loopback.ts';
import { makeOauthState, oauthState } from './http/oauth-state.ts';
import { ownRoutes } from './http/own-routes.ts';
import { builtPage, readPage, type Openings } from './http/page.ts';
import { keepAliveTimeout, makeHandleRequest, refuseBroken } from './http/server.ts';
import { makeJobs, within, type Jobs } from './jobs.ts';
import { makeLanDoor } from './lan/door.ts';
import { listenOnLan } from './lan/listen.ts';
import { followNetwork } from './network-back.ts';
import { ledger } from './outbound.ts';
import { makeOutbound } from './outbound/fetch.ts';
import { openLedger } from './outbound/ledger.ts';
import { makeGiveBack } from './perf/give-back.ts';
import { guardEveryMs, makeMemGuard, memGuard } from './perf/mem-guard.ts';
import { makeSystemPrograms, systemPrograms } from './platform/system-programs.ts';
import { holdPort } from './port/hold.ts';
import { restart, stop } from './restart.ts';
import { makeRetries, retries, retryEveryMs } from './retries.ts';
import { makeStandstill, standstill } from './standstill.ts';
import { holdBook } from './store/hold.ts';
import { joinStore } from './store/join.ts';
import { openStore } from './store/open.ts';
import { followTimeZone } from './time-zone.ts';

export interface Settings {
  dataDir: string;
  port: number;
  /** The launch key that proves a request to be the app's own; the server makes one when it is absent. */
  key?: string;
  /** The folder of the built page; without it the server has no page. */
  page?: string;
  /** Which addresses `outside` requests may reach; the public internet when absent. */
  mayReach?(address: string): boolean;
  /** Called when the last window closed 20 seconds ago and none came back. */
  onDeserted?(): void;
  /** Given where something starts the server again once it has ended. */
  onRestart?: (() => void) | undefined;
  /** Given where the user may end the server from its page. */
  onStop?: (() => void) | undefined;
  /** Where the product's own services run; each of their addresses that the configuration leaves empty points there. */
  cloud?: string;
  log?(line: string): void;
}

/** What requests and jobs under way get to finish when the server stops. */
const lastWaitMs = 400;

/** Takes the port, opens the configuration and the store, and joins the features. */
export async function start(features: ServerFeature[], settings: Settings): Promise<App> {
  const { log = (line) => console.log(line), key = randomBytes(32).toString('hex') } = settings;
  const server = createServer({ keepAliveTimeout }).on('clientError', refuseBroken);
  // From here on nothing waits, so the first request finds all in place.
  await holdPort(() => listen(server, settings.port), { port: settings.port, log, script: process.argv[1] ?? '' });
  let letGo: (() => void) | undefined;
  try {
    letGo = holdBook(settings.dataDir);
    return open(server, features, { ...settings, log, key, letGo }, !settings.key);
  } catch (error) {
    letGo?.();
    server.close();
    throw error;
  }
}

function listen(server: Server, port: number): Promise<unknown> {
  server.listen(port, '127.0.0.1');
  return once(server, 'listening');
}

type Opened = Settings & Required<Pick<Settings, 'log' | 'key'>> & { letGo(): void };

function open(server: Server, features: ServerFeature[], settings: Opened, invites: boolean): App {
  const { key, log, onRestart, onStop } = settings;
  const windows = makeEventStream(settings.onDeserted);
  const jobs = makeJobs(log);
  const app = {} as App;
  const browser = makeBrowserDoor(app, key);
  const lan = makeLanDoor(app);
  const late = makeLateAnswers((ticket) => windows.broadcast({ type: 'late_answer', ticket }));
  const openings = (): Openings => {
    const config = app.loadConfig();
    // Zones may be served without https, as on this computer; their preview stands in a frame all the same.
    const zones = { 'frame-src': [address(config, 'roomBaseUrl') || address(config, 'siteBaseUrl')] };
    return Object.assign({}, ...app.gather('pageOpenings').map((of) => of(config)), zones) as Openings;
  };
  const page = settings.page ? readPage(settings.page, log, openings) : () => undefined;
  const ground: ServerFeature = {
    services: [
      provide(ledger, () => openLedger(app.dataDir)),
      provide(builtPage, () => page),
      provide(oauthState, makeOauthState),
      provide(memGuard, makeMemGuard),
      provide(retries, makeRetries),
      provide(systemPrograms, makeSystemPrograms),
      provide(standstill, () => makeStandstill(app, jobs)),
      provide(restart, () => onRestart ?? null),
      provide(stop, () => onStop ?? null),
    ],
    routes: ownRoutes(windows, browser, late),
    tables: { unaudited: ['retry'] },
    config: { defaults: (config) => cloudAddresses(config, settings.cloud) },
    start(app) {
      app.config.onSave(() => app.broadcast({ type: 'config_changed' }));
      app.every('what waits to be confirmed', retryEveryMs, () => app.use(retries).tryDue());
      const guard = app.use(memGuard);
      guard.register('kept reads', undefined, app.store.dropKept);
      app.every('the memory guard', guardEveryMs, guard.tick);
      app.every('memory that nobody needs', guardEveryMs, makeGiveBack());
      followTimeZone(app);
      followNetwork(jobs);
    },
  };
  const all = [ground, ...features];
  Object.assign(app, makeApp(app, all, settings, { server, windows, jobs }));

  server.on('request', makeHandleRequest(all, app, makeGuard(app, key, browser, lan.guard), page, late));
  listenOnLan(app, lan, server);
  if (invites) browser.invite();
  for (const feature of all) feature.start?.(app);
  return app;
}

interface Running {
  server: Server;
  windows: EventStream;
  jobs: Jobs;
}

/** `app` is the object that the result will be assigned to: its parts call one another through it. */
function makeApp(app: App, features: ServerFeature[], settings: Opened, { server, windows, jobs }: Running): App {
  const { dataDir, log, key, letGo } = settings;
  const config = openConfig(
    dataDir,
    features.flatMap((feature) => feature.config ?? []),
    log,
  );
  const markChange = makeChangeMark(windows, new Set(features.flatMap((feature) => feature.tables?.quiet ?? [])));
  return {
    dataDir,
    port: (server.address() as AddressInfo).port,
    config,
    store: openStore(dataDir, joinStore({ app, features, config, log, markChange })),
    loadConfig: () => config.load(),
    saveConfig: (change) => config.save(change),
    log,
    api: makeLoopback(app, key),
    answers: ({ method, path }) => features.some(({ routes }) => routes?.some((one) => one.method === method && one.path === path)),
    now: () => Date.now(),
    ...joinServices(app, features),
    every: jobs.every,
    after: jobs.after,
    fetch: makeOutbound(app, settings.mayReach),
    broadcast(event) {
      if (!config.isLocked()) windows.broadcast(event);
    },
    async close({ comesBack } = { comesBack: false }) {
      windows.end(comesBack);
      const closed = new Promise((done) => server.close(done));
      await within(lastWaitMs, Promise.all([closed, jobs.stop()]));
      server.closeAllConnections();
      await closed;
      app.store.close();
      letGo();
    },
  };
}
