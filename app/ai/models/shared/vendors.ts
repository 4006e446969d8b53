import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { _ownerCapable } from '#team/owner-console/shared/owner-capable.ts';
import { _AI_HEAVY_BUDGET } from './clamp.ts';

/** The cloud providers, in the order in which a failed call tries them. */
export const vendors = {
  anthropic: {
    name: 'Anthropic',
    key: 'aiAnthropicKey',
    url: 'anthropicUrl',
    model: 'claude-opus-4-6',
    light: 'claude-haiku-4-5-20251001',
  },
  openai: { name: 'OpenAI', key: 'aiOpenaiKey', url: 'openaiUrl', model: 'gpt-4o', light: 'gpt-4o-mini' },
  gemini: { name: 'Google', key: 'aiGeminiKey', url: 'geminiUrl', model: 'gemini-2.5-flash-lite', light: 'gemini-2.5-flash-lite' },
} as const;
export type Vendor = keyof typeof vendors;

export function isVendor(provider: string): provider is Vendor {
  return Object.hasOwn(vendors, provider);
}

export function isOllama(provider: string): boolean {
  return provider === 'ollama' || provider === 'local';
}

/** A server that the user runs: it may need no key, and nothing is hidden from it. */
export function isOwnServer(provider: string): boolean {
  return isOllama(provider) || provider === 'custom';
}

export function chosenProvider({ aiProvider = '' }: Config): string {
  return aiProvider.trim().toLowerCase();
}

export function defaultModel(provider: string): string {
  return isVendor(provider) ? vendors[provider].model : isOllama(provider) ? 'qwen2.5:14b' : 'gpt-4o';
}

/** The cheaper model for routine work; empty where the provider has none. */
export function _aiLightModelFor(provider: string, override?: string): string {
  return override?.trim() || (isVendor(provider) ? vendors[provider].light : '');
}

export function keyOf(config: Config, provider: string): string {
  if (provider === 'custom') return config.aiCustomKey ?? '';
  if (!isVendor(provider)) return '';
  return (provider === chosenProvider(config) && config.aiApiKey) || config[vendors[provider].key] || '';
}

/** Whether the install has no key of its own and uses the product's AI service. */
export function isManaged(config: Config): boolean {
  return Boolean(address(config, 'aiProxyUrl')) && !config.aiApiKey && !_ownerCapable(config);
}

const askedAgainMs = 24 * 60 * 60 * 1000;
/** Whether the product's service said lately that it has no AI to offer; it may still answer other questions. */
export const lacksAi = (config: Config): boolean =>
  config.aiLacking?.url === address(config, 'aiProxyUrl') && Date.parse(config.aiLacking.at) > Date.now() - askedAgainMs;

/** The input budget, in characters, of a cloud model that we can't name: a guess too high would fail the request outright. */
export function heavyBudget({ aiInputCharBudget }: Config): number {
  return Number(aiInputCharBudget) > 0 ? Number(aiInputCharBudget) : _AI_HEAVY_BUDGET;
}
