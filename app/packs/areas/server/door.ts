export { _liJson, _liMiles, LI_OVERPASS, toTenth, type MapElement } from './public-service.ts';
