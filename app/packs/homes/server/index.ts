import type { ServerFeature } from '#core/server/feature.ts';
import { _reContextForAI } from './ai-context.ts';
import { buyerInterest } from './ai-tool.ts';
import { _hzWordsMigrate } from './word-renames.ts';

export const homes: ServerFeature = {
  config: { secrets: ['mlsFeeds[].secret'] },
  aiTools: [buyerInterest],
  cardContracts: { realEstate: { aiContext: _reContextForAI } },
  start(app) {
    app.after('renaming what goes by another word now', 3000, () => _hzWordsMigrate(app));
  },
};
