import { provide, type ServerFeature } from '#core/server/feature.ts';
import { genericActions } from './actions.ts';
import { answerQueue } from './answer-queue.ts';
import { settleClaims } from './carry-out.ts';
import { makeChatGate, runHeldCall } from './chat-gate.ts';
import { chatGate, proposals } from './door.ts';
import { answerOutsideDraft } from './outside-draft.ts';
import { makeQueue } from './queue.ts';
import { nowOf } from './rows.ts';

const hour = 3_600_000;

export const agents: ServerFeature = {
  services: [provide(proposals, makeQueue), provide(chatGate, makeChatGate)],
  routes: [...answerQueue, answerOutsideDraft],
  proposedActions: { ...genericActions, chat_tool: runHeldCall },
  tables: { indexed: { automation_pending: ['status', 'stamp', 'entityId'] } },
  // A standing rule is set through the agents' own route alone.
  config: { fromPage: (sent) => Object.fromEntries(Object.entries(sent).filter(([key]) => key !== 'qvl')) },
  start(app) {
    const startedAt = nowOf(app);
    const expire = (): Promise<number> => app.use(proposals).expire();
    app.after('settling the proposals that were under way', 2000, () => settleClaims(app, startedAt));
    app.after('clearing old proposals', 15_000, expire);
    app.every('clearing old proposals', hour, expire);
  },
};
