import { service, type Service } from '#core/server/feature.ts';
import type { MapHome } from '../shared/territory.ts';

export { _acsRead } from './census.ts';

/** The homes that a pack keeps: the same list as long as none has changed. */
export const mapHomes: Service<() => Promise<readonly MapHome[]>> = service('the homes on the map');
