import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { isOllama } from '../shared/vendors.ts';
import type { Destination } from './door.ts';

export interface Endpoint {
  /** What an error calls the provider. */
  label: string;
  url: string;
  headers: Record<string, string>;
}

/** People paste the host, the versioned base or the whole path. */
function customUrl({ aiCustomUrl = '' }: Config): string {
  const base = aiCustomUrl.trim().replace(/\/+$/, '');
  if (base.includes('/chat/completions')) return base;
  return `${base}${/\/v\d\w*(\/|$)/.test(base) ? '' : '/v1'}/chat/completions`;
}

/** Where a provider is asked directly; nothing for one that we don't know. */
export function endpointOf(config: Config, { provider, model, apiKey }: Destination, api?: 'responses'): Endpoint | undefined {
  const bearer: Endpoint['headers'] = apiKey ? { authorization: `Bearer ${apiKey}` } : {};
  if (isOllama(provider)) return { label: 'Ollama', url: `${address(config, 'ollamaUrl')}/api/chat`, headers: {} };
  switch (provider) {
    case 'anthropic': {
      const workspace = config.aiWorkspaceId?.trim();
      const headers = { 'x-api-key': apiKey, 'anthropic-version': '2023-06-01', ...(workspace && { 'anthropic-workspace-id': workspace }) };
      return { label: 'Anthropic', url: `${address(config, 'anthropicUrl')}/messages`, headers };
    }
    case 'openai':
      return { label: 'OpenAI', url: `${address(config, 'openaiUrl')}/${api ?? 'chat/completions'}`, headers: bearer };
    case 'gemini': {
      const path = `models/${encodeURIComponent(model)}:generateContent?key=${encodeURIComponent(apiKey)}`;
      return { label: 'Gemini', url: `${address(config, 'geminiUrl')}/${path}`, headers: {} };
    }
    case 'custom':
      return { label: 'Your AI server', url: customUrl(config), headers: bearer };
    default:
      return undefined;
  }
}

/** What every request to the product's AI service carries. */
export function envelope({ installId = '', userEmail = '', appToken = '' }: Config, op: string, fields: object): object {
  return { installId, email: userEmail.toLowerCase(), token: appToken, op, ...fields };
}

export function jsonIn<Data>(text: string): Data | undefined {
  try {
    const found: unknown = JSON.parse(text);
    return found && typeof found === 'object' ? (found as Data) : undefined;
  } catch {
    return undefined;
  }
}

export function ollamaIsDown(url: string): string {
  return `Ollama is not running at ${url}. Install it from ollama.com, then start it with the command “ollama serve”.`;
}
