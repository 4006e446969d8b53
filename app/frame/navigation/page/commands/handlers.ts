export { cmdInputChanged, cmdInputKeydown } from './bar.ts';
export { execCmd } from './execute.ts';
export { findEntity } from './find-entity.ts';
export {
  _cmdMentionIdx,
  _cmdMentionItems,
  _cmdSearchTimer,
  _cmdSelectedEntity,
  hideCmdMentions,
  highlightCmdMention,
  searchCmdMentions,
  selectCmdMention,
} from './mentions.ts';
export { _cmdOpenResult } from './results.ts';
