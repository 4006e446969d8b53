import { ask } from '#core/page/ask.ts';
import type { Config } from '#core/shared/config.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { inbox } from './state.ts';

let reading: Promise<Config> | undefined;

/** Reads the configuration anew. What can't be read leaves the cache as it was. */
export function readConfigAgain(): Promise<Config> {
  reading ??= ask(readConfig, {}).then((answer) => {
    reading = undefined;
    if ('error' in answer) return inbox._zvCfgCache ?? {};
    const config = (inbox._zvCfgCache = answer as Config);
    inbox._trustedSenders ??= config.trustedSenders ?? [];
    return config;
  });
  return reading;
}

/** Reads the configuration once for all who need it. What can't be read counts as empty, and is asked for again. */
export async function _zvCfgEnsure(): Promise<Config> {
  return inbox._zvCfgCache ?? readConfigAgain();
}
