export { _mkMapperMount } from '../apple/mapper-view.ts';
export { _geoBulk, _geoBulkEnroll, _geoBulkList, _geoBulkTask } from './bulk.ts';
export { _geoViewBox } from './draw.ts';
export { _geoCityXY, _geoHitPath, _geoInState, _US_MAP } from './geometry.ts';
export { _geoFilterSet, _geoGridHtml, _geoGridRepaint, _geoGridTick, _geoGridTickAll, _geoOffMap, _geoOnlyClear } from './grid.ts';
export { _geoMapRender } from './render.ts';
export { _geoSeqPickable, _geoSeqPickRefresh } from './sequences.ts';
export { _geoCount, _geoRows, _geoScopeStates, _geoSelItems } from './state.ts';
export {
  _geoEventState,
  _geoIcpAdd,
  _geoIcpCands,
  _geoNmRows,
  _geoNmShow,
  _geoSugEnrich,
  _geoSugEvent,
  _geoSugFocus,
  _geoSuggestHtml,
  _geoSugIcp,
  _geoSugLayer,
} from './suggest.ts';
export {
  _geoFocusClear,
  _geoOpen,
  _geoPickState,
  _geoPlaceSet,
  _geoStatePickClear,
  _geoStatePickOpen,
  _geoStatePickToggle,
  _geoTerrClear,
  _geoTerrDelete,
  _geoTerrFocus,
  _geoTerrLoad,
  _geoTerrSave,
  _geoToggleLayer,
} from './territory.ts';
