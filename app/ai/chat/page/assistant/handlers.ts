export { _dashNameInText, _dashWordIn, _nlQueryLookup } from '../../shared/requests.ts';
export { _dashKeepIntel, _zvSaveIntelNote } from './account.ts';
export {
  _aiNavigateAction,
  _dashActionsHtml,
  _dashOpenSearchHit,
  _dashOpenSearchHitByIdx,
  _dashRenderSearchHits,
  _zvChatAskSupport,
  _zvChatSetUp,
} from './answer.ts';
export { _dashLocalAddContact, _nlApplyPanelFilter } from './commands.ts';
export * from './mentions.ts';
export * from './send.ts';
