export { _importLogCache, _importLogCopy, _importLogShow, _importLogToggle } from './history/overlay.ts';
export { _importChips, _importItemsHtml, _importLogWhen } from './history/entry.ts';
export { _importOpenRecord } from './history/open-record.ts';
export { setUploadEntity, _uploadNewType } from './import/entity.ts';
export { renderUploadColRef } from './import/fields.ts';
export {
  _uploadChoose,
  _uploadDragLeave,
  _uploadDragOver,
  _uploadDrop,
  clearUpload,
  handleUploadFile,
  previewUploadFile,
} from './import/file.ts';
export {
  _applyHeaderMapping,
  _uploadKeepRest,
  clearMapping,
  renderHeaderMapping,
  updateHeaderMapping,
  validateMapping,
} from './import/mapping.ts';
export { _uploadBegin, runUpload, saveUploadRows, selectUploadMode } from './import/save.ts';
export { downloadTemplate } from './import/template.ts';
export { UPLOAD_ENTITY_FIELDS } from '../shared/import-definition.ts';
export { appendLog } from './run/log.ts';
export { drawReports, viewReport } from './run/reports.ts';
export { quickRunScript, selectMode, setRunning, setRunStatus, startRun, stopRun } from './run/run.ts';
export { _zvExportChip } from './export-chip.ts';
export { _zvToContactsApp } from './mac/contacts-app.ts';
export { _zvSpotlightRebuild, _zvSpotlightSwitch } from './mac/spotlight.ts';
export { _zvSheetImportOpen, _zvSheetOffer, _zvSheetSeen } from './sheet-offer.ts';
