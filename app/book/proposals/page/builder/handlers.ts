export { _zvQuotePickTo } from '../../shared/document.ts';
export { _ppCopy, _ppInsert, _ppPdf, _ppZoneAsk, _ppZonePost } from './hand-over.ts';
export {
  _ppAddRow,
  _ppDelRow,
  _ppDupRow,
  _ppPaintRows,
  _ppRow,
  _zvPpDupFix,
  _zvPpMo,
  _zvPpTierCell,
  _zvPpTierDone,
  _zvPpTierKey,
  _zvPpTierPick,
  _zvPpWhen,
  _zvPpWhenCell,
  _zvPpWhenRow,
} from './lines.ts';
export { _ppClose, _ppLeave, _ppOpenVersion, _ppOptChange, _ppTerm, _ppTitle, _zvPpPresent } from './overlay.ts';
export { _ppPreview } from './preview.ts';
export { _PP } from './state.ts';
export { _ppDelVersion, _ppRefreshVersions, _ppSave, _ppSaveVersion, _ppVersionsHtml } from './versions.ts';
