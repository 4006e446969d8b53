/** What this line of work does on the start page; it comes when it is first asked for. */
import { expose } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';
import './start.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

export { openBoard, openLBuyers, openMatches, readBoard } from './matches.ts';
export { openOh } from './open-house.ts';
export { openAp } from './person.ts';
export { openSeller, openSellerPages } from './seller-page.ts';
export { _zvsZoneOpen, newZone, openZone, takeOnce, zoneFor } from './zone.ts';
