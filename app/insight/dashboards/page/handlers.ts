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
