export { _etDelete } from './delete-type.ts';
export { _etAiDraft } from './draft.ts';
export { _etAiRelatedCards, _etChooseIcon, _etEditing, _etPopulateCcCards, _etShowKinds, _etSuggest } from './editor.ts';
export { _etEnablePreset } from './enable-presets.ts';
export { _etRenderList } from './list.ts';
export { _VP_PICK, _vpAuthorFill, _vpExport, _vpImportFile, _vpTogglePick } from './packs.ts';
export {
  _EPD_CARDS,
  _epdAllCards,
  _epdRender,
  _epdRenderCards,
  _epdRenderCc,
  _epdRenderCustom,
  _epdSave,
  _epdState,
  _epdToggle,
  _epdToggleCc,
  _epdTypeOptions,
} from './page-default.ts';
export { _ET_PRESETS, _etPresetsHtml } from './presets.ts';
export { _etSave } from './save-type.ts';
export { _etShowView } from './views.ts';
