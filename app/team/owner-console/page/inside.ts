// What the controls of the open console call by name.
export * from './console/customers.ts';
export {
  _ownerChangeSecret,
  _ownerRenderDashboard,
  _ownerRenderSecretEntry,
  _ownerRenderSetup,
  _ownerSetup,
  _ownerTreeHtml,
  _ownerUnlock,
  _renderOwnerTrends,
} from './console/dashboard.ts';
export { _ownerDelta, _ownerMovers, _ownerSeenChip, _ownerUsedChip } from './console/figures.ts';
export * from './console/install-panel.ts';
export { _ownerFindInstalls } from './console/install-table.ts';
export * from './console/installs.ts';
export * from './console/notes.ts';
export * from './console/onboarding.ts';
export { _renderKeyRequests, _resolveKeyRequest, _savePlatformConfig } from './console/platform.ts';
export { setTab } from './console/tabs.ts';
export * from './console/templates.ts';
export { _ownerVisitsOpen } from './console/visits.ts';
export { _zvOwnerTrendCharts } from './console/charts.ts';
