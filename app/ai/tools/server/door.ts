import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Route } from '#core/shared/route.ts';
import type { Turn } from '#ai/models/shared/assistant.ts';
import type { Mention } from '#book/notes/shared/note.ts';
import type { QueryField, QueryType } from '../shared/query.ts';
import type { AiAction, LoopAnswer, ToolAnswer, ToolDefinition, ToolInput } from '../shared/tool.ts';

export { auditSaid } from './tools/audit.ts';
export { storedKeys } from './tools/field-rules.ts';

export interface ToolCall {
  app: App;
  /** The record that the conversation is about; both may be empty. */
  entityType: string;
  entityId: string;
  /** The tool adds what the screen is to show. */
  actions: AiAction[];
  /** When the call was put to a person, who has approved it since. */
  heldAt?: string | undefined;
}

/** Thrown by a tool that won't do what was asked. The message is all that the model reads: it says what to call next. */
export class ToolRefusal extends Error {}

export interface AiTool extends ToolDefinition {
  /** The route that does its work; the tool is there only in an app that answers it. */
  needs?: Pick<Route<never, unknown>, 'method' | 'path'>;
  /** For a tool that only some installs have a use for. */
  isThere?(app: App): boolean;
  /** A sentence for the system prompt of a chat turn; may be empty. */
  hint?(app: App): string;
  /** Gives the text that the model reads. One that begins with "✓" tells of something done, in words fit for the user. */
  run(input: ToolInput, call: ToolCall): string | Promise<string>;
  /**
   * For a tool whose calls wait for the user's yes: says what this one does, for them to decide by. It changes nothing, and refuses
   * what `run` would, so that the model can still put it right.
   */
  foresee?(input: ToolInput, call: ToolCall): string | Promise<string>;
}

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** What a model may call of this feature. Of two tools with one name the later counts. */
    aiTools?: AiTool[];
  }
}

export interface AiTools {
  /** The standard set: the app's own tools, without those of connected servers. */
  list(): ToolDefinition[];
  hints(): string[];
  /** Runs any tool by its name, and never throws. Holds nothing back for approval: that is the chat loop's business. */
  executeAiTool(name: string, input?: ToolInput, entityType?: string, entityId?: string, heldAt?: string): Promise<ToolAnswer>;
  /** What a call would do, in words; empty where its tool doesn't tell. Never throws either. */
  foresee(name: string, input: ToolInput, entityType?: string, entityId?: string): Promise<ToolAnswer>;
}
export const aiTools: Service<AiTools> = service('the tools of the AI');

export interface ToolTurn {
  system: string;
  /** The conversation; the last is the user's question. */
  messages: readonly Turn[];
  /** Lets the model search the web, where its provider can. */
  webSearch?: boolean;
  /** The record that the conversation is about, and its name. */
  entityType?: string;
  entityId?: string;
  who?: string;
  /** Of each request; worked out from the question when absent. */
  maxTokens?: number;
  /** Once it is aborted the turn ends, and no further tool runs. */
  signal?: AbortSignal;
  /** In place of the standard set and the connected servers' tools; an empty list leaves only the web search. */
  toolsOverride?: readonly ToolDefinition[];
}
export type Searched =
  | {
      ok: true;
      text: string;
      searched: boolean;
      /** The model could have searched, whether it did or not. */ canSearch: boolean;
      cut?: boolean;
    }
  | { ok: false; error: string; searched: false; needsSetup?: boolean };

/** Neither throws. Both choose the provider as the settings say, and obey the AI mode. */
export interface ToolLoops {
  /** Asks the model, runs the tools that it calls and asks again, until it answers in words. */
  turn(turn: ToolTurn): Promise<LoopAnswer>;
  /** One answer, from the web where the provider can search it, else from what the model knows. */
  aiSearch(system: string, prompt: string, maxTokens?: number, task?: string): Promise<Searched>;
}
export const toolLoops: Service<ToolLoops> = service('the tool loops');

/** Queries over any record type, without a schema. A name that is no type has no records and no fields. */
export interface RecordQueries {
  /** Every record of a type, leads with their live score. Name the `fields` wherever they are known: then no others are read. */
  _queryFetchType(type: string, fields?: readonly string[]): Promise<AnyRecord[]>;
  /** The fields that the first 300 records have, in the order in which they are met. */
  _queryDiscoverFields(type: string): Promise<QueryField[]>;
  _queryTypeList(): QueryType[];
  /** The records in the order of a field, those without a value last in both directions. */
  sorted<Row extends object>(records: readonly Row[], field: string, dir?: 'asc' | 'desc'): Promise<Row[]>;
}
export const recordQueries: Service<RecordQueries> = service('record queries');

export interface Mentions {
  /** The records that a message tags with @, as a block to append to the model's context; empty when there are none. */
  resolveMentionContext(tagged: readonly Partial<Mention>[] | undefined): string;
}
export const mentions: Service<Mentions> = service('tagged records');
