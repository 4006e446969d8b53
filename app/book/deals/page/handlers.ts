export { _entityAddOpp, openNewOpportunityModal } from './add/open.ts';
export { _newOppCompanyAutocomplete, _newOppContactAutocomplete, _pickNewOppCompany, _pickNewOppContact } from './add/pickers.ts';
export { _entityOppMenu, _oppEndContract, _roomOppAdd } from './card/menu.ts';
export { _edArrFill } from './card/money-strip.ts';
export { renderContactOpps } from './card/opportunities-card.ts';
export { _eoLbl } from './field-label.ts';
export { _pmImportPaste, _pmImportPick, _pmImportPreview } from './pricing/import.ts';
export { _pmCopy, _pmExport, _pmRows } from './pricing/rows.ts';
export { _pmOppKey, _pmOppSave, _pmProductSave } from './pricing/save.ts';
export { _pmTyped } from './pricing/unsaved.ts';
export { _dealMeetingsLog, _zvMeetBackfillOpen } from './rating/log-meetings.ts';
export { _dealMomentumSrc, _dealMsLine } from './rating/notes.ts';
export { _oppDealDataId } from './rating/state.ts';
export { _zvOppReportPrint } from './report-print.ts';
export { _zvOppReport, _zvOppReportHtml, _zvOppReportName } from './report.ts';
export {
  _oppEditInline,
  _oppInlineKey,
  _oppField,
  deleteOppInline,
  deleteOpportunity,
  loadCompanyOpportunities,
  loadContactOpportunities,
  saveOppInline,
} from './card/inline-edit.ts';
export { _oppActivityKey, addOppActivity, loadOppActivities } from './deal/activities.ts';
export { _oppReasonAsk, _oppReasonEdit } from './deal/close-reason.ts';
export { _oppAnalysisCard, _oppDetailsActions, _oppDetailsMenu } from './deal/details.ts';
export { _oppLinkToRecord, _oppLoadLinks, _oppUnlink } from './deal/links.ts';
export {
  _oppDropBegun,
  _oppFormLeft,
  addNewCompanyOpp,
  createOppFromList,
  deleteOppDetail,
  drillIntoOppDetail,
  oppBackToCompany,
} from './deal/open-deal.ts';
export { _zvDealPeopleAdd, _zvDealPeopleFind, _zvDealPeopleForm, _zvDealPeopleMain, _zvDealPeopleRemove } from './deal/people.ts';
export {
  _custCancelOwnership,
  _prodLinkInfo,
  _productLinkAddNew,
  _productLinkKey,
  _productLinkModal,
  _productLinkSave,
} from './deal/products.ts';
export { _oppEditStarted, _oppMove, _oppSetStage } from './deal/stage.ts';
export { _leadFunnelLoad, openLeadFunnel } from './lead-funnel.ts';
export { _oppReasonFields } from '../shared/close-reason.ts';
export { _pipeNum, fmtAmount } from '../shared/money.ts';
