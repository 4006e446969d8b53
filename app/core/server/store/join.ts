import type { App } from '../app.ts';
import type { ConfigStore } from '../config.ts';
import type { ServerFeature } from '../feature.ts';
import { Refusal } from '../reply.ts';
import { makeSelf } from '../self.ts';
import { linksChanged } from '../../shared/records.ts';
import type { StoreSettings } from './open.ts';

/** What a store is told by the features and the ground it stands on; `markChange` counts a write for the open windows. */
export interface Ground {
  app: App;
  features: ServerFeature[];
  config: ConfigStore;
  log: App['log'];
  markChange(table: string): void;
}

/** Features shape a record before it is stored and hear of each write, in their order. None can fail a write, but by a `Refusal` before it. */
export function joinStore({ app, features, config, log, markChange }: Ground): StoreSettings {
  const failed = (error: unknown): void => log(`[store] a write hook failed: ${error instanceof Error ? error.message : error}`);
  const callEach = <Told>(hooks: ((told: Told, app: App) => unknown)[], told: Told): void => {
    for (const hook of hooks) {
      try {
        const later = hook(told, app);
        if (later instanceof Promise) later.catch(failed);
      } catch (error) {
        if (error instanceof Refusal) throw error;
        failed(error);
      }
    }
  };
  const rules = features.flatMap((feature) => feature.tables ?? []);
  const before = features.flatMap((feature) => feature.beforeWrite ?? []);
  const after = features.flatMap((feature) => feature.onWrite ?? []);
  const linked = features.flatMap((feature) => feature.onLink ?? []);
  const indexed: Record<string, string[]> = {};
  for (const [table, fields] of rules.flatMap((rule) => Object.entries(rule.indexed ?? {}))) (indexed[table] ??= []).push(...fields);
  return {
    unaudited: rules.flatMap((rule) => rule.unaudited ?? []),
    heavy: Object.assign({}, ...rules.map((rule) => rule.heavy)),
    indexed,
    self: makeSelf(config),
    log,
    beforeWrite: (incoming) => callEach(before, incoming),
    onLink(change) {
      callEach(linked, change);
      markChange(linksChanged);
    },
    onWrite(write) {
      callEach(after, write);
      markChange(write.table);
    },
  };
}
