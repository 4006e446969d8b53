export {
  _namReportsData,
  _reportData,
  downloadNamPdf,
  exportReportEml,
  exportReportPdf,
  loadNamReports,
  loadReportPreview,
  onReportGroupByChange,
  populateReportFilters,
  toggleNamReport,
} from './accounts.ts';
export { _activityReportData, exportActivityReport, loadActivityReport, shareActivityReport } from './activity.ts';
export {
  _collectDataReportConfig,
  _drAllFields,
  _drBrandKits,
  _drChooseType,
  _drData,
  _drDateFieldUi,
  _drDownload,
  _drRemoveFilter,
  _drRenderFieldChips,
  _drSelFields,
  _drToggleField,
  _drWireChipDrag,
  addDataReportFilter,
  aiGenerateReport,
  loadBrandKitsForDropdown,
  loadDataReportPreview,
  shareDataReport,
} from './builder.ts';
export { _rbAddFilter, _rbAi, _rbChip, _rbEdit, _rbLoadSaved, _rbRenderSpec, _rbRun, _rbSave, _rbSpec } from './described.ts';
export { _rptCopyLink } from './files.ts';
