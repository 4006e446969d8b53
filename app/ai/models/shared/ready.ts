import type { Config } from '#core/shared/config.ts';
import { _aiMode, localModel } from './routing.ts';
import { chosenProvider, isManaged, isOllama, keyOf, lacksAi } from './vendors.ts';

/** Whether an AI is set up that can be asked: a provider with its key, a server of the user's own, the managed service or a local model. */
export function aiReady(config: Config): boolean {
  const provider = chosenProvider(config);
  if (_aiMode(config) !== 'cloud' && localModel(config)) return true;
  if (provider === 'custom') return Boolean(config.aiCustomUrl?.trim());
  return isOllama(provider) || (isManaged(config) && !lacksAi(config)) || Boolean(keyOf(config, provider));
}

/** The managed service answers only those whose email address is verified. */
export function awaitsAddress(config: Config): boolean {
  const provider = chosenProvider(config);
  return isManaged(config) && !config.appToken && provider !== 'custom' && !isOllama(provider) && !keyOf(config, provider);
}

export const noAiYet = { ok: false, error: 'No AI provider configured', needsSetup: true } as const;
