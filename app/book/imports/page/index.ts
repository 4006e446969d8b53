import { panel } from '#core/page/panels.ts';
import { comesLater } from '#core/page/whole-page.ts';
import type * as handlers from './handlers.ts';
import './import-progress.ts';
import { mirror, upload, type ImportState } from './import/state.ts';
import { run, type RunState } from './run/state.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers extends ImportState, RunState {}
}
mirror(upload);
mirror(run);
panel({ key: 'upload', label: 'Import', icon: 'import', open: async (place) => (await import('./import/screen.ts')).openImport(place) });
panel({ key: 'run', label: 'Run', icon: 'play', open: async (place) => (await import('./run/screen.ts')).openRun(place) });
comesLater<typeof handlers>({
  _importLogCopy: 1,
  _importLogShow: 1,
  _importLogToggle: 1,
  _importChips: 1,
  _importItemsHtml: 1,
  _importLogWhen: 1,
  _importOpenRecord: 1,
  setUploadEntity: 1,
  _uploadNewType: 1,
  renderUploadColRef: 1,
  _uploadChoose: 1,
  _uploadDragLeave: 1,
  _uploadDragOver: 1,
  _uploadDrop: 1,
  clearUpload: 1,
  handleUploadFile: 1,
  previewUploadFile: 1,
  _applyHeaderMapping: 1,
  clearMapping: 1,
  renderHeaderMapping: 1,
  updateHeaderMapping: 1,
  validateMapping: 1,
  _uploadBegin: 1,
  runUpload: 1,
  saveUploadRows: 1,
  selectUploadMode: 1,
  downloadTemplate: 1,
  appendLog: 1,
  viewReport: 1,
  quickRunScript: 1,
  selectMode: 1,
  setRunning: 1,
  setRunStatus: 1,
  startRun: 1,
  stopRun: 1,
  _zvExportChip: 1,
  _zvToContactsApp: 1,
  _zvSpotlightRebuild: 1,
  _zvSheetImportOpen: 1,
  _zvSheetOffer: 1,
});
