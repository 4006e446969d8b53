export { _fmCap, _fmShowDeleted } from '../fields/built-in-fields.ts';
export { _fmCustomDefs } from '../fields/custom-fields.ts';
export { _etAiRelatedCards, _etEditing } from './editor.ts';
export { _VP_PICK } from './packs.ts';
export { _EPD_CARDS, _epdState, _epdTypeOptions } from './page-default.ts';
export { _ET_PRESETS } from '../../shared/type-presets.ts';
export { _etPresetsHtml } from './presets.ts';
