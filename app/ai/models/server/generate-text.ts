import { withoutThoughts } from '../shared/answer-object.ts';
import type { Turn } from '../shared/assistant.ts';
import type { AnswerKind, Generated, Picture } from '../shared/call.ts';
import { isOllama } from '../shared/vendors.ts';
import type { ChatCompletion, Destination, Failed, Outcome, Providers } from './door.ts';

export interface TextRequest {
  system: string;
  messages: Turn[];
  picture?: Picture | undefined;
  maxTokens: number;
  /** The form that Ollama is held to. */
  format?: string | object;
}
type Call = (providers: Providers, to: Destination, request: TextRequest) => Promise<Generated | Failed>;

const generated = (text: string | null | undefined, usage: unknown, cut: boolean): Generated => {
  return { ok: true, text: withoutThoughts(text ?? '').trim(), usage, ...(cut && { cut }) };
};
const withSystem = ({ system }: TextRequest, messages: object[]): object[] =>
  system ? [{ role: 'system', content: system }, ...messages] : messages;

/** The messages, the last with the request's picture as a dialect attaches one. */
function withPicture({ messages, picture }: TextRequest, attach: (text: string, picture: Picture) => object): object[] {
  return messages.map((turn, at) => (picture && at === messages.length - 1 ? { ...turn, ...attach(turn.content, picture) } : turn));
}

const _callAnthropic: Call = async (providers, to, request) => {
  const { system, maxTokens } = request;
  const messages = withPicture(request, (text, { mime, base64 }) => ({
    content: [
      { type: 'image', source: { type: 'base64', media_type: mime, data: base64 } },
      { type: 'text', text },
    ],
  }));
  type Message = { content?: { text?: string }[]; stop_reason?: string; usage?: unknown };
  const outcome = await providers.send<Message>(to, { model: to.model, max_tokens: maxTokens, ...(system && { system }), messages });
  if (!outcome.ok) return outcome;
  const { content = [], stop_reason, usage } = outcome.data;
  return generated(content.flatMap(({ text }) => text ?? []).join('\n'), usage, stop_reason === 'max_tokens');
};

const _callGemini: Call = async (providers, to, { system, messages, picture, maxTokens }) => {
  type Content = {
    candidates?: { content?: { parts?: { text?: string; thought?: boolean }[] }; finishReason?: string }[];
    usageMetadata?: unknown;
  };
  const first = messages.find(({ role }) => role !== 'assistant');
  const contents = messages.map((turn) => ({
    role: turn.role === 'assistant' ? 'model' : 'user',
    parts: [
      { text: turn === first && system ? `${system}\n\n${turn.content}` : turn.content },
      ...(picture && turn === messages.at(-1) ? [{ inline_data: { mime_type: picture.mime, data: picture.base64 } }] : []),
    ],
  }));
  const outcome = await providers.send<Content>(to, { contents, generationConfig: { maxOutputTokens: maxTokens, temperature: 0.7 } });
  if (!outcome.ok) return outcome;
  const [candidate] = outcome.data.candidates ?? [];
  // A long answer may come in several parts.
  const text = candidate?.content?.parts?.flatMap((part) => (part.thought ? [] : (part.text ?? ''))).join('');
  return generated(text, outcome.data.usageMetadata, candidate?.finishReason === 'MAX_TOKENS');
};

function completed(outcome: Outcome<Partial<ChatCompletion>>): Generated | Failed {
  if (!outcome.ok) return outcome;
  const [choice] = outcome.data.choices ?? [];
  return generated(choice?.message?.content, outcome.data.usage, choice?.finish_reason === 'length');
}

const _callOpenAI: Call = async (providers, to, request) => {
  // OpenAI's newer models refuse the older name, which is the only one that other servers are sure to know.
  const room = to.provider === 'openai' ? 'max_completion_tokens' : 'max_tokens';
  const messages = withPicture(request, (text, { mime, base64 }) => ({
    content: [
      { type: 'text', text },
      { type: 'image_url', image_url: { url: `data:${mime};base64,${base64}` } },
    ],
  }));
  return completed(await providers.send(to, { model: to.model, messages: withSystem(request, messages), [room]: request.maxTokens }));
};

const _callOllama: Call = async (providers, to, request) => {
  const messages = withPicture(request, (_, { base64 }) => ({ images: [base64] }));
  return completed(await providers.ollamaChatWithTools(to, { ...request, messages: withSystem(request, messages) }));
};

/** The tokens that a model which thinks before it answers may need for that. */
const roomToThink = 8000;

/** One answer of one provider, asked in its dialect, as plain text. */
export const generateText: Call = async (providers, to, request) => {
  if (isOllama(to.provider)) return _callOllama(providers, to, request);
  const call = to.provider === 'anthropic' ? _callAnthropic : to.provider === 'gemini' ? _callGemini : _callOpenAI;
  const result = await call(providers, to, request);
  const wasAllThought = result.ok && result.cut && !result.text;
  return wasAllThought ? call(providers, to, { ...request, maxTokens: request.maxTokens + roomToThink }) : result;
};

/** A model that spent its room on thinking, or held back, leaves nothing that could be shown or stored as its answer. */
export function unlessEmpty(result: Generated | Failed, kind: AnswerKind = 'prose'): Generated | Failed {
  // As prose, `{}` and "..." say nothing.
  const isEmpty = result.ok && (kind === 'prose' ? /^[\p{P}\s]*$/u.test(result.text) : !result.text);
  return isEmpty ? { ok: false, status: 200, error: 'The AI gave an empty answer. Try again.' } : result;
}
