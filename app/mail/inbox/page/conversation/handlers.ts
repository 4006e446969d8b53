export { _inboxAttsFromMsgs, _inboxIsImgName, _inboxIsSigName, _inboxVisAtts } from '../../shared/turns/attachments.ts';
export {
  _cleanEmailAddr,
  _cleanEmailAddr as _emailBareAddr,
  _inboxAddrsIn,
  _msgvIsRobot,
  _ZV_GENERIC_LOCALS,
  _zvAddrScan,
  _zvBareAddr,
  _zvCutMailto,
  _zvNameFlip,
  _zvPhoneFmt,
  _zvRicherName,
} from '../../shared/turns/names.ts';
export { _inboxCleanSubject, _inboxHashKey, _mailDirOf, _mailGroupThreads, _mailMsgIds } from '../../shared/turns/threads.ts';
export {
  _zvDropBanners,
  _zvHistoryCutIndex,
  _zvLooksLikeSigBlock,
  _zvSigCutIndex,
  _zvStripEmbeddedHistory,
  _zvStripSignature,
  _zvTopOf,
  _zvTurnCutIndex,
} from '../../shared/turns/trimming.ts';
export {
  _INBOX_PAL,
  _inboxBubbleScheme,
  _inboxDomColor,
  _msgColorFor,
  _ZV_BUBBLE_SCHEMES,
  _zvPal,
  _zvPersonColor,
  _zvTurnPrimeCo,
  _zvTurnPrimeDom,
  _zvTurnsPrimeDom,
} from './colours.ts';
export { _inboxLiveHash, _inboxMsgCompanyId, _inboxMsgThreadHash, _inboxThreadData, openAccount as _inboxOpenAccount } from './context.ts';
export {
  _mailCounterparty,
  _msgDisplayName,
  _zvAnswersFrom,
  _zvDomBrand,
  _zvMeSet,
  _zvMeSet as _mailOwnAddrSet,
  _zvMsgPersonOf,
  _zvOrgOfDomain,
  _zvPrettyLocal,
  _zvQuotableWith,
  _zvSelfEmailFor,
} from './identity.ts';
export { _etDomainRec, _etDomainRecIndex, _etDomainRecPrime, _etTypesCache, _etTypesPrime, _etTypesSync } from './domain-records.ts';
export { _inboxPeopleFromMsgs, _zvEnrichPeople } from './people.ts';
export * from './row-marks.ts';
export { _mailThreadTurns } from './turns.ts';
export {
  _inboxQuotedHtml,
  _inboxToggleQuoted,
  _inboxTurnHtml,
  _msgBubble,
  _msgConvoBodyHtml,
  _msgDayLabel,
  _msgRichUpgrade,
  _msgTime,
  _msgvPinToEnd,
  _msgvScrollToEnd,
  _turnCutHtml,
} from './bubbles.ts';
export {
  _inboxBubblePicker,
  _inboxBubbleSet,
  _inboxBubbleStyle,
  _msgBubbleLook,
  _ZV_BUBBLE_BORDERS,
  _ZV_BUBBLE_CORNERS,
  _ZV_BUBBLE_FANCY,
  _ZV_MSG_SCHEMES,
  _msgScheme,
  _zvBubbleBorderCss,
  _zvBubbleBorderEmail,
} from './looks.ts';
export {
  _zvDropDeadDecor,
  _zvMailBodyText,
  _zvNlToBr,
  _zvNoteIsRich,
  _zvRichNormalize,
  _zvStripEmbeddedHistoryHtml,
  holdsRows,
} from './mail-html.ts';
export { _inboxGenThreadSummary, _inboxLoadThreadSummary, _inboxSummarize, _inboxThreadSumHtml, _threadSumLinesHtml } from './summary.ts';
export { _emailImgBar, _emailImgLoadOnce, _emailImgOnce, _emailSenderTrusted, _emailTrustList, _emailTrustSender } from './trust.ts';
export { _zvNeedsReplyMark } from './waiting.ts';
