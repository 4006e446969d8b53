import type { Config } from '#core/shared/config.ts';

/** Providers that run on the user's own machine and take no key. */
const local: ReadonlySet<string> = new Set(['ollama', 'local']);

/** Whether an AI is set up that can be asked: a provider with its key, or one on this machine. */
export function aiReady({ aiProvider = '', aiApiKey = '', aiCustomKey = '', aiCustomUrl = '' }: Config): boolean {
  return Boolean(aiProvider) && (local.has(aiProvider.toLowerCase()) || Boolean(aiApiKey || aiCustomKey || aiCustomUrl));
}
