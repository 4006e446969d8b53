import type { IncomingMessage } from 'node:http';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Config } from '#core/shared/config.ts';
import type { Refused } from '#core/shared/route.ts';
import type { AuditFailed, SiteAudit, Strategy } from '#insight/research/shared/site-audit.ts';
import type { AssistantAnswer, Question } from '../shared/assistant.ts';
import type { AiAuditLine, ModelCall } from '../shared/audit-log.ts';
import type { AiCall, Generation, NotGenerated } from '../shared/call.ts';
import type { AiRoute } from '../shared/routing.ts';

/** Every single generation: routed by the user's choice, masked, cut to fit, tried elsewhere when it fails, and logged. */
export interface Ai {
  /** Never throws. */
  _aiGen(call: AiCall): Promise<Generation>;
  /** Whether a generation can be attempted; background work gives up quietly when not. */
  _aiReady(): boolean;
}
export const ai: Service<Ai> = service('AI');

export type Asked = Pick<Question, 'text' | 'history' | 'context' | 'webSearch'> &
  Pick<AiCall, 'task' | 'kind' | 'tier' | 'toOthers' | 'maxTokens' | 'entityType' | 'entityId'>;
export type Said =
  | (AssistantAnswer & { ok: true; cut?: boolean; searched?: boolean; canSearch?: boolean })
  | (AssistantAnswer & { ok: false });

/** `_aiGen` for a question that comes with what was said before and with something to read. */
export interface Assistant {
  answer(asked: Asked): Said | Promise<Said>;
}
export const assistant: Service<Assistant> = service('assistant');

/**
 * What the book holds about a record, for an AI to read; empty for one that is not there. Notes and meetings that are
 * kept to the user's own side are marked as internal, and left out for a text that goes `toOthers`.
 */
export type RecordContext = (type: string, id: string, toOthers?: 'toOthers') => Promise<string>;
export const recordContext: Service<RecordContext> = service('what an AI reads of a record');

/** What one card of a record's page has to tell a model. */
export interface CardContract {
  /**
   * A heading between `===` and the lines below it; empty when the card has nothing to say of this record. Lines that end
   * with "(internal)" are left out for others.
   */
  aiContext(entityType: string, entityId: string, app: App): string | Promise<string>;
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    cardContracts?: { readonly [kind: string]: CardContract };
    /** By record type, the fields that are for the user's own side: an AI that writes for others doesn't read them. */
    ownSideFields?: { readonly [type: string]: readonly string[] };
  }
}
export interface CardContext {
  /** The blocks of all cards but those in `skip`, within one budget and between line feeds; `recordContext` holds them already. */
  buildCardAIContext(entityType: string, entityId: string, skip?: readonly string[]): Promise<string>;
}
export const cardContext: Service<CardContext> = service('what an AI reads of a record’s cards');

export interface AccountInsights {
  /**
   * The value of `{{ai_insights}}`: the account's latest AI summary, else a few sentences written now; empty when neither can
   * be had. The caller keeps `cache` for one batch of mail, so that an account costs at most one call.
   */
  _resolveEntityAiInsights(
    companyId: string,
    config: Config,
    cache: { [companyId: string]: string },
    options?: { noGenerate?: boolean },
  ): Promise<string>;
}
export const accountInsights: Service<AccountInsights> = service('insights about accounts');

/** Where a request goes. `provider` also names its dialect: the managed service is `openai`, and `custom` speaks as OpenAI does. */
export interface Destination extends AiRoute {
  apiKey: string;
  /** Goes through the product's AI service. */
  managed: boolean;
}
export type Wanted = Pick<AiCall, 'task' | 'tier' | 'provider' | 'apiKey' | 'model' | 'lightModel'> & { chars?: number };

/** A provider's answer. `status` is 0 where none came. */
export type Outcome<Data> = { ok: true; status: number; data: Data } | Failed;
export interface Failed extends NotGenerated {
  status: number;
  /** Nothing was sent. */
  refused?: boolean;
  /** Larger than the account may send in a minute: the share of it that it may. */
  tooLarge?: number;
}

