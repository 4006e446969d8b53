import { service, type Service } from '#core/server/feature.ts';
import type { AssistantAnswer, Question } from '../shared/assistant.ts';

export interface Asked extends Question {
  /** Answer with a web search, where this AI can. */
  webSearch?: boolean;
  maxTokens?: number;
}
export type Said = (AssistantAnswer & { ok: true; searched?: boolean }) | (AssistantAnswer & { ok: false });

/** Answers what people ask in the chat, and what the app asks in their name. */
export interface Assistant {
  answer(asked: Asked): Said | Promise<Said>;
}
export const assistant: Service<Assistant> = service('assistant');

/** What the book holds about a record, for an AI to read; empty for one that is not there. */
export type RecordContext = (type: string, id: string) => Promise<string>;
export const recordContext: Service<RecordContext> = service('what an AI reads of a record');
