import type { Config } from '#core/shared/config.ts';
import { startStandIn, type Given, type Received, type StandIn } from './stand-in.ts';

export type Dialect = 'anthropic' | 'openai' | 'responses' | 'gemini' | 'ollama';

/** One request to a model, read the same way whatever its dialect. */
export interface AiAsked {
  dialect: Dialect;
  /** Came through the managed service. */
  managed: boolean;
  model: string;
  system: string;
  /** The text of the last message: the question, or what a tool answered. */
  prompt: string;
  /** The system text and every message. */
  all: string;
  /** The names of the tools that were offered. */
  tools: string[];
  body: Body;
}

export interface Scripted {
  text?: string;
  /** Answered as JSON text. */
  json?: unknown;
  tools?: { name: string; input?: object }[];
  /** The answer ends because its room is used up. */
  cut?: boolean;
  /** A web search was made. */
  searched?: boolean;
  /** Answered as it stands, in the place of a model's answer. */
  fail?: Given;
  /** Never answers. */
  silent?: boolean;
}
export type AiAnswer = string | Scripted;
export type Script = AiAnswer | ((asked: AiAsked) => AiAnswer | Promise<AiAnswer>);
export type AiSetup = 'anthropic' | 'openai' | 'gemini' | 'custom' | 'managed' | 'ollama';

const failure = (status: number, message: string, headers?: Given['headers']): Scripted => ({
  fail: { status, headers, json: { error: { message } } },
});
/** The ways in which providers fail. Only `busy` is tried again, which takes a second. */
export const fails: Record<'down' | 'busy' | 'outOfCredit' | 'tooLarge', Scripted> = {
  down: failure(500, 'The server had an error.'),
  busy: failure(429, 'Rate limit reached.', { 'retry-after': '0.1' }),
  outOfCredit: failure(429, 'You exceeded your current quota (insufficient_quota).'),
  tooLarge: failure(429, 'Request too large on tokens per min (TPM): Limit 10000, Requested 14500.'),
};

/** Every provider, the managed service and a local Ollama, on one port. */
export interface AiStandIn extends StandIn {
  asked: AiAsked[];
  /** The next answers, in the place of any that are left. The last one is given again and again. */
  say(...script: Script[]): void;
  /** The settings of an install that uses this provider; every provider's address leads here. */
  config(setup: AiSetup): Config;
  /** The models that Ollama holds, and what it reports of the next download. An old one embeds one text at a time. */
  ollama: { models: string[]; progress: object[]; isOld?: boolean };
  /** What the managed service answers to its operations beside those of the models. */
  proxy: Record<string, (sent: Body) => Given>;
}

// oxlint-disable-next-line no-explicit-any -- whatever was sent
type Body = Record<string, any>;

function textOf(content: unknown): string {
  if (!content || typeof content === 'string') return String(content ?? '');
  if (Array.isArray(content)) return content.map(textOf).join('\n');
  const { text, parts, content: inner } = content as Body;
  return textOf(text ?? parts ?? inner);
}

function read(dialect: Dialect, body: Body, managed: boolean): AiAsked {
  const messages: Body[] = body['messages'] ?? body['contents'] ?? body['input'] ?? [];
  const system = textOf(body['system'] ?? body['instructions'] ?? messages.filter(({ role }) => role === 'system'));
  const turns = messages.filter(({ role }) => role !== 'system').map(textOf);
  const tools = ((body['tools'] ?? []) as Body[]).map((tool) => tool['function']?.name ?? tool['name'] ?? tool['type']);
  return {
    dialect,
    managed,
    model: body['model'] ?? '',
    system,
    prompt: turns.at(-1) ?? '',
    all: [system, ...turns].join('\n'),
    tools,
    body,
  };
}