export interface ToolCall {
  id: string;
  type: 'function';
  /** `arguments` is JSON text. */
  function: { name: string; arguments: string };
}
export interface ChatCompletion {
  choices: { message: { role: 'assistant'; content: string | null; tool_calls?: ToolCall[] }; finish_reason: string }[];
  usage?: unknown;
}
/** Messages in Ollama's form, the system text among them, and tools in OpenAI's. */
export interface OllamaChat {
  messages: object[];
  tools?: object[];
  maxTokens?: number;
  format?: string | object;
}

/** The one way to a model: every request obeys the AI mode, has a time limit, waits out a rate limit and fails with a sentence. */
export interface Providers {
  /** Where the settings send this work. Whether it may go there is `send`'s to say. */
  destination(wanted: Wanted): Destination;
  /** Where to try next when a call to `failed` did not succeed. */
  fallbacks(failed: Destination, tier?: 'light'): Destination[];
  /** Posts a body in the destination's dialect to its chat interface, or to OpenAI's Responses. Never throws. */
  send<Data>(to: Destination, body: object, api?: 'responses'): Promise<Outcome<Data>>;
  /** Ollama's answer in OpenAI's shape. `raw` is Ollama's own message: that is the one to put back into the conversation. */
  ollamaChatWithTools(to: Destination, chat: OllamaChat): Promise<Outcome<ChatCompletion & { raw: object }>>;
  ollamaList(baseUrl?: string): Promise<{ ok: true; models: OllamaModel[] } | Refused>;
  /** The characters that a cloud model can be sent. */
  _aiBudgetForModel(provider: string, model: string): number;
  /** Waits until so many tokens fit into this minute's allowance; for those who read a long text in several passes. */
  _aiTpmGate(provider: string, model: string, needTokens: number, label?: string): Promise<void>;
  /** A long text in parts that a model can read at once, each given when there is room for it in this minute's allowance. */
  inPasses(text: string, wanted: Wanted): AsyncIterable<string>;
}
export const providers: Service<Providers> = service('AI providers');

export interface OllamaModel {
  name: string;
  size: number;
  family: string;
  params: string;
}

export interface CallReport
  extends Partial<Omit<ModelCall, 'host' | 'local' | 'leftTheMachine'>>, Pick<AiCall, 'task' | 'chatType' | 'entityType' | 'entityId'> {
  taskUndeclared?: boolean;
  /** Whether the call went through the product's AI service; taken from the settings when absent. */
  managed?: boolean;
  /** Nothing was sent. */
  refused?: boolean;
}

/** What the AI did and where the data went. Writing never fails its caller. */
export interface AiAudit {
  logAiAction(entry: Partial<Omit<AiAuditLine, 'id' | 'timestamp'>>): void;
  _aiEgressLog(config: Config, report: CallReport): void;
  newestFirst(): AsyncIterable<AiAuditLine>;
  /** Writes the log anew with `change` made to its text, a few lines at a time. */
  rewrite(change: (text: string) => string): Promise<void>;
}
export const aiAudit: Service<AiAudit> = service('AI audit log');

/** What the product's AI service does beside generations, which go through `providers`. Nothing here throws. */
export interface ManagedAi {
  /** `status` and `data` are those of the service behind it. Refused while AI is kept local. */
  ask<Data>(op: 'embeddings' | 'census' | 'pagespeed', fields: object): Promise<Outcome<Data> & { keyProblem?: boolean }>;
  /** For an install without a PageSpeed key of its own. */
  _managedPsiAudit(url: string, strategy?: Strategy): Promise<SiteAudit | AuditFailed>;
  /** Relays one write of the owner console. The secret of the request goes along; the service checks it. */
  _ownerSetViaProxy(
    proxyUrl: string,
    request: Pick<IncomingMessage, 'headers'>,
    payload: { secret?: string },
    path: string,
    value: unknown,
    merge?: boolean,
  ): Promise<{ ok: true } | (Refused & { status: number })>;
}
export const managedAi: Service<ManagedAi> = service('managed AI');
