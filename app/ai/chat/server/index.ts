import { z } from 'zod';
import { assistant } from '#ai/models/server/door.ts';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { askAssistant } from '../shared/ask-routes.ts';
import { answerConversations } from './conversations.ts';

const turn = z.object({ role: z.enum(['user', 'assistant']), content: z.string() });

export const chat: ServerFeature = {
  routes: [
    answer(askAssistant, { text: z.string().min(1), history: z.array(turn), context: z.string() }, (question, app) =>
      app.use(assistant).answer({ ...question, task: 'agent' }),
    ),
    ...answerConversations,
  ],
};
