import { expose } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';
import './zones-page.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

export { _reContactHomeZone } from './contact.ts';
export { _reZonesLoad, _reZonesPaintRooms, openZonesPage, refreshZonesPage } from './page.ts';
