export * from '../shared/reading/plain-body.ts';
export { _gmailAppPwGo } from './accounts/app-password.ts';
export { mailFrame, mailHeight } from './history/frame.ts';
export { _ehCompose, _emailDetailCurrent, _emailReplyForward, _openEmailDetail, _openSharedMail } from './history/detail.ts';
export { _ehMsgToggle, _ehPaneMsgHeader, _ehPictures, showMessage as _ehMsgAgain } from './history/reader.ts';
export { _roomEmailTab, _roomUnshareItem, _shareEntityEmail } from './history/rows.ts';
export {
  _EH_STACK_AT,
  _ehApplyLayout,
  _ehOpen,
  _ehRefresh,
  _ehSetView,
  _ehViewerInit,
  _ehWatchWidth,
  loadCompanyEmailHistory,
  renderContactHistory,
} from './history/section.ts';
export { _ceEmailsCache, _ehFlat, _ehGroupThreads, _ehLastEmails, _ehSel, _ehThreads, _ehView } from './history/state.ts';
export { _ehGenThreadSummary, _ehLoadThreadSummaries, _ehShareThread, _ehThreadSumBoxHtml, _ehThreadSums } from './history/summaries.ts';
export { _ZV_MAIL_BANNER, _zvMailStripBanner, _zvMailTrimQuote } from './threads/own-words.ts';
export {
  _zvMailAddrOf,
  _zvMailHeaderName,
  _zvMailIsCorrespondence,
  _zvMailIsMine,
  _zvMailThreadDetailHtml,
  _zvMailThreadKey,
  _zvMailThreads,
} from './threads/threads.ts';
export * from './import/eml.ts';
