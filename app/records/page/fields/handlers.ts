export { _fmCustomAdd, _fmCustomDefs, _fmCustomRemove, _fmCustomSave } from './custom-fields.ts';
export { _fmCap, _fmShowDeleted, _fmToggleDeleted, _renderFmDeletedList, _renderFmList, fmAddField, fmRemove, fmRestore, fmSave } from './built-in-fields.ts';
export { loadFieldManager } from './screen.ts';
export { _fmKey } from './card.ts';
