export { _lmAutoSave } from './autosave.ts';
export { _lmAct, _lmAddCard, _lmDragStart, _lmDrop, _lmMoveToPage, _lmPull, _lmRemoveEmpty, _lmTidy, _lmToggleAlso } from './commands.ts';
export { _cardFitsType } from './fits.ts';
export { _layoutMgrRender, _lmDragOver, _lmSave } from './manager.ts';
export { _lmAddPage, _lmRemovePage, _lmRenamePage, _lmShowPage } from './pages.ts';
export { _layoutMgrState, _lmDragKey, _lmIdxByKey } from './state.ts';
export { _lmAlsoControl, _lmChromeRow, _lmMovePageSelect, _lmSetAccent, _lmSetFold, _lmSetTitle } from './tile-controls.ts';
