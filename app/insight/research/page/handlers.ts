export {
  _lhBulkCount,
  _lhBulkForm,
  _lhCopyErrors,
  _lhMore,
  _lhStop,
  filterLighthouse,
  loadLighthouseCompanies,
  runBulkLighthouse,
  runLighthouseAudits,
} from './audits-page.ts';
export { loadCompanyPsi, renderCompanyPsi, runCompanyLighthouse, showCompanyPsiHistory } from './company-panel.ts';
export { _ceRenderLighthouse, _ceRunLighthouse, _lhRunAll, _lhSaveDomains, _lhTypedDomains } from './record-card.ts';
export { _ceLhNorm, _lhBodyHtml } from './scores.ts';
