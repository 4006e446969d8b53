export { _dashCardStore, _dashOpenRecord, _dashRunAction, _dpCardLink, _dpMetricPanel } from './cards/actions.ts';
export * from './cards/board.ts';
export { _dashBuildCard as _dpBuildCard } from './cards/board.ts';
export { _dashRenderLine, _dashRenderTable } from './cards/bodies.ts';
export * from './cards/edit.ts';
export { _dpRenderQuote } from './cards/quote.ts';
export {
  _dashClearAll,
  _dashFollowBook,
  _dashMoveCardToZone,
  _dashPinCard,
  _dashRefreshCards,
  _dashReorderSaved,
  _dashSaveCardData,
  _dashSaveCardData as _dpUpdateCardData,
  _dashSaveCardTitle,
  _dashStartAutoRefresh,
  _dashToggleSpan,
  _dashUpdateCardData,
  _dpPutBack,
  _dpRemoveCard,
} from './cards/saved.ts';
export * from './hot.ts';
export * from './summary.ts';
