export { _dupesErrLog, _dupesState } from './state.ts';
