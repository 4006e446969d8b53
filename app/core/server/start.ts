import { randomBytes } from 'node:crypto';
import type { AddressInfo } from 'node:net';
import { request, type Refused, type Route } from '#core/shared/route.ts';
import { joinServices, makeWriteHook, type App } from './app.ts';
import { openConfig } from './config/open.ts';
import { makeChangeMark } from './events/changes.ts';
import { makeEventStream } from './events/stream.ts';
import { provide, type ServerFeature } from './feature.ts';
import { makeBrowserDoor } from './http/browser.ts';
import { makeGuard } from './http/guard.ts';
import { ownRoutes } from './http/own-routes.ts';
import { readPage } from './http/page.ts';
import { makeServer } from './http/server.ts';
import { makeJobs, within } from './jobs.ts';
import { ledger } from './outbound.ts';
import { makeOutbound } from './outbound/fetch.ts';
import { openLedger } from './outbound/ledger.ts';
import { openStore } from './store/open.ts';

export interface Settings {
  dataDir: string;
  port: number;
  /** The launch key that proves a request to be the app's own; the server makes one when it is absent. */
  key?: string;
  /** The folder of the built page; without it the server has no page. */
  page?: string;
  /** Which addresses `outside` requests may reach; the public internet when absent. */
  mayReach?(address: string): boolean;
  log?(line: string): void;
}

/** What requests and jobs under way get to finish when the server stops. */
const lastWaitMs = 400;

/** Opens the configuration and the store, joins the features and listens. */
export async function start(features: ServerFeature[], settings: Settings): Promise<App> {
  const { dataDir, log = (line) => console.log(line), key = randomBytes(32).toString('hex') } = settings;
  const config = openConfig(dataDir, features.flatMap((feature) => feature.config ?? []));
  const jobs = makeJobs(log);
  const windows = makeEventStream();
  const mark = makeChangeMark(windows, new Set(features.flatMap((feature) => feature.tables?.quiet ?? [])));
  const app: App = {
    dataDir,
    port: 0,
    config,
    store: openStore(dataDir, {
      onWrite(write) {
        tellFeatures(write);
        mark(write.table);
      },
    }),
    loadConfig: () => config.load(),
    saveConfig: (change) => config.save(change),
    log,
    async api<Sent, Answer>(route: Route<Sent, Answer>, sent: Sent): Promise<Answer | Refused> {
      const { path, body } = request(route, sent);
      const init = { method: route.method, headers: { 'x-zv-key': key }, ...(body !== undefined && { body }) };
      return (await (await fetch(`http://127.0.0.1:${app.port}${path}`, init)).json()) as Answer | Refused;
    },
    now: () => Date.now(),
    use: () => {
      throw new Error('the features are not joined yet');
    },
    every: jobs.every,
    after: jobs.after,
    fetch: (purpose, url, init) => outbound(purpose, url, init),
    broadcast: windows.broadcast,
    async close() {
      windows.end();
      const closed = new Promise((done) => server.close(done));
      await within(lastWaitMs, Promise.all([closed, jobs.stop()]));
      server.closeAllConnections();
      await closed;
      app.store.close();
    },
  };
  const browser = makeBrowserDoor(app, key);
  const ground: ServerFeature = {
    services: [provide(ledger, () => openLedger(dataDir))],
    routes: ownRoutes(windows, browser),
  };
  joinServices(app, [ground, ...features]);
  const tellFeatures = makeWriteHook(app, features);
  const outbound = makeOutbound(app, app.use(ledger), settings.mayReach);
  const page = settings.page ? readPage(settings.page, log) : () => undefined;
  const server = makeServer([ground, ...features], app, makeGuard(app, key, browser), page);
  await new Promise<void>((listening, failed) => server.once('error', failed).listen(settings.port, '127.0.0.1', listening));
  app.port = (server.address() as AddressInfo).port;
  if (!settings.key) browser.invite();
  for (const feature of features) feature.start?.(app);
  return app;
}
