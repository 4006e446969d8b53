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
export { _zaZone, _zvsZoneOpen, newZone, openZone, takeOnce, zoneFor } from './zone.ts';
export { mountId, openAfresh, park } from '../zone-edit/editor.ts';
export { cardHtml, loadCard } from '../zone-card/card.ts';
export { _bzPrepareCovers } from '../zone-card/in-hand.ts';
export { _bzTemplateReset, _bzTemplateSave } from '../zone-card/template.ts';
export { _bzAfterPublish } from './zone.ts';
