import type { AssistantAnswer, Question } from '#ai/models/shared/assistant.ts';
import { route, type Route } from '#core/shared/route.ts';

export const askAssistant: Route<Question, AssistantAnswer> = route('POST', '/api/chat/ask');
