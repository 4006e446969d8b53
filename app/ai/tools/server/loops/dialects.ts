import type { ChatCompletion, Destination, Outcome, Providers } from '#ai/models/server/door.ts';
import { withoutThoughts } from '#ai/models/shared/answer-object.ts';
import { isOllama } from '#ai/models/shared/vendors.ts';
import type { ToolDefinition, ToolInput } from '../../shared/tool.ts';

export interface Message {
  role: string;
  /** A text, or the provider's list of blocks. */
  content?: unknown;
  [field: string]: unknown;
}
export interface ModelRequest {
  system: string;
  messages: Message[];
  tools: readonly ToolDefinition[];
  webSearch: boolean;
  maxTokens: number;
}
export interface Call {
  id: string;
  name: string;
  /** Absent where the model's arguments broke off, or are no object. */
  input: ToolInput | undefined;
}
export interface ModelReply {
  /** As it goes back into the conversation. */
  message: Message;
  text: string;
  calls: Call[];
  searched?: boolean;
  /** The provider paused a long search, and goes on when it is asked again. */
  paused?: boolean;
  /** The text breaks off, for its room was used up. */
  cut?: boolean;
}

/** How one provider's interface is asked, and told what came of the tools that it called. */
export interface Dialect {
  ask(providers: Providers, to: Destination, request: ModelRequest): Promise<Outcome<ModelReply>>;
  results(answered: readonly { call: Call; result: string; failed?: boolean }[]): Message[];
}

interface Block {
  type: string;
  text?: string;
  id?: string;
  name?: string;
  input?: ToolInput;
}
const anthropicSearch = { type: 'web_search_20250305', name: 'web_search', max_uses: 5 };

const anthropic: Dialect = {
  async ask(providers, to, { system, messages, tools: own, webSearch, maxTokens }) {
    const tools = webSearch ? [...own, anthropicSearch] : own;
    const body = { model: to.model, max_tokens: maxTokens, messages, ...(system && { system }), ...(tools.length && { tools }) };
    const outcome = await providers.send<{ content?: Block[]; stop_reason?: string }>(to, body);
    if (!outcome.ok) return outcome;
    const { content = [], stop_reason } = outcome.data;
    const brokeOff = stop_reason === 'max_tokens' ? content.at(-1) : undefined;
    const calls = content.flatMap((block) =>
      block.type === 'tool_use'
        ? { id: block.id ?? '', name: block.name ?? '', input: block === brokeOff ? undefined : (block.input ?? {}) }
        : [],
    );
    // What stands before a search announces it; and an answer with citations comes in pieces of sentences.
    const searchedAt = content.findLastIndex(({ type }) => type === 'web_search_tool_result');
    const text = content
      .slice(searchedAt + 1)
      .map((block) => block.text ?? '')
      .join('');
    return {
      ...outcome,
      data: {
        message: { role: 'assistant', content },
        text,
        calls,
        searched: searchedAt >= 0,
        paused: stop_reason === 'pause_turn',
        cut: stop_reason === 'max_tokens',
      },
    };
  },
  results: (answered) => [
    {
      role: 'user',
      content: answered.map(({ call, result, failed }) => ({
        type: 'tool_result',
        tool_use_id: call.id,
        content: result,
        ...(failed && { is_error: true }),
      })),
    },
  ],
};

function asFunctions(tools: readonly ToolDefinition[]): object[] {
  return tools.map(({ name, description, input_schema }) => ({
    type: 'function',
    function: { name, description, parameters: input_schema },
  }));
}

/** OpenAI refuses a request that offers more. The app's own tools stand first. */
const mostFunctions = 128;

const withSystem = ({ system, messages }: ModelRequest): Message[] =>
  system ? [{ role: 'system', content: system }, ...messages] : messages;

export function inputIn(json: string): ToolInput | undefined {
  try {
    const input: unknown = JSON.parse(json || '{}');
    return input && typeof input === 'object' ? (input as ToolInput) : undefined;
  } catch {
    return undefined;
  }
}

const marked = /<tool_call>([^]*?)<\/tool_call>/g;

/** Smaller models write the call of a tool as their answer. It counts where that is nothing else: beside other words it may be a quote from a mail. */
function writtenCalls(text: string, tools: readonly ToolDefinition[]): Call[] {
  const isMarked = text.includes('<tool_call>') && !text.replace(marked, '').trim();
  const pieces = isMarked ? [...text.matchAll(marked)].map(([, json = '']) => json) : [text.replace(/^\s*```(?:json)?\s|```\s*$/g, '')];
  const found = pieces.flatMap((json) => (/^\s*[[{]/.test(json) ? inputIn(json) : undefined) ?? []).flat() as ToolInput[];
  const calls = found.map(({ name, arguments: given, parameters = given }, at): Call => {
    const input = typeof parameters === 'string' ? inputIn(parameters) : (parameters as ToolInput | undefined);
    return { id: `written_${at}`, name: String(name), input };
  });
  return calls.every(({ name, input }) => input && tools.some((tool) => tool.name === name)) ? calls : [];
}

function replyIn(outcome: Outcome<Partial<ChatCompletion> & { raw?: object }>, { tools }: ModelRequest): Outcome<ModelReply> {
  if (!outcome.ok) return outcome;
  const { message, finish_reason } = outcome.data.choices?.[0] ?? {};
  const calls = (message?.tool_calls ?? []).map(({ id, function: called }) => ({
    id,
    name: called.name,
    input: inputIn(called.arguments),
  }));
  const [text, own, cut] = [withoutThoughts(message?.content ?? ''), outcome.data.raw ?? message, finish_reason === 'length'];
  const written = calls.length ? [] : writtenCalls(text, tools);
  if (!written.length) return { ...outcome, data: { message: { role: 'assistant', ...own }, text, calls, cut } };
  // Ollama takes the arguments as an object, and the others as text.
  const tool_calls = written.map(({ id, name, input }) => ({
    id,
    type: 'function',
    function: { name, arguments: outcome.data.raw ? input : JSON.stringify(input) },
  }));
  return { ...outcome, data: { message: { role: 'assistant', ...own, content: '', tool_calls }, text: '', calls: written, cut } };
}

const openai: Dialect = {
  async ask(providers, to, request) {
    // OpenAI's newer models refuse the older name, which is the only one that other servers are sure to know.
    const room = to.provider === 'openai' ? 'max_completion_tokens' : 'max_tokens';
    const tools = request.tools.length ? { tools: asFunctions(request.tools.slice(0, mostFunctions)), tool_choice: 'auto' } : {};
    return replyIn(
      await providers.send(to, { model: to.model, messages: withSystem(request), ...tools, [room]: request.maxTokens }),
      request,
    );
  },
  results: (answered) => answered.map(({ call, result }) => ({ role: 'tool', tool_call_id: call.id, content: result })),
};

const ollama: Dialect = {
  ask: async (providers, to, request) =>
    replyIn(
      await providers.ollamaChatWithTools(to, {
        messages: withSystem(request),
        tools: asFunctions(request.tools),
        maxTokens: request.maxTokens,
      }),
      request,
    ),
  results: (answered) => answered.map(({ call, result }) => ({ role: 'tool', tool_name: call.name, content: result })),
};

/** Nothing for a provider that is offered no tools. */
export function dialectOf({ provider }: Destination): Dialect | undefined {
  if (provider === 'gemini') return undefined;
  return provider === 'anthropic' ? anthropic : isOllama(provider) ? ollama : openai;
}
