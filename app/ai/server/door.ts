import { service, type Service } from '#core/server/feature.ts';
import type { AssistantAnswer, Question } from '../shared/assistant.ts';

/** Answers what people ask in the chat. */
export interface Assistant {
  answer(question: Question): AssistantAnswer | Promise<AssistantAnswer>;
}
export const assistant: Service<Assistant> = service('assistant');
