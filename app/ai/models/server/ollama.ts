import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { ChatCompletion, OllamaChat, Providers, ToolCall } from './door.ts';
import { ollamaIsDown } from './endpoints.ts';

export interface OllamaAnswer {
  message?: { content?: string; tool_calls?: { function?: { name?: string; arguments?: unknown } }[] };
  done_reason?: string;
  prompt_eval_count?: number;
  eval_count?: number;
}

export function ollamaBody(model: string, numCtx: number, { messages, tools, maxTokens, format }: OllamaChat): object {
  return { model, messages, stream: false, format, ...(tools?.length && { tools }), options: { num_ctx: numCtx, num_predict: maxTokens } };
}

export function asCompletion({ message = {}, done_reason, prompt_eval_count, eval_count }: OllamaAnswer): ChatCompletion & { raw: object } {
  const calls = (message.tool_calls ?? []).map(({ function: { name = '', arguments: input = {} } = {} }, place): ToolCall => {
    return {
      id: `call_${place}`,
      type: 'function',
      function: { name, arguments: typeof input === 'string' ? input : JSON.stringify(input) },
    };
  });
  return {
    choices: [
      {
        message: { role: 'assistant', content: message.content ?? '', ...(calls.length && { tool_calls: calls }) },
        finish_reason: calls.length ? 'tool_calls' : done_reason === 'length' ? 'length' : 'stop',
      },
    ],
    usage: { prompt_eval_count, eval_count },
    raw: message,
  };
}

interface Tags {
  models?: { name?: string; model?: string; size?: number; details?: { family?: string; parameter_size?: string } }[];
}

export async function ollamaList(app: App, baseUrl?: string, limitMs: number = 4000): ReturnType<Providers['ollamaList']> {
  const url = address(baseUrl?.trim() ? { ollamaUrl: baseUrl } : app.loadConfig(), 'ollamaUrl');
  try {
    const response = await app.fetch('Listing the models of your Ollama server', `${url}/api/tags`, {
      signal: AbortSignal.timeout(limitMs),
    });
    if (!response.ok) return { ok: false, error: `Ollama ${response.status}` };
    const { models = [] } = (await response.json()) as Tags;
    return {
      ok: true,
      models: models.map(({ name, model, size = 0, details }) => {
        return { name: name ?? model ?? '', size, family: details?.family ?? '', params: details?.parameter_size ?? '' };
      }),
    };
  } catch (error) {
    return { ok: false, error: /fetch failed|timeout|abort/i.test(String(error)) ? ollamaIsDown(url) : reasonOf(error) };
  }
}
