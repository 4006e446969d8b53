export { _lrFieldsCache } from './edit.ts';
export { _lrImportLogText } from './import.ts';
export { _lrState } from './state.ts';
