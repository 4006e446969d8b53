import { provide, type ServerFeature } from '#core/server/feature.ts';
import { assistant, recordContext } from './door.ts';
import { answerDraftType } from './draft-type.ts';
import { makeRecordContext } from './record-context.ts';
import { answerRunPrompt } from './run-prompt.ts';

const noneYet = { ok: false, error: 'No AI is set up yet.', needsSetup: true } as const;

export const models: ServerFeature = {
  services: [provide(assistant, () => ({ answer: () => noneYet })), provide(recordContext, makeRecordContext)],
  routes: [answerDraftType, answerRunPrompt],
  config: {
    secrets: ['aiApiKey', 'aiCustomKey'],
    defaults: ({ aiProvider = '', aiApiKey = '', aiModel = '' }) => ({ aiProvider, aiApiKey, aiModel }),
  },
};
