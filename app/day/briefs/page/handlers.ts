export {
  _zvDocDigestBuild,
  _zvDocDigestDraw,
  _zvDocDigestHide,
  _zvDocDigestHtml,
  _zvDocDigestLoad,
  _zvDocDigestSlot,
} from './card/doc-digest.ts';
export { _briefAllowFact, _briefPruneFact } from './card/facts.ts';
export { _briefAgo, _briefPoll, _briefRefresh, _briefRerender, _briefStampHtml } from './card/refresh.ts';
export { _briefWrite } from './card/section.ts';
export { _briefDownloadDraftEml } from './drafts/eml.ts';
export {
  _briefDiscardDraft,
  _briefDraftClose,
  _briefDraftHtmlInfo,
  _briefDraftSave,
  _briefDraftSaveSend,
  _briefDraftTyped,
  _briefPreviewDraft,
  _briefPreviewLater,
  _briefRegenDraft,
  _briefSchedOpen,
  _briefSchedOpts,
  _briefSchedPick,
  _briefSchedSet,
  _briefSendDraft,
  _briefVariants,
  _briefVariantUse,
  _briefVarList,
} from './drafts/review.ts';
export { _briefClosingGrid, _briefExtrasHtml, _briefFetchExtras, _briefGo, _briefQuotaTicker, _briefSimpleGrid } from './morning/grids.ts';
export {
  _briefHtml,
  _briefMatchEmail,
  _briefOpen,
  _briefOpenCal,
  _briefPrepFormat,
  _briefRenderFromCache,
  _briefRenderPage,
  openBrief,
} from './morning/page.ts';
export {
  _briefActionDone,
  _briefBizNewOpp,
  _briefBizPeople,
  _briefBulk,
  _briefDealGuidance,
  _briefDismiss,
  _briefDraftOne,
  _briefFindExecs,
  _briefLiGo,
  _briefLoadMuted,
  _briefMore,
  _briefMutedOpen,
  _briefPick,
  _briefPickAll,
  _briefRepaintLive,
  _briefSnoozeClose,
  _briefSnoozeSet,
  _briefUnmute,
  _briefUpdateAllCounts,
  _briefUpdateCount,
} from './morning/people.ts';
export { _briefOpenRoomInbox, _briefRoomsLoad } from './morning/rooms.ts';
export { _briefSaveAutoDraft, _briefSaveGuidance, _briefSettingsOpen } from './morning/settings.ts';
export { _zvStallPushOut, _zvStallSaveLost, _zvStallSaveNext, _zvStallWrite } from './morning/stall-card.ts';
export { _briefData, _briefExtras, _briefLiCache, _briefMuted, _briefPurgeEverywhere, _briefSel } from './morning/state.ts';
export {
  _briefTaskClose,
  _briefTaskDay,
  _briefTaskDelete,
  _briefTaskDone,
  _briefTaskGo,
  _briefTaskIcon,
  _briefTaskModalRender,
  _briefTaskOpen,
  _briefTaskOpenAny,
  _briefTaskResched,
  _briefTodayDone,
  _briefTypeLabel,
} from './morning/tasks.ts';
export { skinBrief } from './skin/skin.ts';
export { _zvbJump } from './skin/tiles.ts';
export {
  _triageAction,
  _triageBulk,
  _triageData,
  _triageDateFmt,
  _triageDraft,
  _triageMore,
  _triageOpenMail,
  _triagePick,
  _triagePickAll,
  _triageRenderPage,
  _triageSel,
  _triageSnoozeMenu,
  _triageSnoozeSet,
  openTriage,
} from './triage/page.ts';
export { _replyTriageFetch } from './triage/read.ts';
export { _replySayDone, _replySayOptedOut, _replySaySnoozed } from './triage/settled.ts';
export { _wrapData, _wrapHtml, _wrapOpen, _wrapRenderPage, _wrapTaskWho, openWrap } from './wrap/page.ts';
export { _WRAP_RATE, _wrapRating } from './wrap/rating.ts';
export { _zvBriefAge, _zvBriefCached, _zvBriefLoad, _zvBriefRefresh, _zvTeeUp } from './wrap/tee-up.ts';
export { _briefFactKey } from '../shared/account-brief.ts';
