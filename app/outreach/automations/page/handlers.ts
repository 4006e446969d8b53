export {
  _autoApprovalList,
  _autoApprovalRow,
  _autoApproveAll,
  _autoDismissAsk,
  _autoDismissPick,
  _autoPendingAct,
  _qvlOpenItem,
  _qvlPendBits,
} from './approvals.ts';
export {
  _autoAddCondition,
  _autoCloseBuilder,
  _autoDropCondition,
  _autoEdit,
  _autoFieldTrChange,
  _autoSaveRule,
  _autoTrigChange,
  _autoTrigFieldList,
  _zvZaShow,
} from './builder.ts';
export {
  _adBulkDiscard,
  _adOpen,
  _adTick,
  _adTyped,
  _autoRespondHtml,
  approveAutoDraft,
  discardAutoDraft,
  loadAutoDrafts,
  renderAutoDrafts,
  renderAutoRespondToggle,
  toggleAutoRespond,
} from './drafts.ts';
export { _zvPendOpen, _zvPendOpenHtml, _zvPendViewBits } from './pending-view.ts';
export { _autoData, _autoEntList, _autoEntOptions, _autoFlowHtml, _autoTrigLabel, _autoWords, _engScopeHtml } from './picture.ts';
export { _autoDelete, _autoExpand, _autoRunNow, _autoTest, _autoToggle, _engLoad, _engOpen, _zvOpenAutomations } from './screen.ts';
export { _engDismiss, _engRenderHot, _engRenderSignals, _engUnhot } from './signals.ts';
