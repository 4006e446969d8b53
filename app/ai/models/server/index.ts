import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { toolLoops } from '#ai/tools/server/door.ts';
import { roomFor } from '../shared/call.ts';
import { _aiMode, localBudget, previewRows, routePreview } from '../shared/routing.ts';
import { makeAccountInsights } from './account-insight.ts';
import { answerAuditLog, makeAiAudit } from './audit-log.ts';
import { makeCardContext } from './card-context.ts';
import { accountInsights, ai, aiAudit, assistant, cardContext, managedAi, providers, recordContext, type Assistant } from './door.ts';
import { answerDraftType } from './draft-type.ts';
import { makeAi } from './generate.ts';
import { makeManagedAi } from './managed.ts';
import { answerMix, makeMix, mix } from './mix.ts';
import { makeProviders } from './providers.ts';
import { makeRecordContext } from './record-context.ts';
import { answerRunPrompt } from './run-prompt.ts';
import { keysFollowProvider, settingsRoutes } from './settings.ts';
import { answerSaveChat, answerSummarize } from './summarize.ts';

function makeAssistant(app: App): Assistant {
  return {
    answer({ text, history, context, webSearch, ...call }) {
      if (webSearch && !history.length) return app.use(toolLoops).aiSearch(context, text, roomFor('prose', call.maxTokens), call.task);
      return app.use(ai)._aiGen({ ...call, system: context, messages: [...history, { role: 'user', content: text }] });
    },
  };
}

const answerRoutePreview = answer(
  routePreview,
  {
    aiMode: z.string().optional(),
    aiProvider: z.string().optional(),
    aiLocalTasks: z.array(z.string()).optional(),
    aiModelLocal: z.string().optional(),
    ollamaNumCtx: z.number().optional(),
    chars: z.number().nonnegative().optional(),
  },
  ({ chars = 4000, ...unsaved }, app) => {
    const config = { ...app.loadConfig(), ...unsaved };
    return { ok: true, mode: _aiMode(config), localBudget: localBudget(config), rows: previewRows(config, chars) };
  },
);

export const models: ServerFeature = {
  services: [
    provide(ai, makeAi),
    provide(aiAudit, makeAiAudit),
    provide(assistant, makeAssistant),
    provide(managedAi, makeManagedAi),
    provide(mix, (app) => makeMix(app)),
    provide(providers, (app) => makeProviders(app)),
    provide(recordContext, makeRecordContext),
    provide(cardContext, makeCardContext),
    provide(accountInsights, makeAccountInsights),
  ],
  routes: [
    ...answerMix,
    answerAuditLog,
    answerDraftType,
    answerRoutePreview,
    answerRunPrompt,
    answerSaveChat,
    answerSummarize,
    ...settingsRoutes,
  ],
  // What the user asked of the AI names people.
  afterErase: (app, _rows, { without }) => app.use(aiAudit).rewrite(without),
  config: {
    secrets: ['aiApiKey', 'aiCustomKey', 'aiAnthropicKey', 'aiOpenaiKey', 'aiGeminiKey'],
    fromPage: keysFollowProvider,
    defaults: ({ aiProvider = '', aiApiKey = '', aiModel = '' }) => ({ aiProvider, aiApiKey, aiModel }),
  },
};
