export { _leadConvert } from './convert.ts';
export {
  _lsAddDo,
  _lsAdding,
  _lsAddKindChange,
  _lsDrop,
  _lsLoad,
  _lsOpen,
  _lsPreviewNow,
  _lsReset,
  _lsSave,
  _lsSet,
  _lsSourceAdd,
  _lsSourceSet,
} from './scoring.ts';
export { _lsOriginLine, _lsSignalOpts, _lsState, _lsWhenWords } from './scoring-form.ts';
