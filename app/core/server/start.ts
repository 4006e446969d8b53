import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { request, type Refused, type Route } from '#core/shared/route.ts';
import { joinFeatures, type App } from './app.ts';
import { openConfig } from './config/open.ts';
import type { ServerFeature } from './feature.ts';
import { makeServer } from './http/server.ts';
import { openStore } from './store/open.ts';

export interface Settings {
  dataDir: string;
  port: number;
  /** The launch key that proves a request to be the app's own. */
  key?: string;
  log?(line: string): void;
}

/** Opens the configuration and the store, joins the features and listens. */
export async function start(features: ServerFeature[], settings: Settings): Promise<App> {
  const { dataDir, log = (line) => console.log(line) } = settings;
  const config = openConfig(dataDir, features.flatMap((feature) => feature.config ?? []));
  const timers = new Set<NodeJS.Timeout>();
  const run = async (name: string, work: () => unknown): Promise<void> => {
    try {
      await work();
    } catch (error) {
      log(`[jobs] ${name} failed: ${error instanceof Error ? error.message : error}`);
    }
  };
  let server: Server;
  const app: App = {
    dataDir,
    port: 0,
    config,
    store: openStore(dataDir, {
      onWrite: (write) => {
        for (const feature of features) if (feature.onWrite) void run('a write hook', () => feature.onWrite?.(write, app));
      },
    }),
    loadConfig: () => config.load(),
    saveConfig: (change) => config.save(change),
    log,
    async api<Sent, Answer>(route: Route<Sent, Answer>, sent: Sent): Promise<Answer | Refused> {
      const { path, body } = request(route, sent);
      const asked = await fetch(`http://127.0.0.1:${app.port}${path}`, { method: route.method, ...(body !== undefined && { body }) });
      return (await asked.json()) as Answer | Refused;
    },
    now: () => Date.now(),
    use: () => {
      throw new Error('the features are not joined yet');
    },
    every(name, ms, work) {
      let busy = false;
      timers.add(
        setInterval(async () => {
          if (busy) return;
          busy = true;
          await run(name, work);
          busy = false;
        }, ms).unref(),
      );
    },
    after: (name, ms, work) => void timers.add(setTimeout(() => void run(name, work), ms).unref()),
    fetch: (_purpose, url, init) => fetch(url, init),
    broadcast: () => {},
    async close() {
      for (const timer of timers) clearTimeout(timer);
      server.closeAllConnections();
      await new Promise((closed) => server.close(closed));
      app.store.close();
    },
  };
  joinFeatures(app, features);
  server = makeServer(features, app);
  await new Promise<void>((listening, failed) => server.once('error', failed).listen(settings.port, '127.0.0.1', listening));
  app.port = (server.address() as AddressInfo).port;
  for (const feature of features) feature.start?.(app);
  return app;
}
