import { ask } from '#core/page/ask.ts';
import type { Config } from '#core/shared/config.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';

/** The configuration as this window last read it; null until then. */
export let _zvCfgCache: Config | null = null;
let reading: Promise<Config> | undefined;

/** Reads the configuration once for all who need it. What can't be read counts as empty, and is asked for again. */
export function _zvCfgEnsure(): Promise<Config> {
  reading ??= ask(readConfig, {}).then((answer) => {
    if (!('error' in answer)) return (_zvCfgCache = answer as Config);
    reading = undefined;
    return {};
  });
  return reading;
}
