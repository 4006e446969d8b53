import { askBeforeDelete } from '#core/page/before-delete.ts';
import { expose } from '#core/page/handlers.ts';
import { openConnectedZonesApart } from './connected.ts';
import * as handlers from './handlers.ts';
import { offerToUnpublish } from './list/actions.ts';
import './desk.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
askBeforeDelete(offerToUnpublish);
void openConnectedZonesApart();
