export { _mktAddClose, _mktAddOpen, _mktAddPicked, _mktAddSave } from './add-area.ts';
export { _mktAreaDrop, _mktLoad, _mktPaint, _mktPatchSave, _mktRefresh } from './patch.ts';
export { _mktShow } from './screen.ts';
export { _mktState } from './state.ts';
