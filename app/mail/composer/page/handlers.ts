export { _oppFieldLabel, _oppInsLagDays, _oppInsStale } from '../shared/deal-table.ts';
export { _mailCutSignoff, _mailStripMeetingBoiler, _zvHtmlIsRich, _zvOwnLookHtml, _zvQuoteNameOf } from '../shared/quoting.ts';
export { _inboxTextToHtml, _mdInline, _zvMailtoParse } from '../shared/text.ts';
export { _EMAIL_VAR_CATALOG } from '../shared/variables.ts';
export { _emailFieldWriteKeepQuote, _mailGenerate, _msgvAiDraft, _zvAiReplyInstr, _zvAiReplyText } from './compose/ai.ts';
export { _mailArrived } from './compose/arriving.ts';
export {
  _mailAttAdd,
  _mailAttList,
  _mailAttRemove,
  _mailAttRender,
  _mailAttachAll,
  _mailAttachFiles,
  _mailAttachMenu,
  _mailDocPick,
  _mailFsLoad,
  _mailFsPick,
  _msgvAttFiles,
  _msgvAttachAll,
  _msgvAttList,
  _msgvAttPick,
  _msgvAttRemove,
  _msgvAttRender,
  _msgvAtts,
  _zvShowTextFile,
} from './compose/attachments.ts';
export { _mailBringBack, _mailDraftAutosave } from './compose/drafts.ts';
export { _inbComposeSqueeze, _mailEnsureModalHost } from './compose/host.ts';
export { _inboxComposeClose, _mailComposeDiscard } from './compose/close.ts';
export { _inboxOpenDraft, _inboxThreadCompose, _mailCompose } from './compose/open.ts';
export {
  _inbACActive,
  _inbACHits,
  _inbEmailAC,
  _inbEmailACCommit,
  _inbEmailACHide,
  _inbEmailACKey,
  _inbEmailACPaintSel,
  _inbEmailACPick,
  _mailFromOptions,
  _mailFromPicked,
  _mailFromPickerHtml,
  _zvOrgByEmail,
  _zvOrgPeople,
  _zvOrgRoster,
  _zvOrgRosterAt,
} from './compose/recipients.ts';
export {
  _inboxMarkRepliedLocal,
  _inboxSendReply,
  _mailComposeSend,
  _mailMayGoUnfilled,
  _mailSend,
  _zvMarkReplyTarget,
  _zvSendGuard,
} from './compose/send.ts';
export { _mailAutoSignature, _mailInsertSignature, _mailSignatureHtml, _zvLogoHintShown } from './compose/signature.ts';
export {
  _zvComposeSoloAgain,
  _zvComposeSoloCard,
  _zvComposeSoloClose,
  _zvComposeSoloSent,
  _zvComposeSoloStay,
  _zvSoloTimer,
} from './compose/solo.ts';
export { _mailComposeGrow, _mailShowBcc } from './compose/view.ts';
export { _inboxBarCompose, _inboxComposeNew, _inboxComposeTo, _mailComposeLink } from './compose/ways-in.ts';
export { _mailAsWritten } from './editor/dom.ts';
export {
  _rteCmd,
  _rteColorPick,
  _rteColorSet,
  _rteEdited,
  _rteFormat,
  _rteInsertImage,
  _rteInsertVar,
  _rteKeepFocus,
  _rteLeaveQuote,
  _rteSanitizeHtml,
  _rteSetHtml,
  _rteSourceEdited,
  _rteSyncToTextarea,
  _rteToggleCode,
} from './editor/commands.ts';
export { _inbRteLink, _inbRteLinkGo, _rteInsertLink, _rteLinkClose, _rteLinkCommit, _rteLinkCtx, _rteSavedRange } from './editor/links.ts';
export {
  _IMG_INS_BYTES,
  _IMG_INS_MAX_H,
  _IMG_INS_MAX_W,
  _imgInsFiles,
  _imgInsFit,
  _imgInsFrom,
  _imgInsHtml,
  _imgInsPick,
} from './editor/pictures.ts';
export { _zvHtmlToPlain } from './editor/plain.ts';
export {
  _rteAddAttachments,
  _rteAttachments,
  _rteEditorHtml,
  _rteFormatPicked,
  _rteRemoveAttachment,
  _rteSetAttachments,
  _rteSourceHtml,
} from './editor/toolbar.ts';
export {
  _RTE_VAR_GROUP_ICON,
  _emailVarDropdownHtml,
  _emailVarGroups,
  _emailVarPicked,
  _rteCtxMenu,
  _rteVarMenuAt,
  _rteVarMenuPick,
  _rteVarMenuShow,
  _rteVarSavedRange,
} from './editor/variables.ts';
export { _evtRestoreCaret, _evtSaveCaret, insertAtCaret as _evtInsertAtCaret } from './insert/caret.ts';
export { _oppInsApply, _oppInsCfg, _oppInsCustomize, _oppInsRefreshBriefs, _oppTableInsert } from './insert/deals.ts';
export { _areaInsert, _evtInsertMenuAt, _evtInsertMenuOpen, _evtInsertPopShow, _evtInsertVar } from './insert/menu.ts';
export {
  _listViews,
  _listsFromView,
  _listsFromViewGo,
  _listsPanelCopy,
  _listsPanelDelete,
  _listsPanelLoad,
  _listsPanelToggle,
  _listsTabsHtml,
} from './lists/lists-page.ts';
export {
  _listBlockHtml,
  _listCache,
  _listCacheAll,
  _listDelete,
  _listDraft,
  _listInsert,
  _listManagerOpen,
  _listPayload,
  _listSaveCommit,
  _listCtxSave,
  _listsFetch,
} from './lists/saved-lists.ts';
export { _inboxEnrollGo, _inboxOptOut } from './people.ts';
export {
  _inboxQuoteSync,
  _inboxQuoteToggle,
  _mailQuoteMsgs,
  _zvComposeStyleHint,
  _zvComposerLook,
  _zvQuoteClassicApply,
  _zvQuoteFindIsland,
  _zvQuoteLatestMsg,
  _zvQuoteRichUpgrade,
  _zvReplyStyle,
  _zvReplyStyleSet,
  _zvStyleHintTxt,
} from './quote/island.ts';
export {
  _zvKillBanners,
  _zvOwnNoteHtml,
  _zvQuoteFetchHtml,
  _zvQuoteFetchHtmlX,
  _zvQuoteRichMap,
  _zvQuoteTrimHtml,
  _zvRichCache,
} from './quote/quotable.ts';
