import type { Config } from '#core/shared/config.ts';
import type { ServerEvent } from '#core/shared/events.ts';
import type { Refused, Route } from '#core/shared/route.ts';
import type { ConfigStore } from './config.ts';
import type { ServerFeature, Service } from './feature.ts';
import type { Outbound } from './outbound.ts';
import type { Store } from './store.ts';

/** The one thing handed around on the server. */
export interface App {
  store: Store;
  config: ConfigStore;
  /** The folder that holds all of this install's files. */
  dataDir: string;
  /** The port the server listens on; 0 until it does. */
  port: number;
  /** The configuration as it stands, credentials opened. A plain value of the caller's own. */
  loadConfig(): Config;
  /** Takes only the keys that change; a key set to undefined goes. A function reads and changes in one turn. */
  saveConfig(change: Partial<Config> | ((now: Config) => Partial<Config>)): Promise<Config>;
  /** One line that begins with a bracketed area: `[mail] 12 messages filed`. */
  log(line: string): void;
  /** Asks one of the server's own routes, as a window would; the caller's mark travels along. */
  api<Sent, Answer>(route: Route<Sent, Answer>, sent: Sent): Promise<Answer | Refused>;
  /** Whether some feature of this app answers the route. */
  answers(route: Pick<Route<unknown, unknown>, 'method' | 'path'>): boolean;
  now(): number;
  /** The service, built on first use and kept; a maker that fails is tried again at the next call. */
  use<Type>(service: Service<Type>): Type;
  /**
   * What the features bring under one key, in their order. A feature that keeps a list for others to add to declares its
   * key in `ServerFeature`, in its door, and reads the list here.
   */
  gather<Key extends keyof ServerFeature>(key: Key): NonNullable<ServerFeature[Key]>[];
  /** The one way to repeat work: one run at a time; it never throws and never keeps the process alive. */
  every(name: string, ms: number, work: () => unknown): void;
  /** Runs `work` once, `ms` from now, under the same rules. */
  after(name: string, ms: number, work: () => unknown): void;
  /** Every request that leaves the server; `purpose` is a sentence that the user can check. */
  fetch: Outbound;
  /** Tells every open window; nothing while the App Lock is engaged. */
  broadcast(event: ServerEvent): void;
  /** Ends timers, streams and the store. The windows close with it, unless a server comes back to them. */
  close(ending?: { comesBack: boolean }): Promise<void>;
}

/** The ways to what the features provide; of two makers for one service the later counts. */
export function joinServices(app: App, features: ServerFeature[]): Pick<App, 'use' | 'gather'> {
  const makers = new Map(features.flatMap((feature) => feature.services ?? []).map((given) => [given.service, given.make]));
  const built = new Map<Service<unknown>, unknown>();
  const use = <Type>(key: Service<Type>): Type => {
    if (!built.has(key)) {
      const make = makers.get(key);
      if (!make) throw new Error(`no feature provides ${key.name}`);
      built.set(key, make(app));
    }
    return built.get(key) as Type;
  };
  return {
    use,
    gather: (key) => features.map((feature) => feature[key]).filter((brought) => brought !== undefined),
  };
}
