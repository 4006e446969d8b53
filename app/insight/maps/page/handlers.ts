export { _mkGeocode, _mkLoad, _mkScheme, _mkToken } from './apple/library.ts';
export { _appleMapsCardHtml, _appleMapsLinks, _mkPlace, _mkPlaceMany } from './apple/small-map.ts';
export { _mkMapperToggle, _mkOn, _mkSet } from './apple/switch.ts';
export { _etMapThese, _geoMapPop, _geoMapThis } from './open.ts';