type Said = Required<Pick<Scripted, 'text' | 'tools'>> & Scripted & { id: string };
const writers: Record<Dialect, (said: Said) => object> = {
  anthropic: ({ id, text, tools, cut, searched }) => ({
    role: 'assistant',
    content: [
      ...(searched
        ? [
            { type: 'server_tool_use', id, name: 'web_search', input: {} },
            { type: 'web_search_tool_result', tool_use_id: id, content: [] },
          ]
        : []),
      ...(text ? [{ type: 'text', text }] : []),
      ...tools.map(({ name, input = {} }, place) => ({ type: 'tool_use', id: `toolu_${id}_${place}`, name, input })),
    ],
    stop_reason: tools.length ? 'tool_use' : cut ? 'max_tokens' : 'end_turn',
    usage: { input_tokens: 12, output_tokens: 7 },
  }),
  openai({ id, text, tools, cut }) {
    const calls = tools.map(({ name, input = {} }, place) => {
      return { id: `call_${id}_${place}`, type: 'function', function: { name, arguments: JSON.stringify(input) } };
    });
    const message = { role: 'assistant', content: text || null, ...(calls.length && { tool_calls: calls }) };
    return {
      choices: [{ message, finish_reason: calls.length ? 'tool_calls' : cut ? 'length' : 'stop' }],
      usage: { prompt_tokens: 12, completion_tokens: 7 },
    };
  },
  responses: ({ text, searched }) => ({
    output: [
      ...(searched ? [{ type: 'web_search_call', status: 'completed' }] : []),
      ...(text ? [{ type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] }] : []),
    ],
  }),
  gemini: ({ text, cut }) => ({
    candidates: [
      {
        content: { role: 'model', parts: [{ text: text.slice(0, 3) }, { text: text.slice(3) }] },
        finishReason: cut ? 'MAX_TOKENS' : 'STOP',
      },
    ],
    usageMetadata: { promptTokenCount: 12, candidatesTokenCount: 7 },
  }),
  ollama({ text, tools, cut }) {
    const calls = tools.map(({ name, input = {} }) => ({ function: { name, arguments: input } }));
    const message = { role: 'assistant', content: text, ...(calls.length && { tool_calls: calls }) };
    return { message, done: true, done_reason: cut ? 'length' : 'stop', prompt_eval_count: 12, eval_count: 7 };
  },
};

/** Texts that share words get vectors that lie close together. */
function embedding(text: string): number[] {
  const vector = Array.from({ length: 64 }, () => 0);
  for (const word of text.toLowerCase().match(/\p{L}+/gu) ?? [])
    vector[Buffer.from(word).reduce((hash, letter) => (hash * 31 + letter) % 64, 7)]! += 1;
  return vector;
}
const embeddings = ({ input }: Body): object => ({ data: [input].flat().map((text, index) => ({ index, embedding: embedding(text) })) });

function settings(url: string, setup: AiSetup): Config {
  // The same port under an address that is not the loopback's, so that the app treats it as another computer.
  const away = url.replace('127.0.0.1', '0.0.0.0');
  const addresses = {
    anthropicUrl: `${away}/v1`,
    openaiUrl: `${away}/v1`,
    geminiUrl: `${away}/v1beta`,
    ollamaUrl: url,
    aiCustomUrl: `${away}/own/v1`,
  };
  if (setup === 'managed') return { ...addresses, aiProvider: '', aiApiKey: '', aiProxyUrl: `${away}/aiproxy`, appToken: 'app-token' };
  return { ...addresses, aiProvider: setup, aiApiKey: setup === 'custom' || setup === 'ollama' ? '' : `${setup}-key` };
}

