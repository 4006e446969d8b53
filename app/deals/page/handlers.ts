export { _entityAddOpp } from './add/open.ts';
export { _entityOppMenu, _oppEndContract, _roomOppAdd } from './card/menu.ts';
export { _edArrFill } from './card/money-strip.ts';
export { _eoLbl } from './field-label.ts';
export { _dsfScope, _oppDealClose, _oppDealDataId, _oppDealModal, _oppDealPull, _oppDealRender, _oppDealSave } from './rating/dialog.ts';
export { _zvOppReportPrint } from './report-print.ts';
