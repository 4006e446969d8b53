export { _fmtApply } from '#book/records/shared/card-field.ts';
export { _digits, fmtPhoneUS } from '#book/records/shared/phone-number.ts';
export { _refTypesOf } from '#book/records/shared/ref-routes.ts';
export { _toNumber, _zvRevenueParse } from '#book/records/shared/typed-number.ts';
export { normalizeLinkedinUrl, normalizeUrl } from '#book/records/shared/web-address.ts';
export { _edTake, _edPull } from './arrange/drag.ts';
export { _edMoveCard, _edMoveCardToPage, _edPeersFor, _edPlaceCard, _edRemoveCard } from './arrange/edits.ts';
export { _cardGrowToggle } from './arrange/grow.ts';
export { _edArrangeKey, _edMoveMenu, _edResizeKey } from './arrange/keys.ts';
export { _edPersistPlacementIfDirty, _edSaveLayoutNow } from './arrange/save.ts';
export { _edCorpPageHtml } from './around/organization.ts';
export { _roomSettledAt, _roomSettleGaps } from './around/settle-gaps.ts';
export { _edShareTabMeta, _SHARE_TAB_COLORS } from './around/share-tab.ts';
export { _roomOpenLayoutMgr, _roomToggleArrange } from './around/shared-view.ts';
export { _edPaintView, _edViewBoard } from './around/view-board.ts';
export { _edZoneActFilt, _edZoneActShow, _edZoneEditToggle, _roomTabEdit } from './around/zone-page.ts';
export { _edZoneTabMeta, _ZONE_LIST_CACHE, _zoneResolveForEntity } from './around/zone-tab.ts';
export { loadCoreDesigns as _cardDesignsLoad, _zvCoreCardSaved } from './band/design.ts';
export { _zvBandLook } from './band/look/choice.ts';
export { _zvBandMenu, _zvBandPick } from './band/look/menu.ts';
export { _rcxZoom } from './band/map-zoom.ts';
export { _rcPaintBands } from './band/paint.ts';
export { _rcDate, _rcDeadlineMet, _rcStatFmt } from './band/stat.ts';
export { _clHeroCell } from './band/stats.ts';
export { _zvCoreDesign, _zvCoreDesignDef } from './core/core-design.ts';
export { _cardFieldHidden, _entityExtraKeys } from './core/extra-fields.ts';
export { _zvFieldLocked, isSystemField } from './core/system-field.ts';
export { _zvCoreTop } from './core/top.ts';
export { _clUnplaced } from './design/field-list.ts';
export { _clClose, _clOpen } from './design/open.ts';
export { _clReset, _clSave } from './design/save.ts';
export { _clSel } from './design/select.ts';
export { _clThemeBuild } from './design/themes.ts';
export { _cardChoiceList, _cardChoices, _cardChoiceSave } from './details/choice.ts';
export { _cardCoreRows } from './details/core-rows.ts';
export { toggleOppDetailEdit } from './details/deal-form.ts';
export { _edtAiDescribe } from './details/describe.ts';
export { _edtDetailsEdit } from './details/edit.ts';
export { _cardExtraRows } from './details/extra-rows.ts';
export { _edtFieldKeys, _edtFmtDate, _edtGroupKeys } from './details/field-keys.ts';
export { _edtAddFieldRow, _edtDetailsForm } from './details/form.ts';
export { _cardHide, _edtHideCommit, _edtHideToggle } from './details/hide.ts';
export { _ceDvManageFieldsFromEngine } from './details/manage-fields.ts';
export { _detLayoutSave, _detPin, _detUnpin } from './details/pin.ts';
export { _edtDetailsSave } from './details/save.ts';
export { _edtTitle } from './details/section.ts';
export { _clRenderCard, _clRenderCardInner } from './details/view.ts';
export { _zvCardPos } from './draw/card-style.ts';
export { _edCardHead, _entityPlaceholder, _entitySectionBody, _entitySectionCard, _zvCardPosFor } from './draw/card.ts';
export { _edCardCtx, _isMirror } from './draw/context.ts';
export { _cardDrawerClose, _cardDrawerOpen, _cardDrawerResync, _zvDrawer } from './draw/drawer.ts';
export { _cdcFold, _cdcFoldRead, _cdcFoldToggle } from './draw/fold.ts';
export { _edGroupTab, _roomGroupCard, _roomSwitchTab, _entityGroupCard } from './draw/group-card.ts';
export { _zvFlowPageHtml } from './draw/lanes.ts';
export { _edPageTabStrip, _edShowPage, _edSplitPages, _edTabBadges } from './draw/pages.ts';
export { switchCompanyTab, switchDetailPanel, switchOppTab } from './draw/show-card.ts';
export { _zvEntitySignals } from './draw/load-board.ts';
export { renderEntityDetail } from './draw/render.ts';
export { _zvCardWhen } from './draw/which-cards.ts';
export {
  _cardEditCancel,
  _cardEditExpand,
  _cardEditing,
  _cardEditKey,
  _cardEditSave,
  _cardEditSay,
  _cardEditShrink,
  _edEditFields,
} from './editing.ts';
export { _lmAutoSave } from './editor/autosave.ts';
export {
  _lmAct,
  _lmAddCard,
  _lmDragStart,
  _lmDrop,
  _lmMoveToPage,
  _lmPull,
  _lmRemoveEmpty,
  _lmTidy,
  _lmToggleAlso,
} from './editor/commands.ts';
export { _cardFitsType, _cardIsOffered } from './editor/fits.ts';
export { _edCustomize, _layoutMgrRender, _lmDragOver, _lmSave, openLayoutManager } from './editor/manager.ts';
export { _lmAddPage, _lmRemovePage, _lmRenamePage, _lmShowPage } from './editor/pages.ts';
export { _layoutMgrState, _lmDragKey, _lmIdxByKey } from './editor/state.ts';
export { _lmAlsoControl, _lmChromeRow, _lmMovePageSelect, _lmSetAccent, _lmSetFold, _lmSetTitle } from './editor/tile-controls.ts';
export { _detCellCtx } from './fields/cell-context.ts';
export { _edtFieldType } from './fields/field-type.ts';
export { _edtRenderFieldVal } from './fields/field-value.ts';
export { _edtHumanize } from './fields/humanize.ts';
export { _zvInlineCommit } from './fields/inline-edit.ts';
export { _zvInlineOpen } from './fields/inline-open.ts';
export { _zvLockedCopy, _zvLockedRow } from './fields/locked-row.ts';
export { _coRO, _zvHeaderAsk, _zvHeaderQuickActions } from './header/ask.ts';
export { _ccStatusBadge, _edToggleInactive, _edToggleOptOut, renderOptOutButton } from './header/contact-status.ts';
export { _zvLeadEmail, _zvLeadTrkReset } from './header/lead-mail.ts';
export { _edLoadCustomerStatus, _edToggleCustomer } from './header/customer.ts';
export { _entityComposeContact, _oneoffContactSearch } from './header/one-off.ts';
export {
  _zvFaceClear,
  _zvFaceDrop,
  _zvFaceMenu,
  _zvFaceSetFromFile,
  _zvLogoChoose,
  _zvLogoDrop,
  _zvLogoSetFromFile,
} from './images/images.ts';
export { _zvSlotOver } from './images/slot.ts';
export { _defaultEntityLayout } from './layout/default-layout.ts';
export { _sectionDefaultSize, _sectionLabelScoped } from './layout/labels.ts';
export { _ceStripCC, _detailCardUpgrade, _ensureListRulesCard, _isListLikeType, loadEntityLayout } from './layout/load-layout.ts';
export { saveEntityLayout } from './layout/save-layout.ts';
export { _zvLayoutScope } from './layout/scope.ts';
export { _coAgoLabel } from './marks/age.ts';
export { _engChip, _gradeColor, _oppStatusColor, _oppStatusLabel, _scorePill, _toneChip } from './marks/grades.ts';
export { _zvBootT, _zvCardWatermark, _zvWatermarkGone } from './marks/watermark.ts';
export { _edGoRecordFor } from './go-record.ts';
export { _edShowMissed } from './news.ts';
export {
  _clearContactState,
  _edGoBack,
  _entityOpenContact,
  _entityOpenLinked,
  _navOpenEntity,
  _openEntityPage,
  openCompany,
  openContact,
  showView,
} from './open.ts';
export { _previewCompanyOnEngine, _previewContactOnEngine } from './preview-classic.ts';
export { _edOpenPreviewed } from './preview.ts';
export { _edOwnedTarget, _edReRender, _edToggleInline, _entityDetailRefresh } from './refresh.ts';
export { _refOpen } from './references/open.ts';
export {
  _REF_CTX,
  _refClear,
  _refClose,
  _refCreate,
  _refLabelOfType,
  _refPick,
  _refPost,
  _refSearch,
  _refSet,
} from './references/picker.ts';
export { _edtRefCtx, _edtRefWith } from './ref-context.ts';
export { _entityReloadRecord, loadEntity } from './reload.ts';
export { _coReportCache, _coReportCopy, _coReportData, _companyReport } from './report/company-report.ts';
export { _coReportDownloadEml, _zvEmlIdentityHeaders, _zvLastEmlMid } from './report/eml.ts';
export { _accountSummaryModal } from './report/summary.ts';
export { _zvShareCopy, _zvShareEmail } from './share/email.ts';
export { _zvTxShareDo } from './share/meeting/actions.ts';
export { _zvTxShare } from './share/meeting/menu.ts';
export { _edShare } from './share/menu.ts';
export { _zvPageSkin } from './skin/page-skin.ts';
export { _lmFits, _lmHits, _lmPos, _lmRect, _lmSetPos, LM_COLS } from '../shared/grid.ts';
export { _lmEnsurePages } from '../shared/layout.ts';
export { _layoutResolveOverlaps, _lmClampWidth, _lmEnsureXY, _lmPushDown, _lmSettleUp } from '../shared/placing.ts';
export { toggleCompanyStar, updateStarButton } from './header/star.ts';
export { _zvNeedsBulk, _zvNeedsBulkAll, _zvNeedsBulkGo, _zvNeedsBulkPick, _zvNeedsBulkUndo } from './needs/bulk.ts';
export {
  _zvNeedsAgentOpen,
  _zvNeedsDismiss,
  _zvNeedsDocDone,
  _zvNeedsDocPending,
  _zvNeedsDraftReply,
  _zvNeedsEnrichDoc,
  _zvNeedsLastCleared,
  _zvNeedsOpenPrep,
  _zvNeedsRefresh,
  _zvNeedsReplyDone,
  _zvNeedsRunAgents,
  _zvNeedsTaskDone,
  _zvNeedsUndo,
} from './needs/verbs.ts';
