import { expose } from '#core/page/handlers.ts';
import * as state from './screen-state.ts';
import './types.css';

type State = typeof state;
declare module '#core/page/handlers.ts' {
  interface Handlers extends State {}
}
expose(state);

export {
  _fmToggleDeleted,
  _renderFmDeletedList,
  _renderFmList,
  fmAddField,
  fmRemove,
  fmRestore,
  fmSave,
} from '../fields/built-in-fields.ts';
export { _fmCustomAdd, _fmCustomRemove, _fmCustomSave } from '../fields/custom-fields.ts';
export { loadFieldManager } from '../fields/screen.ts';
export { _etDelete } from './delete-type.ts';
export { _etAiDraft } from './draft.ts';
export { _etChooseIcon, _etEditType, _etModalOpen, _etPopulateCcCards, _etShowKinds, _etSuggest } from './editor.ts';
export { _etEnablePackPresets, _etEnablePreset } from './enable-presets.ts';
export { _etRenderList } from './list.ts';
export { _vpAuthorFill, _vpExport, _vpImportFile, _vpTogglePick } from './packs.ts';
export {
  _epdAllCards,
  _epdRender,
  _epdRenderCards,
  _epdRenderCc,
  _epdRenderCustom,
  _epdSave,
  _epdToggle,
  _epdToggleCc,
} from './page-default.ts';
export { _etSave } from './save-type.ts';
export { _etShowView, openTypes } from './views.ts';
