import { provide, type ServerFeature } from '#core/server/feature.ts';
import { assistant } from './door.ts';

const noneYet = { ok: false, error: 'No assistant is set up yet. Choose one in Settings, under AI.', needsSetup: true } as const;

export const ai: ServerFeature = {
  services: [provide(assistant, () => ({ answer: () => noneYet }))],
  config: {
    secrets: ['aiApiKey', 'aiCustomKey'],
    defaults: ({ aiProvider = '', aiApiKey = '', aiModel = '' }) => ({ aiProvider, aiApiKey, aiModel }),
  },
};
