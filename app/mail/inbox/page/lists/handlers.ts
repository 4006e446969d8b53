export { _inboxLoadOlder, _inboxLoadThread } from './bucket-mail.ts';
export { _inboxBucketTabsHtml, _inboxOpen, _inboxRailBadge, _inboxSetBucketTab, _zvBucketSlim, _zvBucketSlimToggle } from './buckets.ts';
export { _inboxCardFile, _inboxCkAll, _inboxMsgSecShow, _inboxSecSelAll, _inboxSelCount, _inboxSelectedIds } from './cards.ts';
export { _inboxDeleteDraft } from './drafts.ts';
export {
  _inboxFlatSortKey,
  _inboxFolderSel,
  _inboxSetFolder,
  _inboxSetTab,
  _inboxSetView,
  _inboxSortMenu,
  _inboxViewTab,
} from './flat-head.ts';
export { _inboxLoadInbox } from './flat.ts';
export { _zvMailChanged } from './follow.ts';
export { _inboxFitHeight } from './frame.ts';
export { _inboxFmtDT } from './loaded.ts';
export * from './page.ts';
export {
  _inboxCardOpen,
  _inboxCtxIds,
  _inboxFlatSelIds,
  _inboxFlatToggleSel,
  _inboxFlatToggleSel as _inboxSrchToggleSel,
  _inboxRowClick,
  _inboxRowSelPaint,
  _zvSelSet,
} from './selection.ts';
export * from './swipe.ts';
export {
  _inboxOpenFirstThread,
  _inboxRenderThreads,
  _inboxThreadRowClick,
  _inboxThrListResize,
  _inboxThrSelMsgIds,
  _inboxThrToggleSel,
} from './threads.ts';
export {
  _inboxBarAutoCompact,
  _inboxPopOutBtn,
  _inboxSearchTyped,
  _inboxTabBtn,
  _inboxTabsIconsOnly,
  _inboxTabsIconsToggle,
} from './top-bar.ts';
