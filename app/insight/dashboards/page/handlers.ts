export { _zvChipIconize } from './slots/chips.ts';
export { _dashSlotEdit } from './slots/edit.ts';
export {
  _dashFetchSlotStat,
  _dashFillBills,
  _dashFillForecast,
  _dashFillInboxed,
  _dashFillSiteVisits,
  _dashFillTriage,
} from './slots/figures.ts';
export { _zvSuggestDismiss } from './slots/lists.ts';
export { _dashApplyBottomRow, _dashLoadSlots, _dashPutSlots, _dashSaveSlots, _dashSlots, _dashToggleBottomRow } from './slots/map.ts';
export { _dashSlotAskAI, _dashSlotClick, _dashSlotPickerClose, _zvWidgetAddToSlot, _zvWidgetCatalog } from './slots/menu.ts';
export { _ratesArrow, _ratesGet, _ratesHtml } from './slots/rates.ts';
export { _dashRenderSlot, _dashSlotClear, _dashSlotPutBack } from './slots/slot.ts';
export { _dashRenderQuoteInto } from './slots/small.ts';
export { _spAiGenerate, _spAiSourceChange, _spPopulatePromptLib, _spRenderAi } from './summary/ai.ts';
export { _spCardHead, _spListHtml, _spMetricHtml, _spRenderCard, _spRunCard, _spTableHtml } from './summary/cards.ts';
export { _spLayoutMgr, _spLmBind, _spLmRender, _spLmReorder } from './summary/layout.ts';
export {
  _spAddCard,
  _spAddFilterRow,
  _spDropFilterRow,
  _spEditCard,
  _spMetricAggChange,
  _spModalPopulate,
  _spModalTypeChange,
} from './summary/modal.ts';
export { _spAgo, _spFmtNum, _spThousands } from './summary/numbers.ts';
export {
  _spCardAgain,
  _spCloseTpl,
  _spDeletePage,
  _spNewPage,
  _spRemoveCard,
  _spRenamePage,
  _spRenderPage,
  _spRenderTabs,
  _spSwitchPage,
  _spTemplatePicker,
  _spUseTemplate,
} from './summary/pages.ts';
export { _spLoadFields, _spSavePage } from './summary/state.ts';
