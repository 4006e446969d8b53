import { expose, on } from '#core/page/handlers.ts';
import { _reZoneDelete } from './delete.ts';
import * as handlers from './handlers.ts';
import { _reZonesLoad, _reZonesPaintRooms } from './page.ts';
import './zones-page.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

on._saZonesAlsoOn({
  panel: 're-zones',
  mount: 'reZonesRooms',
  draw: _reZonesPaintRooms,
  reload: _reZonesLoad,
  remove: ({ id, entityType, entityId = '', teamZone }, name) =>
    entityType === 'buyer_zone' && !teamZone ? _reZoneDelete(entityId, id, name) : undefined,
});

export { _reZoneDelete };
export { _reContactHomeZone } from './contact.ts';
export { _reZonesLoad, _reZonesPaintRooms, openZonesPage, refreshZonesPage } from './page.ts';
