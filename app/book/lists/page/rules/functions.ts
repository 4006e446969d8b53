import { expose } from '#core/page/handlers.ts';
import * as state from './rules-state.ts';
import './rules.css';

type State = typeof state;
declare module '#core/page/handlers.ts' {
  interface Handlers extends State {}
}
expose(state);

export { _lrRender, drawRules, noteTyped, rulesHead } from './card.ts';
export { _lrCollect } from './collect.ts';
export { _lrAddRow, _lrDropRow, _lrEnsureFields, _lrSetMatch, _lrSetOperator, _lrSetType } from './edit.ts';
export { _lrExport, _lrExportFile, _lrExportMenu } from './export.ts';
export { _lrCopyImportLog, _lrImportFile, _lrImportReport } from './import.ts';
export { _lrSave, _lrSync } from './save.ts';
