export { _zvChatCtxRender, _zvChatCtxToggle, _zvChatEmptyRender } from './context/chip.ts';
export {
  _zvChatCtxChipText,
  _zvChatCtxLine,
  _zvChatCtxOn,
  _zvChatCtxSet,
  _zvChatPageCtx,
  _zvChatSnapshot,
  _zvChatTypeLabel,
} from './context/page-context.ts';
export { _zvRecNameBusy, _zvRecNameCache, _zvRecNameFetch } from './context/record-names.ts';
export { _zvChatClose, _zvChatEsc, _zvChatHomeShowing, _zvChatOpen, _zvChatRelease } from './dock/dock.ts';
export { _zvAutoAgo, _zvChatNewsGo, _zvChatNewsRender } from './dock/news.ts';
export { _zvChatPopOut, _zvDockOnlyBoot } from './dock/own-window.ts';
export { _zvChatBadgeRender, _zvChatGlowCss, _zvChatNotify } from './launcher/badge.ts';
export { _footerLogoSignal, _zvNotifyColor, _zvNotifyTop } from './launcher/kinds.ts';
export { _zvChatLauncherSync, _zvChatStackSync, _zvChipDragWire } from './launcher/stack.ts';
export { renderQuickActions } from './quick-actions/pills.ts';
export { _qaRun } from './quick-actions/run.ts';
export { _qaLoad, _qaMenu, _qaSave } from './quick-actions/saved.ts';
export { _dashChatHtml, _dashGiveBack, _dashInputKeydown, _dashToggleWebSearch, _dashWriteTo } from './thread/box.ts';
export {
  _dashApplyWide,
  _dashChatCtxInit,
  _dashClearThread,
  _dashClearThread as _dashClearChat,
  _dashHistory,
  _dashLeaveThread,
  _dashToggleWide,
  _dashWideOn,
  _zvThreadHeadSet,
} from './thread/messages.ts';
export { _zvChatInboxLoad, _zvChatRenderStrip, _zvDockBadges } from './views/inbox.ts';
export { _ZV_DOCK_BLURB, _zvChatSetInputMode, _zvDockPill, _zvDockReturn, _zvDockShow } from './views/views.ts';
