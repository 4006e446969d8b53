export { _cmdkShow, _zvExternalSearch } from './open-palette.ts';
export { _navAttachBadge, _navAttachIconBadge, _navSetCount } from './badges.ts';
export { _zvNavBarDragProps } from './bar-drag.ts';
export { _renderTopbarIcons, applyNav, renderHomeNav } from './bars.ts';
export { clearCmdChat, cmdChip } from './commands/chat.ts';
export { _handleCmdNavigation } from './commands/navigate.ts';
export { _cmdBarShow, closeCmdBar } from './commands/open-bar.ts';
export { _buildRecordHtml, _openCmdRecord, activateContactsPanel, drillIntoContactByEmail } from './commands/record-chips.ts';
export { _navDrawMe } from './header.ts';
export {
  _navCur,
  _navForget,
  _navFwd,
  _navGoBack,
  _navGoFwd,
  _navLocLabel,
  _navRetype,
  _navStack,
  _navTrack,
  _zvLastUserPanel,
} from './history.ts';
export {
  _navIconsOnly,
  _navItemHidden,
  _navItems,
  _navPlacement,
  _zvNavHide,
  _zvNavMoveBefore,
  saveNavIconsOnly,
  saveNavItems,
  saveNavPlacement,
} from './items.ts';
export {
  _ZV_LIFE_HIDE,
  _ZV_WORK_HIDE,
  _zvModeApply,
  _zvModeGatePanel,
  _zvModePaint,
  _zvModeQ,
  _zvModeSet,
  _zvModeToggle,
  _zvUiMode,
} from './mode.ts';
export {
  _pruneRecentlyViewed,
  _recentlyViewed,
  _rvCleanGhosts,
  _rvItem,
  _rvOfMode,
  _rvOpen,
  _rvShown,
  _trackPanelView,
  renderRecentlyViewed,
  saveRecentViewedCount,
  trackRecentView,
} from './recent.ts';
export { _navActivate, _navOpenApp, _navShortcutAdd, _navShortcutRemove } from './shortcuts.ts';
export { _navSwipeFlash } from './swipe.ts';
export { _navMore } from './bar-overflow.ts';
export { _navAvailableTargets, _navReservedLabels, _QA_PANELS, goPanel, switchPanel } from './travel.ts';
export { _navFixedTop } from '../shared/nav-item.ts';
export { _navResolvePanelId } from '../shared/default-items.ts';
export { _navNormLabel } from '../shared/page-label.ts';
export { _RV_NOT_PAGES } from '../shared/recent.ts';
export { _cmdkFuzzy, _cmdkRank, _cmdkTop } from '../shared/rank.ts';