export async function startAi(...first: Script[]): Promise<AiStandIn> {
  let script = first;
  const asked: AiAsked[] = [];
  const ollama: AiStandIn['ollama'] = {
    models: ['qwen2.5:14b'],
    progress: [{ status: 'pulling', total: 10, completed: 5 }, { status: 'success' }] as object[],
  };
  const proxy: AiStandIn['proxy'] = { embeddings: ({ body }) => ({ json: { ok: true, data: embeddings(body) } }) };
  const sent = ({ body }: Received): Body => JSON.parse(body);

  async function reply(dialect: Dialect, body: Body, managed = false): Promise<Given> {
    const question = read(dialect, body, managed);
    const id = String(asked.push(question));
    const next = (script.length > 1 ? script.shift() : script[0]) ?? failure(500, 'No answer was scripted.');
    const given = typeof next === 'function' ? await next(question) : next;
    const said = typeof given === 'string' ? { text: given } : given;
    if (said.silent) return new Promise(() => {});
    const text = said.json === undefined ? (said.text ?? '') : JSON.stringify(said.json);
    return said.fail ?? { json: writers[dialect]({ tools: [], ...said, id, text }) };
  }
  async function managed(envelope: Body): Promise<Given> {
    if (!envelope['token']) return { status: 401, json: { error: 'This install is not signed in.' } };
    const dialect = ({ 'openai-chat': 'openai', 'openai-responses': 'responses' } as const)[envelope['op'] as string];
    if (!dialect) return proxy[envelope['op']]?.(envelope) ?? { status: 400, json: { error: 'Unknown operation.' } };
    const { status = 200, json } = await reply(dialect, envelope['body'], true);
    return { json: { status, data: json } };
  }

  const standIn = await startStandIn([
    [/^POST \/v1\/messages$/, (request) => reply('anthropic', sent(request))],
    [/^POST (?:\/own)?\/v1\/chat\/completions$/, (request) => reply('openai', sent(request))],
    [/^POST \/v1\/responses$/, (request) => reply('responses', sent(request))],
    [/^POST (?:\/own)?\/v1\/embeddings$/, (request) => ({ json: embeddings(sent(request)) })],
    [/^POST \/v1beta\/models\/(.+):generateContent$/, (request, model) => reply('gemini', { ...sent(request), model })],
    [/^POST \/aiproxy$/, (request) => managed(sent(request))],
    [/^POST \/api\/chat$/, (request) => reply('ollama', sent(request))],
    [
      /^POST \/api\/embed$/,
      (request) => (ollama.isOld ? undefined : { json: { embeddings: [sent(request)['input']].flat().map(embedding) } }),
    ],
    [/^POST \/api\/embeddings$/, (request) => ({ json: { embedding: embedding(sent(request)['prompt']) } })],
    [/^GET \/api\/version$/, () => ({ json: { version: '0.9.2' } })],
    [
      /^GET \/api\/tags$/,
      () => ({
        json: {
          models: ollama.models.map((name) => ({ name, size: 4_683_000_000, details: { family: 'qwen2', parameter_size: '7.6B' } })),
        },
      }),
    ],
    [/^POST \/api\/pull$/, () => ({ bytes: Buffer.from(ollama.progress.map((line) => `${JSON.stringify(line)}\n`).join('')) })],
    [
      /^POST \/api\/generate$/,
      (request) =>
        ollama.models.includes(sent(request)['model'])
          ? { json: { response: 'Thank them, and name the next step.', eval_count: 80, eval_duration: 2e9, load_duration: 1.26e9 } }
          : { status: 404, json: { error: `model '${sent(request)['model']}' not found` } },
    ],
  ]);
  return Object.assign(standIn, {
    asked,
    ollama,
    proxy,
    say: (...next: Script[]) => void (script = next),
    config: (setup: AiSetup) => settings(standIn.url, setup),
  });
}

/**
 * Gives a test's app a model that answers as scripted, and that ends with the app. It is the user's own server, which sees
 * people unmasked; `app.saveConfig(model.config('anthropic'))` makes it a vendor.
 */
export async function scriptAi(
  app: { saveConfig(change: Config): Promise<unknown>; close(): Promise<void> },
  ...script: Script[]
): Promise<AiStandIn> {
  const model = await startAi(...script);
  await app.saveConfig(model.config('custom'));
  const close = app.close;
  app.close = async () => void (await Promise.all([close(), model.close()]));
  return model;
}
