import type { AssistantAnswer, Question } from '#ai/models/shared/assistant.ts';
import { route, type Route } from '#core/shared/route.ts';

export const askAssistant: Route<Question, AssistantAnswer> = route('POST', '/api/chat/ask');
/** Ends the work on a question, which is then answered with what was done until then. */
export const stopAnswer: Route<{ key: string }, { ok: true }> = route('POST', '/api/chat/stop');
