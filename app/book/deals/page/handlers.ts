export { _entityAddOpp, openNewOpportunityModal } from './add/open.ts';
export { _entityOppMenu, _oppEndContract, _roomOppAdd } from './card/menu.ts';
export { _edArrFill } from './card/money-strip.ts';
export { _eoLbl } from './field-label.ts';
export { _pmImportPaste, _pmImportPick, _pmImportPreview } from './pricing/import.ts';
export { _pmCopy, _pmExport, _pmRows } from './pricing/rows.ts';
export { _pmOppKey, _pmOppSave, _pmProductSave } from './pricing/save.ts';
export { _oppDealDataId } from './rating/state.ts';
export { _zvOppReportPrint } from './report-print.ts';
