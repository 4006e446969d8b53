export {
  _aiaEmailCopy,
  _aiaEmailDownload,
  _aiaEmailOpen,
  _aiaEmailResolveTo,
  _aiaEmailSend,
  _aiaEmailText,
  _aiaEnrichScan,
} from './analysis/draft.ts';
export { _aiaFacts } from './analysis/facts.ts';
export { _aiaResolvePrompt, _aiaRunKey } from '../shared/analyses.ts';
export { _aiaLoadActions, _aiaPaneHtml, _aiaRunCardHtml, _aiaSelect } from './analysis/pane.ts';
export { _aiaAddStaged, _aiaFindPeople, _aiaStaged } from './analysis/people.ts';
export { _aiaRun, _aiaRunAll, _aiaRunCompetitor } from './analysis/run.ts';
export { _aiaMenu } from './analysis/section.ts';
export { _aiMixApply, _aiMixLoad, _aiMixPick, _aiMixPull, _aiMixTest } from './where/card.ts';
export { _aiAnswerHtml } from './answer.ts';
export * from './insights/actions.ts';
export {
  _aiChatTyped,
  _aiGetEntity,
  _aiIds,
  _aiInsightsCardHtml,
  _aiInsightsMountAll,
  _aiRenderChat,
  _aiRenderPinnedPrompts,
  _aiResetCard,
  _aiSetMode,
  _aiState,
  _aiWebSearch,
} from './insights/card.ts';
